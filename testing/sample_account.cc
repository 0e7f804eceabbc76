/*
 * Builds a payload that resembles an account, in as many like groups as the wanted size needs.
 * SampleAccount lets one Group after another add its linked objects to the same payload. An id
 * follows from the group's number, the kind and an index, so objects can refer to others that are
 * added later. For objects made here the marking comes last, because it looks at which fields are
 * set.
 */
#include "testing/sample_account.h"

#include <google/protobuf/message.h>

#include <string>
#include <vector>

#include "syncer/core/base/id.h"
#include "syncer/core/types/type.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using google::protobuf::FieldDescriptor;

// The objects around one document.
class Group {
 public:
  Group(int number, Origin origin, Payload* account)
      : number_(number), origin_(origin), account_(account) {}

  void Add() {
    const std::string thread_id = Id(proto::id::THREAD);
    const std::string document_id = Id(proto::id::DOCUMENT);
    const std::string user_id = Id(proto::id::USER);
    const std::string title = "Plans of team " + std::to_string(number_);

    Thread* const thread = account_->add_threads();
    AddHeader(proto::id::THREAD, 0, thread_id, thread);
    thread->set_document_id(document_id);
    thread->set_title(title);
    thread->set_inbox_position(number_ + 1);
    thread->mutable_inbox_record()->set_effective_title(title);

    Document* const document = account_->add_documents();
    AddHeader(proto::id::DOCUMENT, 0, thread_id, document);
    document->set_thread_id(thread_id);
    document->set_title(title);

    for (int i = 0; i < 10; ++i) {
      Section* const section = account_->add_sections();
      AddHeader(proto::id::SECTION, i, thread_id, section);
      section->set_thread_id(thread_id);
      section->set_document_id(document_id);
      section->set_position(std::to_string(i));
      section->mutable_content()->mutable_text()->set_text(std::string(200, 'a'));
    }
    for (int i = 0; i < 2; ++i) {
      Message* const message = account_->add_messages();
      AddHeader(proto::id::MESSAGE, i, thread_id, message);
      message->set_thread_id(thread_id);
      message->set_created_usec(number_ + 1);
      message->set_text("What do you think of it?");
    }
    ThreadMember* const member = account_->add_thread_members();
    AddHeader(proto::id::THREAD_MEMBER, 0, thread_id, member);
    member->set_thread_id(thread_id);
    member->set_user_id(user_id);

    const std::string folder_id = Id(proto::id::FOLDER);
    Folder* const folder = account_->add_folders();
    AddHeader(proto::id::FOLDER, 0, folder_id, folder);
    folder->set_title(title);
    FolderObject* const entry = account_->add_folder_objects();
    AddHeader(proto::id::FOLDER_OBJECT, 0, folder_id, entry);
    entry->set_folder_id(folder_id);
    entry->set_object_id(thread_id);
    entry->set_position("1");

    User* const user = account_->add_users();
    AddHeader(proto::id::USER, 0, user_id, user);
    user->set_name("Colleague " + std::to_string(number_));
    Contact* const contact = account_->add_contacts();
    AddHeader(proto::id::CONTACT, 0, Id(proto::id::CONTACT), contact);
    contact->set_user_id(user_id);
    contact->set_affinity(number_);
    Signal* const signal = account_->add_signals();
    AddHeader(proto::id::SIGNAL, 0, Id(proto::id::SIGNAL), signal);
    signal->set_thread_id(thread_id);
    signal->set_display_usec(number_ + 1);
    signal->set_unread_usec(number_ + 1);
  }

 private:
  // Permanent ids of a group share their first letters, which say nothing about its age.
  std::string Id(proto::id::Type type, int index = 0) const {
    // An index must stay below 10, or ids would run into the next group's: section 4 of group 3
    // gets 34, and group 4 starts at 40. Objects of different kinds may share a number, as the
    // type is part of the id too.
    const int number = number_ * 10 + index;
    if (origin_ == Origin::kHere) {
      return std::string("temp:") + ID::CharFromType(type) + ":" + std::to_string(1000000 + number);
    }
    std::string root;
    // Base 26 with the lowest digit first: group 27 gets "BBA". Group 17576 is the first to repeat
    // an earlier group's letters, and its number still differs.
    for (int rest = number_; root.size() < 3; rest /= 26)
      root += static_cast<char>('A' + rest % 26);
    return TestId(type, number, root);
  }

  template <typename Record>
  void AddHeader(proto::id::Type type, int index, const std::string& root_id, Record* record) {
    record->set_id(Id(type, index));
    record->set_root_id(root_id);
    // What is unsent has no version from a service yet, so sequence and checksum stay unset.
    if (origin_ == Origin::kHere) return;
    record->set_sequence(1);
    record->set_part_checksum(std::hash<std::string>()(record->id()));
  }

  const int number_;
  const Origin origin_;
  Payload* const account_;
};

}  // namespace

Payload SampleAccount(int objects, Origin origin) {
  // One group adds exactly this many: ten sections, two messages and one each of eight other
  // kinds. A remainder is dropped, so 45 objects become 40, and 19 become none.
  constexpr int kGroupSize = 20;
  Payload account;
  for (int i = 0; i < objects / kGroupSize; ++i) Group(i, origin, &account).Add();
  if (origin == Origin::kHere) MarkAllObjects(&account);
  return account;
}

void MarkAllFields(Object* object) {
  const auto* const reflection = object->GetReflection();
  // Field 4 holds the marks. It is emptied first, so that a field marked earlier isn't listed
  // twice.
  const FieldDescriptor* const dirty = object->GetDescriptor()->FindFieldByNumber(4);
  reflection->ClearField(object, dirty);
  std::vector<const FieldDescriptor*> fields;
  reflection->ListFields(*object, &fields);
  for (const FieldDescriptor* const field : fields) {
    // Numbers 6 to 99 count as the object's own. ListFields returns the fields that are set, so an
    // empty one gets no mark.
    if (field->number() > 5 && field->number() < 100) {
      reflection->AddInt32(object, dirty, field->number());
    }
  }
}

void MarkAllObjects(Payload* payload) {
  const auto* const reflection = payload->GetReflection();
  Type::ForEach([&](const Type& type) {
    const FieldDescriptor* const list = PayloadList(type.type());
    // A type may have no list of its own in a payload.
    if (list == nullptr) return;
    for (int i = 0; i < reflection->FieldSize(*payload, list); ++i) {
      MarkAllFields(reflection->MutableRepeatedMessage(payload, list, i));
    }
  });
}

}  // namespace syncer::testing
