/*
 * Declares a strategy class for each kind of stored object. KnownType implements the header
 * accessors once, by casting the object to its message class and calling the generated getters,
 * and most kinds add nothing to it. Section and CellSection override what differs for them.
 * UnknownType keeps the accessors of Type, which read by field number, and so works on an object
 * of whatever class.
 */
#ifndef SYNCER_CORE_TYPES_H_
#define SYNCER_CORE_TYPES_H_

#include <memory>
#include <string>

#include "syncer.pb.h"
#include "syncer/core/type.h"

// The strategies: one for each kind of stored object.
namespace syncer::types {

// MessageClass needs all the getters used below, also where a subclass overrides the method that
// calls them, because the template's virtual methods are compiled with the class.
template <typename MessageClass, proto::id::Type kType>
class KnownType : public Type {
 public:
  std::string id(const Object& object) const override { return Cast(object).id(); }
  int64_t sequence(const Object& object) const override { return Cast(object).sequence(); }
  bool deleted(const Object& object) const override { return Cast(object).deleted(); }
  std::string temp_id(const Object& object) const override { return Cast(object).temp_id(); }
  // Goes by presence: an object without a root_id is its own root, so the result is then its id.
  std::string root_id(const Object& object) const override {
    return Cast(object).has_root_id() ? Cast(object).root_id() : Cast(object).id();
  }
  uint64_t part_checksum(const Object& object) const override {
    return Cast(object).part_checksum();
  }
  uint64_t modality(const Object& object) const override { return Cast(object).modality(); }
  bool is_guest(const Object& object) const override { return Cast(object).is_guest(); }
  // The list's size is what counts here; which fields it names makes no difference.
  bool dirty(const Object& object) const override { return Cast(object).dirty_size() > 0; }
  bool pending(const Object& object) const override { return Cast(object).pending_size() > 0; }

  proto::id::Type type() const override { return kType; }
  std::unique_ptr<Object> NewMessage() const override { return std::make_unique<MessageClass>(); }

 protected:
  // The cast is not checked at run time. The object must really be a MessageClass, so choose the
  // strategy by the object's type, and use FitsId first where id and class may disagree.
  static const MessageClass& Cast(const Object& object) {
    return static_cast<const MessageClass&>(object);
  }
};

// The message class needs its namespace here and below: inside syncer::types the bare name means
// the strategy.
class Thread final : public KnownType<syncer::Thread, proto::id::THREAD> {};

class Document final : public KnownType<syncer::Document, proto::id::DOCUMENT> {};

class Section final : public KnownType<syncer::Section, proto::id::SECTION> {
 public:
  // Replaces the inherited rule, so a root_id set on the section itself is not looked at.
  std::string root_id(const Object& object) const override;
  uint64_t part_checksum(const Object& object) const override;
};

class Message final : public KnownType<syncer::Message, proto::id::MESSAGE> {};
class User final : public KnownType<syncer::User, proto::id::USER> {};
class ThreadMember final : public KnownType<syncer::ThreadMember, proto::id::THREAD_MEMBER> {};
class Contact final : public KnownType<syncer::Contact, proto::id::CONTACT> {};
class Folder final : public KnownType<syncer::Folder, proto::id::FOLDER> {};
class FolderMember final : public KnownType<syncer::FolderMember, proto::id::FOLDER_MEMBER> {};
class FolderObject final : public KnownType<syncer::FolderObject, proto::id::FOLDER_OBJECT> {};
class Workgroup final : public KnownType<syncer::Workgroup, proto::id::WORKGROUP> {};
class WorkgroupMember final
    : public KnownType<syncer::WorkgroupMember, proto::id::WORKGROUP_MEMBER> {};
class InvitedThreadMember final
    : public KnownType<syncer::InvitedThreadMember, proto::id::INVITED_THREAD_MEMBER> {};
class InvitedFolderMember final
    : public KnownType<syncer::InvitedFolderMember, proto::id::INVITED_FOLDER_MEMBER> {};
class ServiceImport final : public KnownType<syncer::ServiceImport, proto::id::SERVICE_IMPORT> {};
class FolderUser final : public KnownType<syncer::FolderUser, proto::id::FOLDER_USER> {};
class UserRequest final : public KnownType<syncer::UserRequest, proto::id::USER_REQUEST> {};
class Company final : public KnownType<syncer::Company, proto::id::COMPANY> {};
class CompanyMember final : public KnownType<syncer::CompanyMember, proto::id::COMPANY_MEMBER> {};
class Signal final : public KnownType<syncer::Signal, proto::id::SIGNAL> {};
class FolderWorkgroup final
    : public KnownType<syncer::FolderWorkgroup, proto::id::FOLDER_WORKGROUP> {};
class InvitedCompanyMember final
    : public KnownType<syncer::InvitedCompanyMember, proto::id::INVITED_COMPANY_MEMBER> {};
class ElementConfig final : public KnownType<syncer::ElementConfig, proto::id::ELEMENT_CONFIG> {};

// A spreadsheet cell. Cells are stored by the row, so nothing here follows them.
class CellSection final : public KnownType<syncer::Section, proto::id::CELL_SECTION> {
 public:
  std::string root_id(const Object& object) const override;
};

// Whatever has no class of its own.
class UnknownType final : public Type {
 public:
  // The number is kept as given, even if it is no valid enum value: Type::Get passes -1 for an
  // object whose id is too short.
  explicit UnknownType(proto::id::Type type) : type_(type) {}

  proto::id::Type type() const override { return type_; }

 private:
  const proto::id::Type type_;
};

}  // namespace syncer::types

#endif  // SYNCER_CORE_TYPES_H_
