/*
 * Builds and takes apart the database's keys, so that byte order gives the order in which records
 * are scanned. Most builders join a family prefix and raw ids with slashes; leaving the last part
 * empty gives the prefix for a scan. Numbers that must sort are turned into eight bytes with the
 * most significant first, complemented where larger values should come first.
 */
#include "syncer/core/store/keys.h"

#include <algorithm>
#include <bit>

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"

namespace syncer {
namespace {

// With an empty second part the key ends in the slash, which is how prefixes are made from the
// same code.
std::string Join(const char* prefix, const leveldb::Slice& first, const leveldb::Slice& second) {
  std::string key(prefix);
  key.reserve(key.size() + first.size() + 1 + second.size());
  key.append(first.data(), first.size());
  key.push_back('/');
  key.append(second.data(), second.size());
  return key;
}

std::string Append(const char* prefix, const leveldb::Slice& rest) {
  std::string key(prefix);
  key.append(rest.data(), rest.size());
  return key;
}

std::string ParcelTypeCharacter(Parcel_Type type) {
  // The type has to fit one letter, 'A' to 'Z'; a value outside that range would share characters
  // with no parcel type.
  CHECK(type >= 0 && type < 26);
  return std::string(1, static_cast<char>('A' + type));
}

std::string EncodeBigEndian(uint64_t bits) {
  std::string bytes(8, '\0');
  // Fills from the last byte back, taking the lowest eight bits each time, so 258 ends in the
  // bytes 1 and 2.
  for (int i = 7; i >= 0; --i, bits >>= 8) bytes[i] = static_cast<char>(bits & 0xff);
  return bytes;
}

}  // namespace

std::string ObjectKey(proto::id::Type type, const leveldb::Slice& id) {
  const char character = ID::CharFromType(type);
  // The slice points at this local character, which is fine because Join copies it before
  // returning.
  return Join(kObjectPrefix, leveldb::Slice(&character, 1), id);
}

std::string ObjectKey(const leveldb::Slice& id) { return ObjectKey(ID::Type(id), id); }

std::string DirtyKey(const leveldb::Slice& id) { return Append(kDirtyPrefix, id); }

std::string TempIdKey(const leveldb::Slice& temp_id) { return Append("tempid/", temp_id); }

std::string ChunkKeyPrefix(const leveldb::Slice& thread_id) { return ChunkKey(thread_id, ""); }

std::string ChunkKey(const leveldb::Slice& thread_id, const leveldb::Slice& row_id) {
  return Join(kChunkPrefix, thread_id, row_id);
}

std::string DirtyChunkKey(const leveldb::Slice& thread_id, const leveldb::Slice& row_id) {
  return Join(kDirtyChunkPrefix, thread_id, row_id);
}

int FindChunkSeparatorIndex(const leveldb::Slice& rest) {
  const char* const end = rest.data() + rest.size();
  // The first slash counts, so a row id may contain one but a thread id may not.
  const char* const separator = std::find(rest.data(), end, '/');
  if (separator != end) return static_cast<int>(separator - rest.data());
  LOG(WARN) << "Failed to find separator index: " << rest.ToString();
  return 0;
}

ChunkIds SplitChunkKey(const leveldb::Slice& rest) {
  const size_t separator = FindChunkSeparatorIndex(rest);
  // "T/R" gives "T" and "R". The bound matters for an empty rest, where one past the separator
  // would lie beyond the end.
  const size_t row = std::min(separator + 1, rest.size());
  return {leveldb::Slice(rest.data(), separator),
          leveldb::Slice(rest.data() + row, rest.size() - row)};
}

std::string ParcelKey(Parcel_Type type, const leveldb::Slice& key) {
  return Join("parcel/data/", ParcelTypeCharacter(type), key);
}

std::string ParcelDownloadKey(Parcel_Type type, const leveldb::Slice& key,
                              const leveldb::Slice& version) {
  return Join(kParcelDownloadPrefix, ParcelTypeCharacter(type), key) + "/" + version.ToString();
}

std::string ParcelPendingKey(Parcel_Type type, const leveldb::Slice& key) {
  return Join(kParcelPendingPrefix, ParcelTypeCharacter(type), key);
}

std::string LocalDocumentSnapshotKeyPrefix(const std::string& document_id) {
  return kSnapshotPrefix + document_id + "/";
}

std::string LocalDocumentSnapshotKey(const std::string& document_id, int64_t time) {
  // Ascending, so a document's snapshots scan from oldest to newest.
  return LocalDocumentSnapshotKeyPrefix(document_id) + EncodeOrderedInt64(time, false);
}

std::string LocalDocumentSnapshotMetadataKey(int64_t time) {
  return kSnapshotMetadataPrefix + EncodeOrderedInt64(time, false);
}

std::string IndexKey(const std::string& index_id, const std::string& sort_value,
                     const std::string& object_id) {
  // Entries with equal sort values are ordered by id, and since the id is in the key they don't
  // overwrite each other.
  return kIndexPrefix + index_id + "/" + sort_value + "#" + object_id;
}

int Base64DigitValue(char c) {
  const proto::id::Type value = ID::TypeFromChar(c);
  return value == ID::kNoType ? -1 : static_cast<int>(value);
}

std::string ObjectChecksumKey(const std::string& id) { return "checksum/object/" + id; }

std::string RowChecksumKeyPrefix(const std::string& thread_id) {
  return "checksum/row/" + thread_id + "/";
}

std::string RowGroupChecksumKey(const std::string& thread_id, const std::string& row_id) {
  // Rows whose ids share their first eight bytes share a record. What has no digit in the seventh
  // place goes with the lowest.
  const int digit = row_id.size() > 6 ? std::max(0, Base64DigitValue(row_id[6])) : 0;
  // The shift keeps the top two bits of a digit below 64, giving 0 to 3. For "abcdefghij" the
  // seventh character is "g", digit 32, so the index is 2 and the group is "abcdefghgAA". That
  // character is among the eight kept, so the suffix never splits a group.
  return RowChecksumKeyPrefix(thread_id) + row_id.substr(0, 8) + "AQgw"[digit >> 4] + "AA";
}

std::string GroupChecksumKeyPrefix(const std::string& root_id) {
  return "checksum/group/" + root_id + "/";
}

std::string GroupChecksumKey(const std::string& root_id, int type) {
  // The type is written in decimal without padding, so 10 sorts before 2.
  return GroupChecksumKeyPrefix(root_id) + std::to_string(type);
}

std::string RootChecksumKeyPrefix() { return "checksum/root/"; }

std::string RootChecksumKey(const std::string& root_id) {
  return RootChecksumKeyPrefix() + root_id;
}

std::string SafeMarkerKey(const std::string& root_id) { return "checksum/safe/" + root_id; }

std::string FreshMarkerKey(const std::string& root_id) { return "checksum/fresh/" + root_id; }

std::string OpenedMarkerKey(const std::string& thread_id) { return "checksum/opened/" + thread_id; }

std::string EncodeOrderedInt64(int64_t value, bool descending) {
  const uint64_t bits = static_cast<uint64_t>(value);
  // Complementing reverses the order: 1 ends in the byte fe and 2 in fd, so 2 comes first.
  return EncodeBigEndian(descending ? ~bits : bits);
}

int64_t DecodeOrderedInt64(const leveldb::Slice& bytes, bool descending) {
  if (bytes.size() != 8) return 0;
  uint64_t bits = 0;
  // The cast to unsigned matters: a negative char would be sign-extended and overwrite the higher
  // bytes.
  for (int i = 0; i < 8; ++i) bits = bits << 8 | static_cast<unsigned char>(bytes[i]);
  return static_cast<int64_t>(descending ? ~bits : bits);
}

std::string EncodeOrderedDouble(double value) {
  constexpr uint64_t kSign = uint64_t{1} << 63;
  const uint64_t bits = std::bit_cast<uint64_t>(value);
  // For positive numbers the bits below the sign are flipped, so larger ones come first. Negative
  // bit patterns already grow with magnitude and sort after them. Subtracting 1 makes -0.0 encode
  // like 0.0: both become 7f followed by seven ff bytes.
  return EncodeBigEndian(bits & kSign ? bits - 1 : bits ^ ~kSign);
}

}  // namespace syncer
