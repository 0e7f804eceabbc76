#ifndef SYNCER_APP_HANDLERS_LOADS_JS_SYNCER_LOADER_H_
#define SYNCER_APP_HANDLERS_LOADS_JS_SYNCER_LOADER_H_

#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "syncer.pb.h"
#include "syncer/app/handlers/common/replica_reader.h"
#include "syncer/core/base/object.h"

namespace syncer {

class Database;
class Metrics;

// Answers one data load of the user interface from the replica alone, without a lock. An object or
// a list is read, and enters the response, once, however many loads come to it. What isn't stored
// is answered with a record without fields. The response owns all that the loads return.
class JsSyncerLoader {
 public:
  using BulkLoad = LoadData::Request::BulkLoad;
  using Index = LoadData::Response::Index;
  using ParcelSet = std::set<std::pair<Parcel_Type, std::string>>;

  // Owns none of the four.
  JsSyncerLoader(Database* database, Metrics* metrics, const LoadData::Request* request,
                 LoadData::Response* response);
  JsSyncerLoader(const JsSyncerLoader&) = delete;
  JsSyncerLoader& operator=(const JsSyncerLoader&) = delete;

  // js_syncer_loader.cc: objects and parcels -----------------------------------------------------

  // Null for an id that no payload has a list for. A mobile user interface gets only so much of
  // what is counted: the rest gives null, and is named in the response's follow-up request.
  const Object* LoadObject(const std::string& id, bool counted);

  // Adds the parcel to the missing ones where it isn't stored, but the service may have it.
  void LoadParcel(const Parcel& requested, ParcelSet* missing);
  // Adds those that other loads looked for in vain.
  void GetMissingParcels(ParcelSet* missing) const;

  // js_syncer_loader_lists.cc --------------------------------------------------------------------

  // A list, and the objects that it takes to begin drawing it. Null only for the sections of a
  // document that may be incomplete.
  const Index* LoadIndex(const std::string& name, bool for_sidebar = false);

  // js_syncer_loader_screens.cc ------------------------------------------------------------------

  // All that a screen needs for its first view.
  void LoadScreen(const BulkLoad& load);

  // js_syncer_loader_thread.cc -------------------------------------------------------------------

  // No columns means all.
  void LoadCellSections(const std::string& document_id, const std::string& thread_id,
                        const std::string& spreadsheet_id, const std::vector<std::string>& row_ids,
                        const std::set<std::string>& col_ids);

 private:
  // For following what a record names. Null also where the id is of another kind.
  template <typename Record>
  const Record* Load(const std::string& id, bool counted = false) {
    return dynamic_cast<const Record*>(LoadObject(id, counted));
  }
  void LoadThumbnail(const std::string& thread_id);
  void LoadElementResourceManifest(const std::string& element_config_id);

  // The first entries of a list, or all where it has fewer.
  static std::span<const Index::Entry* const> First(int count, const Index& index);
  bool MayLoadSections(const std::string& document_id);
  void LoadListed(const Index& index, bool for_sidebar);
  void LoadFolderGrid(const Index& index);
  void LoadSidebarEntry(const std::string& folder_object_id);
  void LoadFolderObject(const std::string& folder_object_id);
  void LoadThreadMember(const std::string& member_id);
  // With the last messages of the conversations that they belong to.
  void LoadMessages(const std::vector<std::string>& message_ids);
  void LoadMessageAnnotations(const std::string& annotation_id);

  void LoadInbox();
  void LoadSidebar(const std::string& user_id);
  void LoadSidebarFolder(const std::string& folder_id);
  void LoadContact(const std::string& contact_id);
  void LoadFolder(const std::string& folder_id);
  void LoadFolderGridScroll();
  void LoadMessageListScroll();
  void LoadWorkgroup(const std::string& workgroup_id);
  void LoadAllDocuments();
  std::vector<std::string> RequestedIds(proto::id::Type type) const;

  void LoadThread(const BulkLoad& load);
  void LoadDocument(const Thread& thread);
  void LoadFirstRows(const Thread& thread, const Document& document,
                     const std::vector<const Section*>& sections);
  void LoadMessageWindow(const BulkLoad& load, const Thread* thread);
  // The place of the newest message that the user has seen; -1 where it lies too far back.
  int FindLastSeenMessage(const Index& messages, const Thread& thread);

  Database* const database_;
  Metrics* const metrics_;
  const LoadData::Request* const request_;
  LoadData::Response* const response_;
  ReplicaReader reader_;  // for what is looked at, but not sent

  int loaded_count_ = 0;  // both of the counted loads
  int64_t loaded_bytes_ = 0;
  std::unordered_map<std::string, const Object*> loaded_objects_;  // by the id asked for
  std::map<std::string, const Index*> loaded_indexes_;
  std::vector<std::string> missing_thumbnails_;
  std::vector<std::string> missing_manifests_;
};

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_LOADS_JS_SYNCER_LOADER_H_
