/*
 * Ties each type number to its strategy, its message class and its list in Payload, mostly through
 * the table kKinds. Type::Get turns a type, an id or an object into a strategy, and ForEachObject
 * walks a payload in table order and hands each object to the visitor with its strategy. The
 * accessors of Type read header fields by number through reflection, which serves types without a
 * class of their own. The hooks of Type mostly do nothing, so a kind overrides just those it
 * needs.
 */
#include "syncer/core/types/type.h"

#include <google/protobuf/message.h>

#include "syncer/core/base/id.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/types/types.h"

namespace syncer {
namespace {

using google::protobuf::FieldDescriptor;

// The fields that every stored message has.
enum HeaderField {
  // These numbers must match the message definitions. KnownType reads the same fields by name, and
  // the two ways have to agree.
  kId = 1,
  kSequence = 2,
  kDeleted = 3,
  kDirty = 4,
  kPending = 5,
  kTempId = 100,
  kRootId = 102,
  kPartChecksum = 103,
  kModality = 104,
  kIsGuest = 105,
};

// Null where the object's class has no such field of that type.
const FieldDescriptor* FindField(const Object& object, HeaderField number,
                                 FieldDescriptor::CppType type) {
  // The type and the repeated flag are checked because another class may use the number for
  // something else, and a reflection getter called on the wrong kind of field ends the program.
  const FieldDescriptor* const field = object.GetDescriptor()->FindFieldByNumber(number);
  return field != nullptr && field->cpp_type() == type && !field->is_repeated() ? field : nullptr;
}

std::string StringField(const Object& object, HeaderField number) {
  const FieldDescriptor* const field = FindField(object, number, FieldDescriptor::CPPTYPE_STRING);
  return field != nullptr ? object.GetReflection()->GetString(object, field) : "";
}

bool BoolField(const Object& object, HeaderField number) {
  const FieldDescriptor* const field = FindField(object, number, FieldDescriptor::CPPTYPE_BOOL);
  return field != nullptr && object.GetReflection()->GetBool(object, field);
}

uint64_t UnsignedField(const Object& object, HeaderField number) {
  const FieldDescriptor* const field = FindField(object, number, FieldDescriptor::CPPTYPE_UINT64);
  return field != nullptr ? object.GetReflection()->GetUInt64(object, field) : 0;
}

// Asks only for the size, so unlike FindField it does not care about the element type.
bool HasElements(const Object& object, HeaderField number) {
  const FieldDescriptor* const field = object.GetDescriptor()->FindFieldByNumber(number);
  return field != nullptr && field->is_repeated() &&
         object.GetReflection()->FieldSize(object, field) > 0;
}

// A plain function for each strategy, so that its address can stand in the constexpr table.
template <typename Strategy>
std::unique_ptr<Type> Make() {
  return std::make_unique<Strategy>();
}

struct Kind {
  proto::id::Type type;
  // Makes a new strategy at each call; the caller owns it.
  std::unique_ptr<Type> (*make)();
  int payload_list;  // field number; its element class is the kind's
};

// The kinds of objects that have records of their own, in the order in which a payload's objects
// are stored.
constexpr Kind kKinds[] = {
    {proto::id::THREAD, Make<types::Thread>, Payload::kThreadsFieldNumber},
    {proto::id::DOCUMENT, Make<types::Document>, Payload::kDocumentsFieldNumber},
    {proto::id::SECTION, Make<types::Section>, Payload::kSectionsFieldNumber},
    {proto::id::MESSAGE, Make<types::Message>, Payload::kMessagesFieldNumber},
    {proto::id::THREAD_MEMBER, Make<types::ThreadMember>, Payload::kThreadMembersFieldNumber},
    {proto::id::INVITED_THREAD_MEMBER, Make<types::InvitedThreadMember>,
     Payload::kInvitedThreadMembersFieldNumber},
    {proto::id::FOLDER_OBJECT, Make<types::FolderObject>, Payload::kFolderObjectsFieldNumber},
    {proto::id::FOLDER, Make<types::Folder>, Payload::kFoldersFieldNumber},
    {proto::id::FOLDER_MEMBER, Make<types::FolderMember>, Payload::kFolderMembersFieldNumber},
    {proto::id::INVITED_FOLDER_MEMBER, Make<types::InvitedFolderMember>,
     Payload::kInvitedFolderMembersFieldNumber},
    {proto::id::FOLDER_USER, Make<types::FolderUser>, Payload::kFolderUsersFieldNumber},
    {proto::id::FOLDER_WORKGROUP, Make<types::FolderWorkgroup>,
     Payload::kFolderWorkgroupsFieldNumber},
    {proto::id::USER, Make<types::User>, Payload::kUsersFieldNumber},
    {proto::id::SIGNAL, Make<types::Signal>, Payload::kSignalsFieldNumber},
    {proto::id::CONTACT, Make<types::Contact>, Payload::kContactsFieldNumber},
    {proto::id::USER_REQUEST, Make<types::UserRequest>, Payload::kUserRequestsFieldNumber},
    {proto::id::SERVICE_IMPORT, Make<types::ServiceImport>, Payload::kServiceImportsFieldNumber},
    {proto::id::WORKGROUP, Make<types::Workgroup>, Payload::kWorkgroupsFieldNumber},
    {proto::id::WORKGROUP_MEMBER, Make<types::WorkgroupMember>,
     Payload::kWorkgroupMembersFieldNumber},
    {proto::id::COMPANY, Make<types::Company>, Payload::kCompaniesFieldNumber},
    {proto::id::COMPANY_MEMBER, Make<types::CompanyMember>, Payload::kCompanyMembersFieldNumber},
    {proto::id::INVITED_COMPANY_MEMBER, Make<types::InvitedCompanyMember>,
     Payload::kInvitedCompanyMembersFieldNumber},
    {proto::id::ELEMENT_CONFIG, Make<types::ElementConfig>, Payload::kElementConfigsFieldNumber},
};

// Null for a type without a row, such as CELL_SECTION. The result points into the static table and
// stays valid.
const Kind* FindKind(proto::id::Type type) {
  for (const Kind& kind : kKinds) {
    if (kind.type == type) return &kind;
  }
  return nullptr;
}

// Takes the descriptor from the Payload class, so no payload is needed. Its message_type() is the
// class of the list's elements.
const FieldDescriptor* ListOf(const Kind& kind) {
  return Payload::descriptor()->FindFieldByNumber(kind.payload_list);
}

}  // namespace

std::string Type::id(const Object& object) const { return StringField(object, kId); }

int64_t Type::sequence(const Object& object) const {
  const FieldDescriptor* const field = FindField(object, kSequence, FieldDescriptor::CPPTYPE_INT64);
  return field != nullptr ? object.GetReflection()->GetInt64(object, field) : 0;
}

bool Type::deleted(const Object& object) const { return BoolField(object, kDeleted); }

std::string Type::temp_id(const Object& object) const { return StringField(object, kTempId); }

// Goes by the text, not by presence: both a missing field and an empty one lead to the object's
// own id. The call to id is virtual.
std::string Type::root_id(const Object& object) const {
  const std::string root_id = StringField(object, kRootId);
  return root_id.empty() ? id(object) : root_id;
}

uint64_t Type::part_checksum(const Object& object) const {
  return UnsignedField(object, kPartChecksum);
}

uint64_t Type::modality(const Object& object) const { return UnsignedField(object, kModality); }

bool Type::is_guest(const Object& object) const { return BoolField(object, kIsGuest); }

bool Type::dirty(const Object& object) const { return HasElements(object, kDirty); }

bool Type::pending(const Object& object) const { return HasElements(object, kPending); }

std::unique_ptr<Object> Type::NewMessage() const { return nullptr; }

void Type::UpdateIndexes(leveldb::WriteBatch*, IndexStore*, const std::string&, const Object&, bool,
                         Changes*) const {}

void Type::UpdateParcels(leveldb::WriteBatch*, Storage*, const Object&, bool, Changes*) const {}

// True means that no child was left behind, which holds for a kind that has no children to move.
bool Type::UpdateChildren(leveldb::WriteBatch*, Storage*, const Object&, const std::string&,
                          const std::string&, Changes*) const {
  return true;
}

void Type::UpdateLocalIndexes(const Object&, Storage*, LocalIndexes*, Changes*) const {}

void Type::ReloadIndexes(Storage*, LocalIndexes*, Changes*) const {}

// A kind that overrides only ReloadIndexes is filled at start-up as well, from the store and not
// from the loaded payload. The change set is null here, so each override of ReloadIndexes must
// accept that.
void Type::InitializeObjects(Storage* storage, LocalIndexes* local_indexes, const Payload&) const {
  ReloadIndexes(storage, local_indexes, nullptr);
}

void Type::AddChangedIndexes(const Object&, Changes*) const {}

// Passes the strategy along with the object, so that overridden accessors, such as the part
// checksum of a section, can be used on the other side.
bool Type::UpdateChecksums(leveldb::WriteBatch* batch, const Object& object,
                           Checksum* checksum) const {
  return checksum->Update(batch, *this, object);
}

void Type::MarkForResync(Object* object) const {
  // Writes by field number, so one method serves every class. A class that lacks one of the fields
  // keeps the rest unchanged.
  for (const HeaderField number : {kPartChecksum, kModality}) {
    const FieldDescriptor* const field =
        FindField(*object, number, FieldDescriptor::CPPTYPE_UINT64);
    if (field != nullptr) object->GetReflection()->SetUInt64(object, field, kResyncChecksum);
  }
}

// Never returns null. The table comes first; cells have a strategy but no row, because no payload
// list belongs to them; any other number gets an UnknownType that carries it.
std::unique_ptr<Type> Type::Get(proto::id::Type type) {
  if (const Kind* const kind = FindKind(type)) return kind->make();
  if (type == proto::id::CELL_SECTION) return std::make_unique<types::CellSection>();
  return std::make_unique<types::UnknownType>(type);
}

std::unique_ptr<Type> Type::Get(const leveldb::Slice& id) { return Get(ID::Type(id)); }

std::unique_ptr<Type> Type::Get(const Object& object) {
  const std::string id = StringField(object, kId);
  // An id of fewer than six characters, such as "abcde" or a missing one, is not given to
  // ID::Type. The object then gets the type -1 and is read by field number.
  return Get(id.size() < 6 ? static_cast<proto::id::Type>(-1) : ID::Type(id));
}

void Type::ForEach(const std::function<void(const Type&)>& visit) {
  // The enum has gaps, which Type_IsValid skips. A type above 81 is not visited until this bound
  // is raised. The strategy lives only for the call, so visit must not keep the reference.
  for (int type = 0; type <= 81; ++type) {
    if (proto::id::Type_IsValid(type)) visit(*Get(static_cast<proto::id::Type>(type)));
  }
}

bool FitsId(const leveldb::Slice& id, const Object& object) {
  const proto::id::Type type = ID::Type(id);
  // Types from 62 up are refused whatever the object's class is.
  if (type >= 62) return false;
  const Kind* const kind = FindKind(type);
  // Each generated class has a single descriptor, so comparing pointers is enough. A type without
  // a row has no class to compare with and is accepted.
  return kind == nullptr || ListOf(*kind)->message_type() == object.GetDescriptor();
}

// The class must have a text field with the number 1; unlike the readers above, this does not
// check for it.
void SetId(const std::string& id, Object* object) {
  object->GetReflection()->SetString(object, object->GetDescriptor()->FindFieldByNumber(kId), id);
}

bool ForEachObject(const Payload& payload, const ObjectVisitor& visit) {
  const google::protobuf::Reflection* const reflection = Payload::GetReflection();
  for (const Kind& kind : kKinds) {
    const FieldDescriptor* const list = ListOf(kind);
    const int size = reflection->FieldSize(payload, list);
    if (size == 0) continue;
    // One strategy serves the whole list. It follows from the list and not from each object's id,
    // so an object in the wrong list is visited with the list's type; FitsId finds such a
    // mismatch.
    const std::unique_ptr<Type> type = kind.make();
    for (int i = 0; i < size; ++i) {
      const Object& object = reflection->GetRepeatedMessage(payload, list, i);
      // The first false ends the whole walk, not just this list.
      if (!visit(type->id(object), *type, object)) return false;
    }
  }
  return true;
}

const FieldDescriptor* PayloadList(proto::id::Type type) {
  const Kind* const kind = FindKind(type);
  return kind != nullptr ? ListOf(*kind) : nullptr;
}

// The payload owns the new object. Its id is still unset, so the caller has to set it. Without a
// list the payload stays unchanged.
Object* AddObjectForId(Payload* payload, const leveldb::Slice& id) {
  const FieldDescriptor* const list = PayloadList(ID::Type(id));
  return list != nullptr ? payload->GetReflection()->AddMessage(payload, list) : nullptr;
}

}  // namespace syncer
