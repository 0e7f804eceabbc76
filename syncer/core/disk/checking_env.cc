#include "syncer/core/disk/checking_env.h"

#include <google/protobuf/io/coded_stream.h>

#include <memory>

#include "platform/crc32c.h"

namespace syncer {
namespace {

using google::protobuf::io::CodedInputStream;

// A table is blocks and a footer, and leveldb reads one of them at a time. A block ends in a byte
// for its compression and the masked CRC of all before; the footer tells where the last two lie.
constexpr size_t kCrcSize = 4;
constexpr size_t kTrailerSize = 1 + kCrcSize;
constexpr size_t kFooterSize = 48;
constexpr std::string_view kMagic = "\x57\xfb\x80\x8b\x24\x75\x47\xdb";

const uint8_t* Bytes(std::string_view text) {
  return reinterpret_cast<const uint8_t*>(text.data());
}

bool IsSoundBlock(std::string_view block) {
  if (block.size() < kTrailerSize) return false;
  const size_t size = block.size() - kCrcSize;
  uint32_t stored = 0;
  CodedInputStream::ReadLittleEndian32FromArray(Bytes(block) + size, &stored);
  const uint32_t crc = platform::Crc32c(block.substr(0, size));
  return stored == (crc >> 15 | crc << 17) + 0xa282ead8;
}

// It has no CRC, but its two blocks must end where it begins.
bool IsSoundFooter(std::string_view footer, uint64_t offset) {
  if (footer.size() != kFooterSize || !footer.ends_with(kMagic)) return false;
  CodedInputStream numbers(Bytes(footer), kFooterSize);
  uint64_t meta = 0, meta_size = 0, index = 0, index_size = 0;
  return numbers.ReadVarint64(&meta) && numbers.ReadVarint64(&meta_size) &&
         numbers.ReadVarint64(&index) && numbers.ReadVarint64(&index_size) &&
         meta + meta_size + kTrailerSize == index && index + index_size + kTrailerSize == offset;
}

class CheckedTable : public leveldb::RandomAccessFile {
 public:
  CheckedTable(std::string name, std::unique_ptr<leveldb::RandomAccessFile> file,
               const std::function<void()>& on_damage)
      : name_(std::move(name)), file_(std::move(file)), on_damage_(on_damage) {}

  leveldb::Status Read(uint64_t offset, size_t size, leveldb::Slice* result,
                       char* scratch) const override {
    leveldb::Status status = file_->Read(offset, size, result, scratch);
    const std::string_view part(result->data(), result->size());
    if (status.ok() && !IsSoundFooter(part, offset) && !IsSoundBlock(part)) {
      status = leveldb::Status::Corruption("damaged table", name_);
    }
    if (!status.ok()) on_damage_();
    return status;
  }

 private:
  const std::string name_;
  const std::unique_ptr<leveldb::RandomAccessFile> file_;
  const std::function<void()>& on_damage_;
};

}  // namespace

leveldb::Status CheckingEnv::NewRandomAccessFile(const std::string& name,
                                                 leveldb::RandomAccessFile** file) {
  const leveldb::Status status = target()->NewRandomAccessFile(name, file);
  if (status.ok()) {
    *file = new CheckedTable(name, std::unique_ptr<leveldb::RandomAccessFile>(*file), on_damage_);
    return status;
  }
  // An empty file can't be mapped.
  uint64_t size = 0;
  if (!GetFileSize(name, &size).ok() || size > 0) return status;
  on_damage_();
  return leveldb::Status::Corruption("empty table", name);
}

}  // namespace syncer
