/*
 * Pins the bytes of database keys: a changed encoding would no longer find the records that
 * databases hold. One test compares built keys with literal text, one takes chunk keys apart, and
 * one checks number encodings, whose byte order is the order of entries.
 */
#include "syncer/core/store/keys.h"

#include <gmock/gmock.h>

#include <limits>

namespace syncer {
namespace {

using ::testing::ElementsAre;

std::string Hex(const std::string& bytes) {
  std::string hex;
  // Plain char may be signed, and a byte such as FF would then give a negative index.
  for (const unsigned char byte : bytes) {
    hex += "0123456789ABCDEF"[byte >> 4];
    hex += "0123456789ABCDEF"[byte & 15];
  }
  return hex;
}

TEST(KeysTest, AreWhatStoredDatabasesHold) {
  // The length is given because the literal holds zero bytes, and a C string would end at the
  // first.
  const std::string one("\0\0\0\0\0\0\0\1", 8);
  const std::vector<std::pair<std::string, std::string>> keys = {
      {ObjectKey("abcAAxxxxxx"), "object/A/abcAAxxxxxx"},
      {ObjectKey("temp:C:1234"), "object/C/temp:C:1234"},
      {ObjectKey(proto::id::THREAD, ""), "object/A/"},
      {DirtyKey("id"), "dirty/id"},
      {TempIdKey("temp:A1"), "tempid/temp:A1"},
      {ChunkKeyPrefix("t"), "chunk/t/"},
      {ChunkKey("t", "r"), "chunk/t/r"},
      {DirtyChunkKey("t", "r"), "dchunk/t/r"},
      {ParcelKey(Parcel::THUMBNAIL, "k"), "parcel/data/A/k"},
      {ParcelDownloadKey(Parcel::CANNED_SECTIONS, "k", "v"), "parcel/download/D/k/v"},
      {ParcelPendingKey(Parcel::ELEMENT_RESOURCE_MANIFEST, "k"), "parcel/pending/C/k"},
      {LocalDocumentSnapshotKey("d", 1), "local-document-snapshots/d/" + one},
      {LocalDocumentSnapshotMetadataKey(1), "local-document-snapshots-metadata/" + one},
      {IndexKey("Thread/all", "sort", "id"), "index/Thread/all/sort#id"},
  };
  for (const auto& [key, expected] : keys) EXPECT_EQ(key, expected);
}

TEST(KeysTest, SplitsChunkKeys) {
  // Only the first slash splits, so the rest of th/row/1 is the row id row/1.
  const std::vector<std::vector<std::string>> keys = {
      {"th/row", "th", "row"}, {"th/row/1", "th", "row/1"}, {"broken", "", "roken"}, {"", "", ""}};
  for (const std::vector<std::string>& key : keys) {
    const ChunkIds ids = SplitChunkKey(key[0]);
    EXPECT_EQ(ids.thread_id.ToString(), key[1]);
    EXPECT_EQ(ids.row_id.ToString(), key[2]);
  }
}

TEST(KeysTest, EncodesNumbersInOrder) {
  EXPECT_EQ(Hex(EncodeOrderedInt64(1000, false)), "00000000000003E8");
  // Descending flips every bit: 1000 is 3E8, and its low bytes 03E8 become FC17.
  EXPECT_EQ(Hex(EncodeOrderedInt64(1000, true)), "FFFFFFFFFFFFFC17");
  EXPECT_EQ(Hex(EncodeOrderedInt64(0, true)), "FFFFFFFFFFFFFFFF");
  // Greater numbers sort first: the bits of 2.0, 4000000000000000, taken from 7FFFFFFFFFFFFFFF
  // leave 3FFFFFFFFFFFFFFF. Both zeros must give one key.
  EXPECT_EQ(Hex(EncodeOrderedDouble(2.0)), "3FFFFFFFFFFFFFFF");
  EXPECT_EQ(Hex(EncodeOrderedDouble(1.5)), "4007FFFFFFFFFFFF");
  EXPECT_EQ(Hex(EncodeOrderedDouble(0.0)), "7FFFFFFFFFFFFFFF");
  EXPECT_EQ(Hex(EncodeOrderedDouble(-0.0)), "7FFFFFFFFFFFFFFF");
  EXPECT_EQ(Hex(EncodeOrderedDouble(-1.5)), "BFF7FFFFFFFFFFFF");
  EXPECT_LT(EncodeOrderedDouble(-1.5),
            EncodeOrderedDouble(-std::numeric_limits<double>::infinity()));

  for (const bool descending : {false, true}) {
    for (const int64_t value : {int64_t{0}, int64_t{1000}, int64_t{-1}, int64_t{1} << 62}) {
      EXPECT_EQ(DecodeOrderedInt64(EncodeOrderedInt64(value, descending), descending), value);
    }
    // Text of seven or nine bytes is no encoded number and gives 0.
    EXPECT_EQ(DecodeOrderedInt64("1234567", descending), 0);
    EXPECT_EQ(DecodeOrderedInt64("123456789", descending), 0);
  }
}

}  // namespace
}  // namespace syncer
