#ifndef SYNCER_CORE_LISTS_LOCAL_INDEXES_H_
#define SYNCER_CORE_LISTS_LOCAL_INDEXES_H_

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "syncer/core/base/mutex.h"
#include "syncer/core/search/autocomplete.h"

namespace proto::users {
class AddressBookContact;
}

namespace syncer {

class Changes;
class CompanyMember;
class Payload;
class ServiceImport;
class Storage;
class Thread;
class WorkgroupMember;

// What is derived from the signed-in user's objects and kept in memory only: lists that the user
// interface loads like the stored ones, the unseen count, and look-ups. A restart gives the same
// again. Its lock comes after the store's and before the search index's.
class LocalIndexes {
 public:
  using Ids = std::shared_ptr<const std::vector<std::string>>;

  explicit LocalIndexes(std::string user_id);
  ~LocalIndexes();

  const std::string& user_id() const { return user_id_; }
  Autocomplete* autocomplete() { return &autocomplete_; }

  // A list here hides the stored one of the same id. False, with out untouched, where there is
  // none.
  bool GetIndex(const std::string& list_id, std::vector<std::string>* out) const;
  // An unchanged list is neither replaced nor reported. The change set may be null.
  void SetIndex(const std::string& list_id, Changes* changes, Ids ids);

  // Applies signals, and the moment when the user last looked at them; -1 keeps the one held.
  void UpdateSignals(const Payload& payload, int64_t seen_signals_usec);
  uint32_t SignalsNumUnseen() const;
  int64_t seen_signals_usec() const;
  int64_t max_unseen_usec() const;
  int64_t read_signals_usec() const;

  // "Signal/unread": signals that came after the user last marked them read.
  void InitializeUnreadSignals(const Payload& payload, int64_t read_signals_usec);
  void UpdateUnreadSignal(const std::string& signal_id, bool deleted, int64_t display_usec,
                          int64_t unread_usec, int64_t read_signals_usec, Changes* changes);
  void ResetUnreadSignals(int64_t read_signals_usec, Changes* changes);

  void UpdateThread(const Thread& thread);
  uint32_t NumUnreadChats() const;
  // The editor asks this with every keystroke, which must not wait for the disk.
  bool IsPersonalThread(const std::string& thread_id) const;

  void UpdateDocument(const std::string& document_id, const std::string& thread_id);
  bool GetThreadIdForDocument(const std::string& document_id, std::string* thread_id) const;

  void UpdateWorkgroupMember(const WorkgroupMember& member);
  bool GetWorkgroupMemberIdForUser(const std::string& user_id, std::string* member_id) const;

  void UpdateCompanyMember(const CompanyMember& member);
  bool IsCompanyMember(const std::string& user_id, const std::string& company_id) const;

  // "Contact/site" and "Contact/sharing", from the stored contacts.
  void RebuildContacts(Storage* storage, Changes* changes);

  // "AddressBookContact/affinity" and "AddressBookContact/site", merged from both sources.
  void SetDeviceContacts(
      std::vector<std::shared_ptr<const proto::users::AddressBookContact>> contacts,
      Storage* storage, Changes* changes);
  void SetServiceImports(std::vector<std::shared_ptr<const ServiceImport>> imports,
                         Storage* storage, Changes* changes);
  // By any e-mail address or phone number of the contact.
  bool GetAddressBookContact(const std::string& key,
                             proto::users::AddressBookContact* contact) const;

  // Free texts by key: the temporary id that a real one replaced, under the real one.
  bool GetStringValue(const std::string& key, std::string* value) const;
  void SetStringValue(const std::string& value, const std::string& key);

 private:
  struct UnreadSignal {
    int64_t unread_usec = 0;
    int64_t display_usec = 0;
  };

  // The rest runs under the lock.
  Ids BuildUnreadSignalList() const;
  void UnreadSignalsChanged(Changes* changes);
  void UpdateAddressBookContacts(Storage* storage, Changes* changes);
  void MergeAddressBookContact(const proto::users::AddressBookContact& contact,
                               const std::set<std::string>& existing_emails);

  const std::string user_id_;
  mutable Mutex mutex_;
  Autocomplete autocomplete_;
  std::map<std::string, Ids> lists_;
  mutable Ids unread_signal_list_;  // null until it is asked for: signals come by the thousand

  std::map<std::string, std::shared_ptr<proto::users::AddressBookContact>> address_book_by_key_;
  std::vector<std::shared_ptr<proto::users::AddressBookContact>> address_book_contacts_;
  std::vector<std::shared_ptr<const proto::users::AddressBookContact>> device_contacts_;
  std::vector<std::shared_ptr<const ServiceImport>> service_imports_;
  std::map<std::string, std::string> string_values_;

  int64_t seen_signals_usec_ = 0;
  int64_t max_unseen_usec_ = 0;
  std::set<std::string> badged_signal_ids_;  // a subset of the unseen
  std::map<std::string, int64_t> unseen_signals_;
  std::map<std::string, UnreadSignal> unread_signals_;
  int64_t read_signals_usec_ = 0;

  std::set<std::string> unread_chat_ids_;
  std::set<std::string> unread_two_person_chat_ids_;  // a subset of the unread chats
  std::unordered_set<std::string> personal_thread_ids_;
  std::map<std::string, std::string> document_threads_;
  // All live records: a person may have several, and losing one must not lose the others.
  std::map<std::string, std::set<std::string>> workgroup_members_by_user_;
  std::map<std::pair<std::string, std::string>, std::set<std::string>> company_memberships_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_LISTS_LOCAL_INDEXES_H_
