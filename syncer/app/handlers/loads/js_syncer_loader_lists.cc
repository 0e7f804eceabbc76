// Lists, and the objects that come with each.

#include <algorithm>
#include <string_view>

#include "syncer/app/handlers/loads/js_syncer_loader.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database.h"
#include "syncer/core/search/autocomplete.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

constexpr std::string_view kSectionListPrefix = lists::kSectionsOfDocument;
constexpr int kFirstSharedFolders = 8;
constexpr int kFirstCompanyMembers = 100;

// Whether the user interface gets the list's sort values, which are times, the newest first.
bool IsOrdered(const std::string& name) {
  constexpr std::string_view kNames[] = {
      lists::kAllThreads, lists::kCreatedThreads, lists::kPrivateThreads,
      lists::kChats,      lists::kUnreadChats,    lists::kUnreadThreads,
      lists::kChannels,   lists::kSharedThreads,  lists::kHomepageThreads,
  };
  // Each workgroup has a list of its own, so these are known by how the name begins; the others
  // must match in full.
  return std::ranges::find(kNames, name) != std::end(kNames) ||
         name.starts_with(lists::kThreadsOfWorkgroupStem);
}

// Reads a plain list as ids alone, and an ordered one as ids with their stored sort keys, which
// are decoded to numbers.
void ReadEntries(const Database& database, LoadData::Response::Index* index) {
  if (!IsOrdered(index->name())) {
    std::vector<std::string> ids;
    database.ReadIndex(index->name(), &ids);
    for (std::string& id : ids) index->add_entries()->set_object_id(std::move(id));
    return;
  }
  std::vector<std::pair<std::string, std::string>> entries;
  database.ReadIndexEntries(index->name(), &entries);
  // The sort values go out as decimal text, in which 9 would sort after 10; this marks them as
  // numbers.
  index->set_numeric(true);
  for (auto& [id, order] : entries) {
    LoadData::Response::Index::Entry* const entry = index->add_entries();
    entry->set_object_id(std::move(id));
    entry->set_sort_value(std::to_string(DecodeOrderedInt64(order, true)));
  }
}

// For a stored list of which a part is worse than nothing.
bool ReadWholeList(const Database& database, LoadData::Response::Index* index) {
  // Where this is false, the index may already hold some entries, so the caller must drop it.
  return database.index_store()->Walk(index->name(), ListEnd::kFirst, [&](const std::string& id) {
    index->add_entries()->set_object_id(id);
    return true;
  });
}

}  // namespace

// The span looks into the list's own array of pointers, so it must not be used after an entry is
// added. Asked for 8 of 3 entries, it gives 3.
std::span<const JsSyncerLoader::Index::Entry* const> JsSyncerLoader::First(int count,
                                                                           const Index& index) {
  return {index.entries().data(), static_cast<size_t>(std::min(count, index.entries_size()))};
}

// The sidebar flag matters only the first time a name is loaded: later calls return the same list
// and load no more objects. A null isn't remembered, so the next call tries again.
const JsSyncerLoader::Index* JsSyncerLoader::LoadIndex(const std::string& name, bool for_sidebar) {
  const auto loaded = loaded_indexes_.find(name);
  if (loaded != loaded_indexes_.end()) return loaded->second;
  // Filled apart from the response, so that a list that is refused or breaks off leaves nothing
  // behind there. Only a whole one is swapped in.
  Index list;
  list.set_name(name);
  if (!name.starts_with(kSectionListPrefix)) {
    ReadEntries(*database_, &list);
  } else if (!MayLoadSections(name.substr(kSectionListPrefix.size())) ||
             !ReadWholeList(*database_, &list)) {
    return nullptr;
  }
  Index* const index = response_->add_indexes();
  index->Swap(&list);
  LoadListed(*index, for_sidebar);
  // The name is entered after the listed objects are loaded, which works because none of those
  // loads calls LoadIndex. One that asked for this same list would recurse without end.
  loaded_indexes_.emplace(name, index);
  return index;
}

// The editor must not open a part of a document as if it were the whole. One that was made here is
// whole, and a guest's is never compared with the service's.
bool JsSyncerLoader::MayLoadSections(const std::string& document_id) {
  // Document and thread are read through the reader, not LoadObject, so that a mere check doesn't
  // put them into the response.
  const std::optional<Document> document = reader_.Get<Document>(document_id);
  if (!document) return false;
  if (ID::IsTempId(document->thread_id())) return true;
  const std::optional<Thread> thread = reader_.Get<Thread>(document->thread_id());
  // Without a stored thread nothing shows that the sections are whole, so the answer is no.
  return thread && (thread->is_guest() || database_->IsRootIdChecksummed(thread->id()));
}

// The name of the list decides which objects go with it; a name that matches no branch sends the
// ids alone. These loads are all uncounted, so the mobile limits don't cut them short.
void JsSyncerLoader::LoadListed(const Index& index, bool for_sidebar) {
  const auto load_first = [&](int count) {
    for (const Index::Entry* entry : First(count, index)) LoadObject(entry->object_id(), false);
  };
  const std::string& name = index.name();
  if (name.starts_with(lists::kEntriesOfFolder)) {
    if (!for_sidebar) return LoadFolderGrid(index);
    for (const Index::Entry& entry : index.entries()) LoadSidebarEntry(entry.object_id());
  } else if (name == lists::kOpenUserRequests) {
    load_first(index.entries_size());
  } else if (name == lists::kAllSignals) {
    load_first(LoadData::SIGNALS_INITIAL_CHUNK_SIZE);
  } else if (name.starts_with(lists::kMembersOfThread)) {
    for (const Index::Entry& entry : index.entries()) LoadThreadMember(entry.object_id());
  } else if (name == lists::kAllWorkgroups) {
    for (const Index::Entry& entry : index.entries()) {
      const Workgroup* const workgroup = Load<Workgroup>(entry.object_id());
      if (workgroup != nullptr && workgroup->has_folder_id()) {
        LoadObject(workgroup->folder_id(), false);
      }
    }
  } else if (name == lists::kSharedRootFolders) {
    load_first(kFirstSharedFolders);
  } else if (name.starts_with(lists::kMembersOfCompany)) {
    load_first(kFirstCompanyMembers);
  }
}

// The first chunk comes with what its entries point to, thumbnails included. Of the rest only the
// folder objects are sent.
void JsSyncerLoader::LoadFolderGrid(const Index& index) {
  for (int i = 0; i < index.entries_size(); ++i) {
    if (i < LoadData::FOLDER_GRID_INITIAL_CHUNK_SIZE) {
      LoadFolderObject(index.entries(i).object_id());
    } else {
      LoadObject(index.entries(i).object_id(), false);
    }
  }
}

// A hidden entry is still sent itself, but not what it points to. Unlike in the grid, a thread
// comes here without its document and thumbnail.
void JsSyncerLoader::LoadSidebarEntry(const std::string& folder_object_id) {
  const FolderObject* const entry = Load<FolderObject>(folder_object_id);
  if (entry != nullptr && entry->visibility() != proto::folders::FolderObjectEnum::HIDE &&
      entry->has_object_id()) {
    LoadObject(entry->object_id(), false);
  }
}

void JsSyncerLoader::LoadFolderObject(const std::string& folder_object_id) {
  const FolderObject* const entry = Load<FolderObject>(folder_object_id);
  if (entry == nullptr || !entry->has_object_id()) return;
  if (ID::Type(entry->object_id()) == proto::id::THREAD) {
    // Brings the thread itself too, and its document, before it looks for the picture.
    LoadThumbnail(entry->object_id());
  } else {
    LoadObject(entry->object_id(), false);
  }
}

// The user interface has the signed-in user already, and the people they have to do with.
void JsSyncerLoader::LoadThreadMember(const std::string& member_id) {
  const ThreadMember* const member = Load<ThreadMember>(member_id);
  if (member == nullptr || member->user_id() == database_->user_id()) return;
  double score = 0;
  database_->autocomplete()->GetEntryScore(member->user_id(), &score);
  // A score of 0 is taken to mean that the user isn't one of those people, and only then is the
  // user sent along.
  if (score == 0) LoadObject(member->user_id(), false);
}

// Gathers the annotations in a set first, so that several messages on one annotation lead to a
// single look at its conversation.
void JsSyncerLoader::LoadMessages(const std::vector<std::string>& message_ids) {
  std::set<std::string> annotation_ids;
  for (const std::string& id : message_ids) {
    const Message* const message = Load<Message>(id);
    // A message without an annotation gives the default one, whose id isn't set, so this one test
    // covers both cases.
    if (message != nullptr && message->annotation().has_id()) {
      annotation_ids.insert(message->annotation().id());
    }
  }
  for (const std::string& id : annotation_ids) LoadMessageAnnotations(id);
}

void JsSyncerLoader::LoadMessageAnnotations(const std::string& annotation_id) {
  // Can be dereferenced untested, since LoadIndex gives null only for lists of sections.
  const Index& messages = *LoadIndex(lists::kMessagesOfAnnotation + annotation_id);
  const int count = messages.entries_size();
  // Takes the end of the list: of 5 messages those at places 4 and 3, of a single one just place
  // 0, and of none nothing. One that is in the response already isn't added again.
  if (count >= 1) LoadObject(messages.entries(count - 1).object_id(), false);
  if (count >= 2) LoadObject(messages.entries(count - 2).object_id(), false);
}

}  // namespace syncer
