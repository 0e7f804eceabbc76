#include "syncer/app/handlers/handlers.h"
#include "syncer/app/handlers/loads/js_syncer_loader.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"
#include "syncer/core/store/storage.h"

namespace syncer {

// Never fails as a whole: a screen shows what there is.
bool Handlers::LoadData(const calls::LoadData::Request& request,
                        calls::LoadData::Response* response, Changes*) {
  const LoadData_Request& load = request.load_data_request();
  JsSyncerLoader loader(database_, metrics_, &load, response->mutable_load_data_response());

  // Screens come first, so that no limit holds back what they need.
  for (const auto& bulk_load : load.bulk_loads()) loader.LoadScreen(bulk_load);
  for (const std::string& id : load.object_ids()) loader.LoadObject(id, true);
  for (const std::string& name : load.index_ids()) loader.LoadIndex(name);
  for (int i = 0; i < load.fragment_collection_ids_size(); ++i) {
    LOG(WARN) << "Native autocomplete does not use fragment collections.";
  }

  JsSyncerLoader::ParcelSet missing;
  loader.GetMissingParcels(&missing);
  for (const Parcel& parcel : load.parcels()) loader.LoadParcel(parcel, &missing);
  // The store reports a failure, and the next load asks again.
  if (!missing.empty()) database_->storage()->RequestParcelDownloads(missing, "0");

  for (const auto& cells : load.cell_section_loads()) {
    loader.LoadCellSections(cells.document_id(), cells.thread_id(), cells.spreadsheet_id(),
                            {cells.row_ids().begin(), cells.row_ids().end()},
                            {cells.col_ids().begin(), cells.col_ids().end()});
  }
  return true;
}

}  // namespace syncer
