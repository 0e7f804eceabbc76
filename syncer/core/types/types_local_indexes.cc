// How what is kept in memory follows the store: at start-up, and with every write.

#include "syncer/core/base/timestamp.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/search/autocomplete.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/list_names.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/types.h"

namespace syncer::types {
namespace {

// The first factor is 64 bits wide so that the whole product is: 86,400,000,000 doesn't fit into a
// 32-bit int.
constexpr int64_t kRecentContactUsec = int64_t{24} * 60 * 60 * 1000000;

// Applies signals, a new seen mark, or both, and raises the flag in changes only if the number of
// unseen signals came out different. The count has to be taken before the update, as there is
// nothing to compare with afterwards. Going from 3 to 3 reports nothing, even if other signals are
// unseen now.
void UpdateSignals(const Payload& payload, int64_t seen_signals_usec, LocalIndexes* local_indexes,
                   Changes* changes) {
  const uint32_t before = local_indexes->SignalsNumUnseen();
  local_indexes->UpdateSignals(payload, seen_signals_usec);
  if (local_indexes->SignalsNumUnseen() != before) changes->set_unseen_signals_count_changed();
}

// Before the first sync there is none; everything is then unseen and unread.
syncer::User ReadSignedInUser(const Storage& storage, const LocalIndexes& local_indexes) {
  syncer::User user;
  // Without a stored record, user keeps its default marks, which is why the result isn't looked
  // at.
  storage.Read(local_indexes.user_id(), &user, false);
  return user;
}

}  // namespace

// Start-up only fills the index from the threads already loaded. Unlike UpdateLocalIndexes it
// compares no counts and leaves autocomplete alone.
void Thread::InitializeObjects(Storage*, LocalIndexes* local_indexes, const Payload& loaded) const {
  for (const syncer::Thread& thread : loaded.threads()) local_indexes->UpdateThread(thread);
}

void Thread::UpdateLocalIndexes(const Object& object, Storage*, LocalIndexes* local_indexes,
                                Changes* changes) const {
  local_indexes->autocomplete()->UpdateThread(Cast(object));
  // Taken before UpdateThread, which may change it. A different number of unread chats raises the
  // same flag as a different number of unseen signals, so whoever handles that flag has to expect
  // both causes.
  const uint32_t before = local_indexes->NumUnreadChats();
  local_indexes->UpdateThread(Cast(object));
  if (local_indexes->NumUnreadChats() != before) changes->set_unseen_signals_count_changed();
}

void Document::InitializeObjects(Storage* storage, LocalIndexes* local_indexes,
                                 const Payload& loaded) const {
  for (const syncer::Document& document : loaded.documents()) {
    // Takes the same path as a later write, so autocomplete is filled at start-up too. The null is
    // fine as long as Document::UpdateLocalIndexes ignores its Changes; if it starts to use them,
    // it must allow for null here.
    UpdateLocalIndexes(document, storage, local_indexes, nullptr);
  }
}

void Document::UpdateLocalIndexes(const Object& object, Storage*, LocalIndexes* local_indexes,
                                  Changes*) const {
  const syncer::Document& document = Cast(object);
  local_indexes->UpdateDocument(document.id(), document.thread_id());
  local_indexes->autocomplete()->UpdateDocuments(document);
}

void Folder::UpdateLocalIndexes(const Object& object, Storage*, LocalIndexes* local_indexes,
                                Changes*) const {
  local_indexes->autocomplete()->UpdateFolder(Cast(object));
}

// Every user goes to autocomplete, but only the signed-in one's record moves the marks that
// signals are measured against.
void User::UpdateLocalIndexes(const Object& object, Storage*, LocalIndexes* local_indexes,
                              Changes* changes) const {
  const syncer::User& user = Cast(object);
  local_indexes->autocomplete()->UpdateUser(user);
  // Other people's marks say nothing about what this user has seen and read.
  if (user.id() != local_indexes->user_id()) return;
  // The seen mark is followed in both directions, the read mark below only forwards. If memory
  // holds 100 for both and a record arrives with 80, the seen mark is applied again and the read
  // mark is left at 100.
  if (user.seen_signals_usec() != local_indexes->seen_signals_usec()) {
    // The payload is empty because no signal has changed, only the mark.
    UpdateSignals(Payload(), user.seen_signals_usec(), local_indexes, changes);
  }
  if (user.read_signals_usec() > local_indexes->read_signals_usec()) {
    local_indexes->ResetUnreadSignals(user.read_signals_usec(), changes);
  }
}

void Contact::UpdateLocalIndexes(const Object& object, Storage* storage,
                                 LocalIndexes* local_indexes, Changes*) const {
  const syncer::Contact& contact = Cast(object);
  syncer::User user;
  // A contact may be here before its user's record. It is then indexed on its own, and with the
  // user's data if that can be read.
  if (storage->Read(contact.user_id(), &user, false)) {
    local_indexes->autocomplete()->UpdateUserContact(user, contact);
  } else {
    local_indexes->autocomplete()->UpdateContact(contact);
  }
}

// One scan of the stored contacts fills both lists, which then replace the old ones as a whole. A
// contact that no longer qualifies drops out simply by not being collected.
void Contact::ReloadIndexes(Storage* storage, LocalIndexes* local_indexes, Changes* changes) const {
  const int64_t recent_usec = timestamp() - kRecentContactUsec;
  auto recent = std::make_shared<std::vector<std::string>>();
  auto site_invite = std::make_shared<std::vector<std::string>>();
  storage->ReadType(type(), [&](const leveldb::Slice&, const Object& object) {
    const syncer::Contact& contact = Cast(object);
    if (contact.deleted()) return;
    // Exactly 24 hours ago still counts as recent. A contact without any direct message has 0
    // here, far below the limit, and stays out.
    if (contact.last_direct_message_usec() >= recent_usec) recent->push_back(contact.id());
    if (contact.site_invite_candidate()) site_invite->push_back(contact.id());
  });
  // Set even when nothing was collected, so that a list which lost its last contact becomes empty.
  local_indexes->SetIndex(lists::kRecentContacts, changes, recent);
  local_indexes->SetIndex(lists::kSiteInviteContacts, changes, site_invite);
  local_indexes->RebuildContacts(storage, changes);
}

// Loaded signals are sorted into seen and unseen, read and unread, by the two marks in the
// signed-in user's stored record, so that record is read first.
void Signal::InitializeObjects(Storage* storage, LocalIndexes* local_indexes,
                               const Payload& loaded) const {
  const syncer::User user = ReadSignedInUser(*storage, *local_indexes);
  local_indexes->UpdateSignals(loaded, user.seen_signals_usec());
  local_indexes->InitializeUnreadSignals(loaded, user.read_signals_usec());
}

void Signal::UpdateLocalIndexes(const Object& object, Storage* storage, LocalIndexes* local_indexes,
                                Changes* changes) const {
  const syncer::Signal& signal = Cast(object);
  Payload payload;
  *payload.add_signals() = signal;
  // A single signal brings no seen mark of the user with it, so -1 is passed in its place.
  UpdateSignals(payload, -1, local_indexes, changes);
  // Deleted signals are passed on as well, with their state, and not filtered out here. The read
  // mark comes from the stored user record, as it does at start-up.
  local_indexes->UpdateUnreadSignal(
      signal.id(), signal.deleted(), signal.display_usec(), signal.unread_usec(),
      ReadSignedInUser(*storage, *local_indexes).read_signals_usec(), changes);
}

void ServiceImport::ReloadIndexes(Storage* storage, LocalIndexes* local_indexes,
                                  Changes* changes) const {
  std::vector<std::shared_ptr<const syncer::ServiceImport>> imports;
  storage->ReadType(type(), [&](const leveldb::Slice&, const Object& object) {
    // Each import is copied, since the object handed to the callback is only a reference and the
    // index keeps its own after the scan. The new vector replaces the whole set.
    imports.push_back(std::make_shared<syncer::ServiceImport>(Cast(object)));
  });
  local_indexes->SetServiceImports(std::move(imports), storage, changes);
}

void Workgroup::UpdateLocalIndexes(const Object& object, Storage*, LocalIndexes* local_indexes,
                                   Changes*) const {
  local_indexes->autocomplete()->UpdateWorkgroup(Cast(object));
}

// Ignores the loaded payload and scans the stored members itself, so they are all in the index
// whatever was loaded.
void WorkgroupMember::InitializeObjects(Storage* storage, LocalIndexes* local_indexes,
                                        const Payload&) const {
  storage->ReadType(type(), [&](const leveldb::Slice&, const Object& member) {
    local_indexes->UpdateWorkgroupMember(Cast(member));
  });
}

void WorkgroupMember::UpdateLocalIndexes(const Object& object, Storage*,
                                         LocalIndexes* local_indexes, Changes*) const {
  local_indexes->UpdateWorkgroupMember(Cast(object));
}

void CompanyMember::InitializeObjects(Storage* storage, LocalIndexes* local_indexes,
                                      const Payload&) const {
  storage->ReadType(type(), [&](const leveldb::Slice&, const Object& member) {
    local_indexes->UpdateCompanyMember(Cast(member));
  });
  // Comes after the scan so that contacts are rebuilt with all company members in place. There is
  // no one to tell at start-up, hence the null, which RebuildContacts has to accept.
  ReloadIndexes(storage, local_indexes, nullptr);
}

// A single write updates the member but doesn't rebuild the contacts; that is left to
// ReloadIndexes.
void CompanyMember::UpdateLocalIndexes(const Object& object, Storage*, LocalIndexes* local_indexes,
                                       Changes*) const {
  local_indexes->autocomplete()->UpdateCompanyMember(Cast(object));
  local_indexes->UpdateCompanyMember(Cast(object));
}

void CompanyMember::ReloadIndexes(Storage* storage, LocalIndexes* local_indexes,
                                  Changes* changes) const {
  local_indexes->RebuildContacts(storage, changes);
}

void ElementConfig::UpdateLocalIndexes(const Object& object, Storage*, LocalIndexes* local_indexes,
                                       Changes*) const {
  local_indexes->autocomplete()->UpdateElementConfig(Cast(object));
}

}  // namespace syncer::types
