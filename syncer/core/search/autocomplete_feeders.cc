/*
 * Turns stored records into entries of the index and keeps the side maps for paths, slugs,
 * contacts, memberships and tables. A feeder holds the lock over its whole update; where it has an
 * entry to change, it works out kind, text, removal and score and hands them to AddEntry. For a
 * person, contacts give the score and memberships can add words to the user's entry. Feeders call
 * one another with the lock held, so the mutex must let its thread lock it again.
 */
#include <algorithm>

#include "autocomplete.pb.h"
#include "syncer.pb.h"
#include "syncer/core/search/autocomplete.h"
#include "syncer/core/search/search_text.h"

namespace syncer {
namespace {

bool ThreadKind(const Thread& thread, uint32_t* kind) {
  switch (thread.thread_class()) {
    case proto::threads::ThreadEnum::DOCUMENT:
      *kind = autocomplete::DOCUMENT;
      return true;
    case proto::threads::ThreadEnum::TWO_PERSON_CHAT:
      *kind = autocomplete::TWO_PERSON_CHAT;
      return true;
    case proto::threads::ThreadEnum::GROUP_CHAT:
      *kind = autocomplete::GROUP_CHAT;
      return true;
    case proto::threads::ThreadEnum::CHANNEL:
      *kind = autocomplete::CHANNEL;
      return true;
    default:
      return false;
  }
}

// Recent threads first; what the user hid or made less of comes later.
double ThreadScore(const Thread& thread) {
  // Either reason halves the score, both together no further: position 1000000 with multiplier 1.5
  // gives 1500000, or 750000 when hidden.
  double score = static_cast<double>(thread.inbox_position());
  if (thread.notification_level() == proto::users::NotificationLevel::HIDDEN ||
      !thread.notification_settings().show_in_inbox())
    score *= 0.5;
  return score * thread.importance_multiplier();
}

}  // namespace

void Autocomplete::UpdateThread(const Thread& thread) {
  uint32_t kind;
  // Threads of other classes are left out altogether, their paths and slugs included.
  if (!ThreadKind(thread, &kind)) return;
  Lock lock(&mutex_);
  // The path in the link settings is filed only when the thread has none of its own; the edit
  // link's path is filed besides.
  if (thread.has_secret_path())
    secret_paths_[thread.secret_path()] = thread.id();
  else if (thread.link_settings().has_secret_path())
    secret_paths_[thread.link_settings().secret_path()] = thread.id();
  if (thread.edit_link_settings().has_secret_path())
    secret_paths_[thread.edit_link_settings().secret_path()] = thread.id();
  if (thread.has_url_slug()) thread_url_slugs_[thread.url_slug()] = thread.id();
  AddEntry(kind, thread.id(), thread.inbox_record().effective_title(), thread.deleted(), "",
           ThreadScore(thread));
}

void Autocomplete::UpdateFolder(const Folder& folder) {
  Lock lock(&mutex_);
  // Its last record may have had another root, or another class.
  for (const std::string& id : {folder.id(), folder.temp_id()}) {
    // Extracting drops the old key and hands it over, so both maps forget the folder together. The
    // temp_id counts too, or a folder that got its real id would be listed twice.
    const auto filed = path_keys_by_folder_id_.extract(id);
    if (!filed.empty()) folder_ids_by_path_key_[filed.mapped()].erase(id);
  }
  const bool personal = folder.folder_class() == proto::folders::FolderEnum::PERSONAL;
  if (!personal && folder.folder_class() != proto::folders::FolderEnum::STANDARD &&
      folder.folder_class() != proto::folders::FolderEnum::TRASH)
    return;
  if (folder.has_url_slug()) folder_url_slugs_[folder.url_slug()] = folder.id();
  const bool removed = folder.deleted() || folder.inaccessible();
  AddEntry(autocomplete::FOLDER, folder.id(),
           personal && folder.title().empty() ? "Private" : folder.title(), removed, "", 0);
  if (removed || !folder.has_full_path()) return;
  // The part before the first comma: "root,parent" gives "root". Without a comma find returns npos
  // and substr keeps the whole path.
  const std::string key = folder.full_path().substr(0, folder.full_path().find(','));
  folder_ids_by_path_key_[key].insert(folder.id());
  path_keys_by_folder_id_[folder.id()] = key;
}

void Autocomplete::UpdateUser(const User& user) {
  Lock lock(&mutex_);
  // A contact fed earlier may have left an entry with nothing but a score, which is kept here.
  if (const Entry* entry = Find(user.id()))
    UpdateUser(user, entry->kind, entry->score);
  else
    UpdateUser(user, 0);
}

void Autocomplete::UpdateUser(const User& user, double score) {
  UpdateUser(user, autocomplete::USER, score);
}

void Autocomplete::UpdateUser(const User& user, uint32_t kind, double score) {
  // Robots get no entry; a contact that UpdateUserContact files for one stays filed.
  if (user.robot()) return;
  Lock lock(&mutex_);
  const bool removed = user.deleted() || user.disabled();
  const bool is_new = !removed && !Find(user.id());
  AddEntry(kind, user.id(), user.name(), removed, user.first_name(), score);
  const auto members = company_member_ids_by_user_.find(user.id());
  if (!is_new || members == company_member_ids_by_user_.end()) return;
  // From now on the person is found as a user, also by what the company knows.
  for (const std::string& member_id : members->second) {
    Entry* member = Find(member_id);
    if (!member) continue;
    // The words must be copied while the member still holds them: RemoveWords may erase them from
    // words_.
    for (const Words::iterator& word : member->words) AddWord(word->first, Find(user.id()));
    // AddEntry alone wouldn't do: for a member without a name it sees no change and returns before
    // it drops the words of the address.
    RemoveWords(member);
    AddEntry(autocomplete::COMPANY_MEMBER, member_id, "", true, "", 0);
  }
}

double Autocomplete::UpdateContactIds(const Contact& contact) {
  std::vector<LiveContact>& contacts = contacts_by_user_[contact.user_id()];
  // First undo what this person's contacts say of their chats, but only where the chat still leads
  // to that contact; another person's may have taken it over.
  for (const LiveContact& live : contacts) {
    const auto mapped = contact_ids_by_thread_.find(live.thread_id);
    if (mapped != contact_ids_by_thread_.end() && mapped->second == live.id)
      contact_ids_by_thread_.erase(mapped);
  }
  // The old record goes, also one under the temporary id, and the new one joins at the end, where
  // back() finds the one fed last.
  std::erase_if(contacts, [&](const LiveContact& live) {
    return live.id == contact.id() || live.id == contact.temp_id();
  });
  if (!contact.deleted())
    contacts.push_back({contact.id(), contact.thread_id(), contact.affinity()});
  // A person's contacts may name the same chat.
  for (const LiveContact& live : contacts) {
    // Later contacts overwrite earlier ones, so a shared chat leads to the one fed last.
    if (!live.thread_id.empty()) contact_ids_by_thread_[live.thread_id] = live.id;
  }
  if (!contacts.empty()) return contacts.back().affinity;
  // GetContactIdForUserId counts on there being no empty lists. The reference contacts is dead
  // from here on.
  contacts_by_user_.erase(contact.user_id());
  return 0;
}

void Autocomplete::UpdateUserContact(const User& user, const Contact& contact) {
  Lock lock(&mutex_);
  UpdateUser(user, UpdateContactIds(contact));
}

void Autocomplete::UpdateContact(const Contact& contact) {
  Lock lock(&mutex_);
  const double score = UpdateContactIds(contact);
  // Without a name there is nothing to find yet, but the user's record will take over the score.
  if (Entry* entry = Find(contact.user_id()))
    entry->score = score;
  else if (!contact.deleted())
    AddEntry(autocomplete::USER, contact.user_id(), "", true, "", score);
}

void Autocomplete::UpdateCompanyMember(const CompanyMember& member) {
  Lock lock(&mutex_);
  const bool live = !member.deleted() && member.level() >= proto::teams::CompanyMemberEnum::MEMBER;
  std::set<std::string>& ids = company_member_ids_by_user_[member.user_id()];
  ids.erase(member.temp_id());
  if (live)
    ids.insert(member.id());
  else
    ids.erase(member.id());
  if (ids.empty()) company_member_ids_by_user_.erase(member.user_id());

  Entry* user = Find(member.user_id());
  // Where the user has an entry, the member gets a removed one, so that the person isn't found
  // twice.
  AddEntry(autocomplete::COMPANY_MEMBER, member.id(), member.name(), !live || user, "", 0);
  Entry* entry = Find(member.id());
  if (!live) {
    RemoveWords(entry);  // a member without a name has those of the e-mail address
    return;
  }
  if (user && user->removed) return;
  ForEachToken(member.email_address(), [this, owner = user ? user : entry](
                                           const std::string& word) { AddWord(word, owner); });
}

void Autocomplete::UpdateWorkgroup(const Workgroup& workgroup) {
  Lock lock(&mutex_);
  AddEntry(autocomplete::WORKGROUP, workgroup.id(), workgroup.name(),
           workgroup.deleted() || workgroup.disabled(), "", 0);
}

void Autocomplete::UpdateElementConfig(const ElementConfig& config) {
  Lock lock(&mutex_);
  AddEntry(autocomplete::ELEMENT, config.id(), config.name(), config.deleted() || config.disabled(),
           "", 0);
}

void Autocomplete::UpdateDocuments(const Document& document) {
  Lock lock(&mutex_);
  const auto& tables = document.table_metadatas().metadatas();
  // One live table is enough. The set is kept by thread id, apart from the entries, so a document
  // may come before its thread.
  if (std::any_of(tables.begin(), tables.end(), [](const auto& table) { return !table.deleted(); }))
    thread_ids_with_live_tables_.insert(document.thread_id());
  else
    thread_ids_with_live_tables_.erase(document.thread_id());
}

void Autocomplete::UpdateAddressBookContact(const proto::users::AddressBookContact& contact) {
  Lock lock(&mutex_);
  AddEntry(autocomplete::ADDRESS_BOOK_CONTACT, contact.id(), contact.name(), false, "", 0);
}

void Autocomplete::UpdateNumberedItem(int32_t number, const std::string& text) {
  Lock lock(&mutex_);
  // The number in decimal is the id, so -12 becomes "-12"; ids of all kinds share places_.
  AddEntry(autocomplete::NUMBERED_ITEM, std::to_string(number), text, false, "", 0);
}

}  // namespace syncer
