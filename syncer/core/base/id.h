#ifndef SYNCER_CORE_BASE_ID_H_
#define SYNCER_CORE_BASE_ID_H_

#include <leveldb/slice.h>

#include <string>

#include "id.pb.h"

namespace syncer {

// Object ids. An id alone tells what kind of object it names, and whether it is temporary: made
// here, until the service gives the real one.
//
//   xxxATxxxxxx          permanent; T is the type's character, the fourth is "A" or "9"
//   temp:T...            temporary
//   temp:C:...           a section made by the editor; it keeps this id, so it isn't temporary
//   s:ROW;COL            a spreadsheet cell, named by its row and column
//   temp:s:ROW;COL       a cell made here; temporary where its row or its column is
//   navigation:...       a navigation object
class ID {
 public:
  // What Type returns for an id of no known kind. It is no member of the enum.
  static constexpr proto::id::Type kNoType = static_cast<proto::id::Type>(82);

  static proto::id::Type Type(const leveldb::Slice& id);
  static proto::id::Type TypeFromChar(char c);
  // The type must be below 62: others have no character.
  static char CharFromType(proto::id::Type type);

  // Whether the id names a known kind of object.
  static bool IsValidId(const leveldb::Slice& id);
  static bool IsValidTempId(const leveldb::Slice& id);

  static bool IsTempId(const leveldb::Slice& id);
  static bool IsNewSectionId(const leveldb::Slice& id);
  static bool IsCellSectionId(const leveldb::Slice& id);
  static bool HasTempCellSectionPrefix(const leveldb::Slice& id);
  static bool IsNavigationId(const leveldb::Slice& id);

  // The two parts of a cell's id.
  static std::string GetRowId(const std::string& id);
  static std::string GetColId(const std::string& id);

  static std::string RandomHexString();
  static std::string NewTempId(proto::id::Type type);
  // An id in the permanent form. All ids under one root share its first characters: pass the
  // root's id as related, or "".
  static std::string NewId(proto::id::Type type, const std::string& related);

  // A new thread's temporary id carries a three-character code of fifteen random bits.
  static int RandomFifteenBits();
  static std::string FifteenBitsToString(int value);
  static std::string NewTempThreadId(const std::string& code);
};

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_ID_H_
