#ifndef SYNCER_CORE_STORE_KEYS_H_
#define SYNCER_CORE_STORE_KEYS_H_

#include <leveldb/slice.h>

#include <cstdint>
#include <string>

#include "id.pb.h"
#include "syncer.pb.h"

// Every key of an account's database. A family is a prefix that ends in "/", its components are
// joined by "/", and nothing is escaped, so each family, and each leading part of a key, is one run
// of keys. C is an object type's character, P a parcel type's ('A' for 0), T8 a time as eight
// bytes, most significant first.
//
//   object/C/ID                                     the whole object
//   dirty/ID                                        empty: the object has unsent edits
//   tempid/TEMP_ID                                  the id that replaced a temporary one
//   chunk/THREAD/ROW                                a CellChunk: one spreadsheet row
//   dchunk/THREAD/ROW                               empty: the row has unsent edits
//   parcel/data/P/KEY                               a Parcel's newest data
//   parcel/download/P/KEY/VERSION                   a Parcel to fetch
//   parcel/pending/P/KEY                            a Parcel received but not yet processed
//   local-document-snapshots/DOCUMENT/T8            a LocalDocumentSnapshot
//   local-document-snapshots-metadata/T8            its key and size, oldest first
//   local-document-snapshots-storage-size/          the bytes that all of them take, in decimal
//   index/LIST/SORT_VALUE#ID                        the object's id; for LIST see list_names.h
//   preference/NAME                                 see preferences.h
//   checksum/object/ID                              a ChecksumValue
//   checksum/row/THREAD/ROW_GROUP                   RowChecksums: the rows of one row group
//   checksum/group/ROOT/TYPE                        a ChecksumValue: a root's objects of one type
//   checksum/root/ROOT                              a ChecksumValue: all of a root's objects
//   checksum/fresh/ROOT                             empty: changed since the last full match
//   checksum/safe/ROOT                              empty: has matched the service's at least once
//   checksum/opened/THREAD                          empty: was opened in the editor
namespace syncer {

inline constexpr char kObjectPrefix[] = "object/";
inline constexpr char kDirtyPrefix[] = "dirty/";
inline constexpr char kChunkPrefix[] = "chunk/";
inline constexpr char kDirtyChunkPrefix[] = "dchunk/";
inline constexpr char kParcelDownloadPrefix[] = "parcel/download/";
inline constexpr char kParcelPendingPrefix[] = "parcel/pending/";
inline constexpr char kSnapshotPrefix[] = "local-document-snapshots/";
inline constexpr char kSnapshotMetadataPrefix[] = "local-document-snapshots-metadata/";
inline constexpr char kSnapshotStorageSizeKey[] = "local-document-snapshots-storage-size/";
inline constexpr char kIndexPrefix[] = "index/";
inline constexpr char kPreferencePrefix[] = "preference/";
// What is worked out from the objects, unlike the markers beside it.
inline constexpr const char* kChecksumValuePrefixes[] = {"checksum/object/", "checksum/row/",
                                                         "checksum/group/", "checksum/root/"};

// The type must be below 62: others have no key. An empty id gives the prefix of the type.
std::string ObjectKey(proto::id::Type type, const leveldb::Slice& id);
std::string ObjectKey(const leveldb::Slice& id);
std::string DirtyKey(const leveldb::Slice& id);
std::string TempIdKey(const leveldb::Slice& temp_id);

std::string ChunkKeyPrefix(const leveldb::Slice& thread_id);
std::string ChunkKey(const leveldb::Slice& thread_id, const leveldb::Slice& row_id);
std::string DirtyChunkKey(const leveldb::Slice& thread_id, const leveldb::Slice& row_id);

// Where the "/" stands between the thread's and the row's id in the rest of a chunk key. A damaged
// key without one is logged and gives 0.
int FindChunkSeparatorIndex(const leveldb::Slice& rest);

struct ChunkIds {
  leveldb::Slice thread_id;
  leveldb::Slice row_id;
};
// The two ids in the rest of a chunk key, as slices of it.
ChunkIds SplitChunkKey(const leveldb::Slice& rest);

std::string ParcelKey(Parcel_Type type, const leveldb::Slice& key);
std::string ParcelDownloadKey(Parcel_Type type, const leveldb::Slice& key,
                              const leveldb::Slice& version);
std::string ParcelPendingKey(Parcel_Type type, const leveldb::Slice& key);

std::string LocalDocumentSnapshotKeyPrefix(const std::string& document_id);
std::string LocalDocumentSnapshotKey(const std::string& document_id, int64_t time);
std::string LocalDocumentSnapshotMetadataKey(int64_t time);

std::string IndexKey(const std::string& index_id, const std::string& sort_value,
                     const std::string& object_id);

// The id's standard base64 digit values are 0 to 61; -1 is no digit.
int Base64DigitValue(char c);
std::string ObjectChecksumKey(const std::string& id);
std::string RowChecksumKeyPrefix(const std::string& thread_id);
std::string RowGroupChecksumKey(const std::string& thread_id, const std::string& row_id);
std::string GroupChecksumKeyPrefix(const std::string& root_id);
std::string GroupChecksumKey(const std::string& root_id, int type);
std::string RootChecksumKeyPrefix();
std::string RootChecksumKey(const std::string& root_id);
std::string SafeMarkerKey(const std::string& root_id);
std::string FreshMarkerKey(const std::string& root_id);
std::string OpenedMarkerKey(const std::string& thread_id);

// Numbers as eight bytes whose byte order is the numbers' order. A string of another length reads
// as 0. Negative integers sort above the others.
std::string EncodeOrderedInt64(int64_t value, bool descending);
int64_t DecodeOrderedInt64(const leveldb::Slice& bytes, bool descending);
// Always descending: larger numbers first.
std::string EncodeOrderedDouble(double value);

}  // namespace syncer

#endif  // SYNCER_CORE_STORE_KEYS_H_
