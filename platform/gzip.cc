/*
 * Packs and unpacks whole strings with zlib. Gzip does it in one call into a buffer of the largest
 * size needed; Gunzip can't know the size beforehand and goes through a fixed buffer, checking the
 * limit before each piece is appended.
 */
#include "platform/gzip.h"

#include <zlib.h>

#include <cstdlib>

namespace platform {
namespace {

constexpr int kGzipWindowBits = 15 + 16;  // 16 asks for gzip's header and checksum

// Messages stay below 2 GB, so every size fits zlib's 32 bits.
void SetInput(const std::string& data, z_stream* stream) {
  stream->next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
  stream->avail_in = static_cast<uInt>(data.size());
}

}  // namespace

std::string Gzip(const std::string& data) {
  z_stream stream = {};
  if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, kGzipWindowBits, 8,
                   Z_DEFAULT_STRATEGY) != Z_OK) {
    std::abort();  // out of memory
  }
  // With this much room a single deflate call with Z_FINISH gets to the end.
  std::string out(deflateBound(&stream, data.size()), '\0');
  SetInput(data, &stream);
  stream.next_out = reinterpret_cast<Bytef*>(out.data());
  stream.avail_out = static_cast<uInt>(out.size());
  deflate(&stream, Z_FINISH);
  out.resize(stream.total_out);
  deflateEnd(&stream);
  return out;
}

bool Gunzip(const std::string& data, std::string* out, size_t max_size) {
  z_stream stream = {};
  if (inflateInit2(&stream, kGzipWindowBits) != Z_OK) std::abort();  // out of memory
  out->clear();
  SetInput(data, &stream);
  int result = Z_OK;
  while (result == Z_OK) {
    char buffer[16384];
    stream.next_out = reinterpret_cast<Bytef*>(buffer);
    stream.avail_out = sizeof(buffer);
    // Where the input breaks off, a call that gets no further returns Z_BUF_ERROR, which ends the
    // loop.
    result = inflate(&stream, Z_NO_FLUSH);
    const size_t size = sizeof(buffer) - stream.avail_out;
    // The output never exceeds max_size, so the difference can't wrap, as a sum could near
    // SIZE_MAX.
    if (size <= max_size - out->size()) {
      out->append(buffer, size);
    } else {
      result = Z_BUF_ERROR;
    }
  }
  inflateEnd(&stream);
  return result == Z_STREAM_END && stream.avail_in == 0;
}

}  // namespace platform
