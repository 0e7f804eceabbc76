// Bulk loads: what each screen needs for its first view.

#include "syncer/app/handlers/loads/js_syncer_loader.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"
#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

// Turns the type of a bulk load into reads of records and lists, which end up in the answer.
// LoadScreen picks a method by type; the method reads a starting record or list and follows the
// ids found in it with further loads. A record that cannot be read ends its own branch and leaves
// the rest of the screen to load. The two scroll loads take their ids from the request's object
// ids through RequestedIds, not from the arguments of the bulk load.
constexpr int kFirstContacts = 50;

}  // namespace

// Types that share a branch load the same things. A thread gets the whole load passed on, because
// it also needs arg1 and the mobile flag.
void JsSyncerLoader::LoadScreen(const BulkLoad& load) {
  switch (load.type()) {
    case BulkLoad::INBOX:
      return LoadInbox();
    case BulkLoad::THREAD:
    case BulkLoad::THREAD_COPY:
      return LoadThread(load);
    case BulkLoad::FOLDER_GRID_SCROLL:
      return LoadFolderGridScroll();
    case BulkLoad::MESSAGE_LIST_SCROLL:
      return LoadMessageListScroll();
    case BulkLoad::SIDEBAR:
      return LoadSidebar(load.arg0());
    case BulkLoad::FOLDER:
      return LoadFolder(load.arg0());
    case BulkLoad::WORKGROUP:
    case BulkLoad::WORKGROUP_INBOX:
      return LoadWorkgroup(load.arg0());
    case BulkLoad::ALL_DOCUMENTS:
      return LoadAllDocuments();
    default:
      // The others name what they need themselves; a newer user interface may send any number.
      return;
  }
}

// The list is loaded whole, but only its first threads come as records: in the test, 47 entries
// bring 30 threads, each with the users named for its snippet pictures.
void JsSyncerLoader::LoadInbox() {
  const Index& inbox = *LoadIndex(lists::kAllThreads);
  for (const Index::Entry* entry : First(LoadData::INBOX_INITIAL_CHUNK_SIZE, inbox)) {
    const Thread* const thread = Load<Thread>(entry->object_id());
    if (thread == nullptr) continue;
    for (const std::string& user_id : thread->inbox_record().snippet_picture_user_ids()) {
      LoadObject(user_id, false);
    }
  }
}

void JsSyncerLoader::LoadSidebar(const std::string& user_id) {
  const User* const loaded = Load<User>(user_id);
  // An unknown user is read as an empty one: no company, no accounts and no sidebar folder, so
  // just the three lists below are loaded.
  const User& user = loaded != nullptr ? *loaded : User::default_instance();
  if (user.has_company_data()) LoadObject(user.company_data().id(), false);
  for (const User::Account& account : user.accounts()) {
    if (account.user_id() != user_id) LoadObject(account.user_id(), false);
  }
  for (const char* name : {lists::kAllSignals, lists::kAllWorkgroups, lists::kOpenUserRequests})
    LoadIndex(name);
  // The starred folder and the contacts come after this check, so a user without a sidebar folder
  // gets neither.
  if (!user.has_sidebar_folder_id()) return;

  LoadSidebarFolder(user.sidebar_folder_id());
  if (user.has_starred_folder_id()) {
    LoadObject(user.starred_folder_id(), false);
    LoadIndex(lists::kEntriesOfFolder + user.starred_folder_id(), true);
  }
  LoadIndex(lists::kEntriesOfFolder + user.sidebar_folder_id(), true);
  for (const Index::Entry& entry : LoadIndex(lists::kRecentContacts)->entries()) {
    LoadContact(entry.object_id());
  }
  for (const Index::Entry* entry : First(kFirstContacts, *LoadIndex(lists::kContactsByAffinity))) {
    LoadContact(entry->object_id());
  }
  LoadIndex(lists::kInvitedAddressBook);
}

void JsSyncerLoader::LoadSidebarFolder(const std::string& folder_id) {
  const Folder* const folder = Load<Folder>(folder_id);
  if (folder == nullptr) return;
  for (const proto::sidebar::SidebarItem& item : folder->generated_sidebar().sidebar_items()) {
    LoadObject(item.object_id(), false);
    // LoadContact goes on to the contact's user and thread.
    if (item.object_type() == proto::affinity::CONTACT) LoadContact(item.object_id());
  }
  for (const proto::sidebar::SidebarItem& item : folder->generated_sidebar().recent_items()) {
    LoadObject(item.object_id(), false);
  }
}

void JsSyncerLoader::LoadContact(const std::string& contact_id) {
  const Contact* const contact = Load<Contact>(contact_id);
  if (contact == nullptr) return;
  if (contact->has_user_id()) LoadObject(contact->user_id(), false);
  if (contact->has_thread_id()) LoadObject(contact->thread_id(), false);
}

void JsSyncerLoader::LoadFolder(const std::string& folder_id) {
  LoadObject(folder_id, false);
  LoadIndex(lists::kEntriesOfFolder + folder_id);
}

// A grid shows either a folder's entries or plain threads.
void JsSyncerLoader::LoadFolderGridScroll() {
  const std::vector<std::string> entry_ids = RequestedIds(proto::id::FOLDER_OBJECT);
  for (const std::string& id : entry_ids) LoadFolderObject(id);
  // One entry id is enough to leave the thread ids of the same request unused.
  if (!entry_ids.empty()) return;
  for (const std::string& id : RequestedIds(proto::id::THREAD)) LoadThumbnail(id);
}

void JsSyncerLoader::LoadMessageListScroll() { LoadMessages(RequestedIds(proto::id::MESSAGE)); }

void JsSyncerLoader::LoadWorkgroup(const std::string& workgroup_id) {
  const Workgroup* const workgroup = Load<Workgroup>(workgroup_id);
  LoadIndex(lists::kThreadsOfWorkgroup + workgroup_id);
  if (workgroup != nullptr && workgroup->has_folder_id()) LoadFolder(workgroup->folder_id());
  metrics_->Record("open_workgroup");
}

void JsSyncerLoader::LoadAllDocuments() {
  for (const char* name :
       {lists::kSharedRootFolders, lists::kAllWorkgroups, lists::kSharedThreads}) {
    LoadIndex(name);
  }
}

std::vector<std::string> JsSyncerLoader::RequestedIds(proto::id::Type type) const {
  std::vector<std::string> ids;
  for (const std::string& id : request_->object_ids()) {
    // Ids of other types are skipped; order and duplicates stay as the request has them. Two
    // scroll loads in one request therefore see the same ids.
    if (ID::Type(id) == type) ids.push_back(id);
  }
  return ids;
}

}  // namespace syncer
