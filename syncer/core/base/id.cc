/*
 * Tells kinds of ids apart by their prefix, length and type character, and makes new ones. Type
 * asks about cells first, because a cell made here also begins like a temporary id. IsTempId and
 * IsNewSectionId exclude each other and call each other for the row and column of such a cell.
 * RowId and ColId cut views out of the given id, so they are valid only as long as it is.
 */
#include "syncer/core/base/id.h"

#include <cstdio>
#include <string_view>

#include "syncer/core/base/log.h"
#include "syncer/core/base/random.h"

namespace syncer {
namespace {

constexpr std::string_view kTemp = "temp:";
constexpr std::string_view kNewSection = "temp:C:";
constexpr std::string_view kCell = "s:";
constexpr std::string_view kTempCell = "temp:s:";
constexpr std::string_view kNavigation = "navigation:";

std::string_view View(const leveldb::Slice& id) { return {id.data(), id.size()}; }

// A ";" inside the prefix is no separator: for "a;b" the end would lie before the start and the
// length would wrap around. An id shorter than its prefix has no row, and substr would throw.
std::string_view RowId(std::string_view id) {
  const size_t start =
      ID::HasTempCellSectionPrefix({id.data(), id.size()}) ? kTempCell.size() : kCell.size();
  if (id.size() < start) return {};
  const size_t end = id.find(';');
  if (end == std::string_view::npos || end < start) return id.substr(start);
  return id.substr(start, end - start);
}

// Without a ";" it is the whole id.
std::string_view ColId(std::string_view id) { return id.substr(id.find(';') + 1); }

char RandomLetter() {
  const uint32_t value = RandomUint32() % 52;
  return static_cast<char>(value < 26 ? 'a' + value : 'A' + value - 26);
}

}  // namespace

proto::id::Type ID::Type(const leveldb::Slice& id) {
  if (IsCellSectionId(id)) return proto::id::CELL_SECTION;
  // IsTempId has made sure of at least 7 characters, so the one at index 5 exists.
  if (IsTempId(id)) return TypeFromChar(id[kTemp.size()]);
  if (IsNewSectionId(id)) return proto::id::SECTION;
  if (IsNavigationId(id)) return proto::id::NAVIGATION_OBJECT;
  if (id.size() == 11 && (id[3] == 'A' || id[3] == '9')) return TypeFromChar(id[4]);
  return kNoType;
}

// The inverse of CharFromType: 'O' is 14, 'a' is 26 and '0' is 52.
proto::id::Type ID::TypeFromChar(char c) {
  if (c >= 'A' && c <= 'Z') return static_cast<proto::id::Type>(c - 'A');
  if (c >= 'a' && c <= 'z') return static_cast<proto::id::Type>(c - 'a' + 26);
  if (c >= '0' && c <= '9') return static_cast<proto::id::Type>(c - '0' + 52);
  return kNoType;
}

char ID::CharFromType(proto::id::Type type) {
  CHECK(type < 62);
  if (type < 26) return static_cast<char>('A' + type);
  if (type < 52) return static_cast<char>('a' + type - 26);
  return static_cast<char>('0' + type - 52);
}

bool ID::IsValidId(const leveldb::Slice& id) { return proto::id::Type_IsValid(Type(id)); }

bool ID::IsValidTempId(const leveldb::Slice& id) {
  return IsTempId(id) && proto::id::Type_IsValid(TypeFromChar(id[kTemp.size()]));
}

// Seven characters are "temp:", the type's character and at least one more.
bool ID::IsTempId(const leveldb::Slice& id) {
  return id.size() >= 7 && View(id).starts_with(kTemp) && !IsNewSectionId(id);
}

bool ID::IsNewSectionId(const leveldb::Slice& id) {
  if (!HasTempCellSectionPrefix(id)) return id.size() >= 9 && View(id).starts_with(kNewSection);
  // Ids come from outside too: a cell without a column, or whose column is a cell itself, could
  // have this function and IsTempId call each other without end.
  const std::string_view col = ColId(View(id));
  if (col.starts_with(kTempCell)) return false;
  // This goes only one level down. A row holds no ";", so if it looks like a cell made here, its
  // column is the whole row and the test above ends it.
  const std::string_view row = RowId(View(id));
  return !IsTempId({row.data(), row.size()}) && !IsTempId({col.data(), col.size()});
}

bool ID::IsCellSectionId(const leveldb::Slice& id) {
  return View(id).starts_with(kCell) || HasTempCellSectionPrefix(id);
}

bool ID::HasTempCellSectionPrefix(const leveldb::Slice& id) {
  return id.size() >= 9 && View(id).starts_with(kTempCell);
}

bool ID::IsNavigationId(const leveldb::Slice& id) {
  return id.size() >= 12 && View(id).starts_with(kNavigation);
}

std::string ID::GetRowId(const std::string& id) { return std::string(RowId(id)); }

std::string ID::GetColId(const std::string& id) { return std::string(ColId(id)); }

std::string ID::RandomHexString() {
  std::string result;
  for (int i = 0; i < 4; ++i) {
    // Eight digits, padded with zeros, and the final null.
    char word[9];
    std::snprintf(word, sizeof(word), "%08x", RandomUint32());
    result += word;
  }
  return result;
}

std::string ID::NewTempId(proto::id::Type type) {
  std::string id = std::string(kTemp) + RandomHexString();
  // Replaces the first hex digit, so 31 random ones remain.
  id[kTemp.size()] = CharFromType(type);
  return id;
}

// Four characters from related or made here, the type, an "A" and five letters make 11.
std::string ID::NewId(proto::id::Type type, const std::string& related) {
  std::string id;
  if (related.size() >= 4) {
    id = related.substr(0, 4);
  } else {
    for (int i = 0; i < 3; ++i) id += RandomLetter();
    id += 'A';
  }
  id += CharFromType(type);
  id += 'A';
  while (id.size() < 11) id += RandomLetter();
  return id;
}

int ID::RandomFifteenBits() { return static_cast<int>(RandomInt(0x7fff)); }

// Takes five bits for each character and ignores those above the fifteenth: 33 gives "ABB".
std::string ID::FifteenBitsToString(int value) {
  static constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdef";
  return {kAlphabet[value >> 10 & 31], kAlphabet[value >> 5 & 31], kAlphabet[value & 31]};
}

std::string ID::NewTempThreadId(const std::string& code) {
  return "temp:A:" + code + RandomHexString();
}

}  // namespace syncer
