/*
 * Turns a stored object into the list entries, checksum inputs and follow-up work that the store
 * needs for it. The caller passes a plain Object; KnownType casts it to its message class, asks
 * Lists for rows and hands them to WriteEntries, which fills the batch, or to ReportEntries, which
 * names the lists to refresh. Derived kinds override Lists to describe their lists, and other
 * hooks where they need more, such as moving children when a temporary id gives way to a real one.
 * The classes hold no changing state, so all that varies is passed in.
 */
#ifndef SYNCER_CORE_TYPES_TYPES_H_
#define SYNCER_CORE_TYPES_TYPES_H_

#include <memory>
#include <string>
#include <vector>

#include "syncer.pb.h"
#include "syncer/core/types/type.h"

// The strategies: one for each kind of stored object.
namespace syncer::types {

// A stored list that an object can be in, and how the object stands to it.
struct ListEntry {
  // For a list that belongs to a parent this is the list's name with the parent's id added, as in
  // kMembersOfThread + thread_id; otherwise it is the bare name.
  std::string list_id;
  std::string sort_value;
  // False makes WriteEntries delete the entry, not skip it, so a row must stay in Entries for the
  // object to leave a list.
  bool listed;    // whether it is in the list
  // Independent of listed: a member who has left is not listed, yet the list of members is still
  // refreshed.
  bool reported;  // whether the list is refreshed when the object is downloaded on its own
  // Set for joined workgroups, where the list holds the workgroup's id while the object is a
  // member record.
  std::string object_id = {};  // what the list holds; empty for the object itself
};
using Entries = std::vector<ListEntry>;

// Levels below 0 stand for people who left, or whose invitation has ended.
template <typename Member>
bool IsPresent(const Member& member) {
  // Level 0 still counts as present, while -1 doesn't, even when deleted is unset.
  return !member.deleted() && member.level() >= 0;
}

template <typename Member>
bool IsActive(const Member& member) {
  return IsPresent(member) && !member.disabled();
}

// Puts the object's entries into the batch and deletes those of the lists that it isn't in.
void WriteEntries(leveldb::WriteBatch* batch, const Entries& entries, const std::string& id,
                  bool remove, Changes* changes);
void ReportEntries(const Entries& entries, const std::string& id, Changes* changes);

// A kind with a message class. Its stored lists are described by one function, from which both list
// hooks follow.
template <typename MessageClass, proto::id::Type kType>
class KnownType : public Type {
 public:
  std::string id(const Object& object) const override { return Cast(object).id(); }
  int64_t sequence(const Object& object) const override { return Cast(object).sequence(); }
  bool deleted(const Object& object) const override { return Cast(object).deleted(); }
  std::string temp_id(const Object& object) const override { return Cast(object).temp_id(); }
  std::string root_id(const Object& object) const override {
    // An object that names no root is its own: with id A and no root_id it answers A, with root_id
    // B it answers B.
    return Cast(object).has_root_id() ? Cast(object).root_id() : Cast(object).id();
  }
  uint64_t part_checksum(const Object& object) const override {
    return Cast(object).part_checksum();
  }
  uint64_t modality(const Object& object) const override { return Cast(object).modality(); }
  bool is_guest(const Object& object) const override { return Cast(object).is_guest(); }
  bool dirty(const Object& object) const override { return Cast(object).dirty_size() > 0; }
  bool pending(const Object& object) const override { return Cast(object).pending_size() > 0; }

  proto::id::Type type() const override { return kType; }
  // Makes an empty object of exactly the class that Cast expects, for a caller that knows only the
  // type.
  std::unique_ptr<Object> NewMessage() const override { return std::make_unique<MessageClass>(); }

  void UpdateIndexes(leveldb::WriteBatch* batch, IndexStore*, const std::string& user_id,
                     const Object& object, bool remove, Changes* changes) const override {
    // An unlisted row becomes a deletion here, so an object that stops qualifying leaves a list
    // without remove being set. The index store is unused; WorkgroupMember overrides this because
    // its shared entry needs a look at the store first.
    WriteEntries(batch, Lists(Cast(object), user_id), Cast(object).id(), remove, changes);
  }
  void AddChangedIndexes(const Object& object, Changes* changes) const override {
    // With an empty user id, listed may not hold for lists that depend on the user. That does no
    // harm, as ReportEntries reads reported instead.
    ReportEntries(Lists(Cast(object), ""), Cast(object).id(), changes);
  }

 protected:
  static const MessageClass& Cast(const Object& object) {
    // The cast isn't checked, so the object must really be a MessageClass; an object of another
    // class here is undefined behaviour.
    return static_cast<const MessageClass&>(object);
  }

 private:
  // The user is the signed-in one, or empty where the lists are only reported.
  virtual Entries Lists(const MessageClass&, const std::string& /*user_id*/) const { return {}; }
};

class Thread final : public KnownType<syncer::Thread, proto::id::THREAD> {
 public:
  // Messages, members and invitations are kept in lists named after the thread, and unsent ones
  // hold its id, so both change from old_id to new_id in one batch. False means that a step
  // failed.
  bool UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object& object,
                      const std::string& old_id, const std::string& new_id,
                      Changes* changes) const override;
  void UpdateLocalIndexes(const Object& object, Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override;
  void InitializeObjects(Storage* storage, LocalIndexes* local_indexes,
                         const Payload& loaded) const override;
  bool UpdateChecksums(leveldb::WriteBatch* batch, const Object& object,
                       Checksum* checksum) const override;

 private:
  Entries Lists(const syncer::Thread& thread, const std::string& user_id) const override;
};

class Document final : public KnownType<syncer::Document, proto::id::DOCUMENT> {
 public:
  // Does nothing while thumbnail parcels are switched off. A document that is deleted or still has
  // a temporary id asks for no download.
  void UpdateParcels(leveldb::WriteBatch* batch, Storage* storage, const Object& object,
                     bool remove, Changes* changes) const override;
  bool UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object& object,
                      const std::string& old_id, const std::string& new_id,
                      Changes* changes) const override;
  void UpdateLocalIndexes(const Object& object, Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override;
  void InitializeObjects(Storage* storage, LocalIndexes* local_indexes,
                         const Payload& loaded) const override;
};

class Section final : public KnownType<syncer::Section, proto::id::SECTION> {
 public:
  // A section's root is its thread, whatever root_id the message may hold.
  std::string root_id(const Object& object) const override;
  // Gives 0 for an antimatter section, so the value that it carries doesn't count.
  uint64_t part_checksum(const Object& object) const override;
  // Messages of an annotation move as well as child sections, since an annotation can go by the id
  // of its section.
  bool UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object& object,
                      const std::string& old_id, const std::string& new_id,
                      Changes* changes) const override;

 private:
  Entries Lists(const syncer::Section& section, const std::string& user_id) const override;
};

// A spreadsheet cell. Cells are stored by the row, so nothing here follows them.
class CellSection final : public KnownType<syncer::Section, proto::id::CELL_SECTION> {
 public:
  // Has no root to give: it logs a warning and returns an empty string, so callers must not take
  // the result for an id.
  std::string root_id(const Object& object) const override;
};

class Message final : public KnownType<syncer::Message, proto::id::MESSAGE> {
 private:
  Entries Lists(const syncer::Message& message, const std::string& user_id) const override;
};

class ThreadMember final : public KnownType<syncer::ThreadMember, proto::id::THREAD_MEMBER> {
 private:
  Entries Lists(const syncer::ThreadMember& member, const std::string& user_id) const override;
};

class InvitedThreadMember final
    : public KnownType<syncer::InvitedThreadMember, proto::id::INVITED_THREAD_MEMBER> {
 private:
  Entries Lists(const syncer::InvitedThreadMember& member,
                const std::string& user_id) const override;
};

class Folder final : public KnownType<syncer::Folder, proto::id::FOLDER> {
 public:
  // A folder can itself lie in another folder, so the entries that point at it as their object
  // move along with those that it contains.
  bool UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object& object,
                      const std::string& old_id, const std::string& new_id,
                      Changes* changes) const override;
  void UpdateLocalIndexes(const Object& object, Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override;

 private:
  Entries Lists(const syncer::Folder& folder, const std::string& user_id) const override;
};

class FolderMember final : public KnownType<syncer::FolderMember, proto::id::FOLDER_MEMBER> {
 private:
  Entries Lists(const syncer::FolderMember& member, const std::string& user_id) const override;
};

class FolderObject final : public KnownType<syncer::FolderObject, proto::id::FOLDER_OBJECT> {
 private:
  Entries Lists(const syncer::FolderObject& object, const std::string& user_id) const override;
};

// Has no Lists of its own, so the inherited hooks write and report no entries.
class FolderUser final : public KnownType<syncer::FolderUser, proto::id::FOLDER_USER> {};

class InvitedFolderMember final
    : public KnownType<syncer::InvitedFolderMember, proto::id::INVITED_FOLDER_MEMBER> {
 private:
  Entries Lists(const syncer::InvitedFolderMember& member,
                const std::string& user_id) const override;
};

class FolderWorkgroup final
    : public KnownType<syncer::FolderWorkgroup, proto::id::FOLDER_WORKGROUP> {
 public:
  // These take no part in the checksums.
  bool UpdateChecksums(leveldb::WriteBatch*, const Object&, Checksum*) const override {
    // True is the answer for success; false would read as a failed update.
    return true;
  }

 private:
  Entries Lists(const syncer::FolderWorkgroup& link, const std::string& user_id) const override;
};

class User final : public KnownType<syncer::User, proto::id::USER> {
 public:
  void UpdateLocalIndexes(const Object& object, Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override;
};

class Contact final : public KnownType<syncer::Contact, proto::id::CONTACT> {
 public:
  void UpdateLocalIndexes(const Object& object, Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override;
  void ReloadIndexes(Storage* storage, LocalIndexes* local_indexes,
                     Changes* changes) const override;

 private:
  Entries Lists(const syncer::Contact& contact, const std::string& user_id) const override;
};

class Signal final : public KnownType<syncer::Signal, proto::id::SIGNAL> {
 public:
  void UpdateLocalIndexes(const Object& object, Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override;
  void InitializeObjects(Storage* storage, LocalIndexes* local_indexes,
                         const Payload& loaded) const override;

 private:
  Entries Lists(const syncer::Signal& signal, const std::string& user_id) const override;
};

class UserRequest final : public KnownType<syncer::UserRequest, proto::id::USER_REQUEST> {
 private:
  Entries Lists(const syncer::UserRequest& request, const std::string& user_id) const override;
};

class ServiceImport final : public KnownType<syncer::ServiceImport, proto::id::SERVICE_IMPORT> {
 public:
  void ReloadIndexes(Storage* storage, LocalIndexes* local_indexes,
                     Changes* changes) const override;
  // The list is built together with the search index.
  void InitializeObjects(Storage*, LocalIndexes*, const Payload&) const override {}
};

class Workgroup final : public KnownType<syncer::Workgroup, proto::id::WORKGROUP> {
 public:
  // Goes further than the other kinds: the joined entry is renamed, and a folder that names the
  // old id is rewritten, before the child lists move. An error part way returns false with the
  // batch possibly partly filled.
  bool UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object& object,
                      const std::string& old_id, const std::string& new_id,
                      Changes* changes) const override;
  void UpdateLocalIndexes(const Object& object, Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override;

 private:
  Entries Lists(const syncer::Workgroup& workgroup, const std::string& user_id) const override;
};

class WorkgroupMember final
    : public KnownType<syncer::WorkgroupMember, proto::id::WORKGROUP_MEMBER> {
 public:
  // When an active record is removed, the joined entry goes only if no other active one of that
  // user is found in the batch or the store. The batch must therefore already hold the writes to
  // the user's other member records.
  void UpdateIndexes(leveldb::WriteBatch* batch, IndexStore* index_store,
                     const std::string& user_id, const Object& object, bool remove,
                     Changes* changes) const override;
  void UpdateLocalIndexes(const Object& object, Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override;
  void InitializeObjects(Storage* storage, LocalIndexes* local_indexes,
                         const Payload& loaded) const override;

 private:
  Entries Lists(const syncer::WorkgroupMember& member, const std::string& user_id) const override;
};

class Company final : public KnownType<syncer::Company, proto::id::COMPANY> {};

class CompanyMember final : public KnownType<syncer::CompanyMember, proto::id::COMPANY_MEMBER> {
 public:
  void UpdateLocalIndexes(const Object& object, Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override;
  void ReloadIndexes(Storage* storage, LocalIndexes* local_indexes,
                     Changes* changes) const override;
  void InitializeObjects(Storage* storage, LocalIndexes* local_indexes,
                         const Payload& loaded) const override;

 private:
  Entries Lists(const syncer::CompanyMember& member, const std::string& user_id) const override;
};

class InvitedCompanyMember final
    : public KnownType<syncer::InvitedCompanyMember, proto::id::INVITED_COMPANY_MEMBER> {
 public:
  // These take no part in the checksums.
  bool UpdateChecksums(leveldb::WriteBatch*, const Object&, Checksum*) const override {
    return true;
  }

 private:
  Entries Lists(const syncer::InvitedCompanyMember& member,
                const std::string& user_id) const override;
};

class ElementConfig final : public KnownType<syncer::ElementConfig, proto::id::ELEMENT_CONFIG> {
 public:
  void UpdateLocalIndexes(const Object& object, Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override;
  // These take no part in the checksums.
  bool UpdateChecksums(leveldb::WriteBatch*, const Object&, Checksum*) const override {
    return true;
  }

 private:
  Entries Lists(const syncer::ElementConfig& config, const std::string& user_id) const override;
};

// Whatever has no class of its own.
class UnknownType final : public Type {
 public:
  // Takes the type at run time, unlike KnownType, so one class can serve several kinds.
  explicit UnknownType(proto::id::Type type) : type_(type) {}

  proto::id::Type type() const override { return type_; }

 private:
  const proto::id::Type type_;
};

}  // namespace syncer::types

#endif  // SYNCER_CORE_TYPES_TYPES_H_
