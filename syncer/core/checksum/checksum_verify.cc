// Works the checksums out again from the stored objects and compares.

#include <leveldb/db.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>

#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// Takes a single run: Compute fills the maps from the stored objects, then each Compare method
// walks one level of stored checksums, erases the entries it finds and reports what is left as
// missing. An instance can't be used twice, because the comparisons empty the maps. Every kind of
// difference only raises mismatches_, so one run logs them all instead of stopping at the first.
class Verifier {
 public:
  Verifier(leveldb::DB* db, std::string id_prefix) : db_(db), id_prefix_(std::move(id_prefix)) {}

  void Compute(const Storage& storage);
  void CompareObjects();
  void CompareRows();
  void CompareGroups();
  void CompareRoots();

  uint64_t combined() const { return combined_; }
  bool sound() const { return mismatches_ == 0; }

 private:
  using Values = std::map<std::string, ChecksumValue>;

  // The deleted and guest flags in value hold their defaults until the root's own object is read,
  // which has_object tells. Objects under the root can arrive without it.
  struct Root {
    ChecksumValue value;
    bool has_object = false;
  };

  void Add(const Type& type, const std::string& id, const Object& object);

  // Visits the stored values of one level and counts them.
  template <typename Record, typename Visit>
  int Scan(const std::string& level, Visit visit) {
    // The key handed to visit is the full one, prefix included, since the callers look it up in
    // maps that are keyed the same way or cut the level off themselves.
    int count = 0;
    const std::string prefix = level + id_prefix_;
    const leveldb::Status status =
        ScanPrefix(db_, snapshot_.options(), prefix,
                   [&](const leveldb::Slice& rest, const leveldb::Slice& value) {
                     const std::string key = prefix + rest.ToString();
                     Record record;
                     ParseRecord(key, value, &record);
                     ++count;
                     visit(key, record);
                     return true;
                   });
    CheckRead(prefix, status);
    return count;
  }

  // What wasn't read isn't proven.
  void CheckRead(const std::string& what, const leveldb::Status& status) {
    if (status.ok()) return;
    ++mismatches_;
    LOG(ERROR) << "SYNCER Cannot verify " << what << ": " << status.ToString();
  }

  // Works on what a comparison left in its map, so it has to come after the scan of that level.
  void ReportMissing(const char* what, const Values& values) {
    for (const auto& [key, value] : values) {
      ++mismatches_;
      LOG(WARN) << "Missing " << what << " checksum for " << key << ", computed "
                << value.ShortDebugString();
    }
  }

  // The stored side is a plain protobuf message because rows are kept as RowChecksum and the other
  // levels as ChecksumValue.
  void ReportMismatch(const char* what, const std::string& key, const ChecksumValue& computed,
                      const google::protobuf::Message& stored) {
    ++mismatches_;
    LOG(WARN) << "Mismatched " << what << " checksum for " << key << ": computed "
              << computed.ShortDebugString() << " but found " << stored.ShortDebugString()
              << " in storage";
  }

  void CompareMetadata();

  leveldb::DB* const db_;
  const std::string id_prefix_;
  // Initialized from db_, so it must stay declared after it. All scans of the stored checksums
  // share it.
  const Snapshot snapshot_{db_};
  Values objects_;                     // by object id
  Values rows_;                        // by row id
  Values groups_;                      // by key
  std::map<std::string, Root> roots_;  // by key
  // Cells get no entry in objects_, so they are counted here to make the total right.
  int cells_ = 0;
  // By root id: the metadata that the groups' marks refer to, and what the root has.
  std::map<std::string, std::set<int>> needed_metadata_;
  std::map<std::string, std::set<int>> present_metadata_;
  int mismatches_ = 0;
  uint64_t combined_ = 0;
};

void Verifier::Compute(const Storage& storage) {
  const leveldb::Status status = storage.ReadAllObjects(
      [this](const Type& type, const leveldb::Slice& id, const Object& object) {
        // Temporary ids and types without a checksum take no part at any level. Letting one in
        // would compute an entry that has no stored counterpart.
        if (!ID::IsTempId(id) && HasChecksum(type.type())) Add(type, id.ToString(), object);
      },
      id_prefix_);
  CheckRead("the objects", status);
  LOG(INFO) << "Read " << objects_.size() + cells_ << " total objects";
}

// Folds one object into each level it belongs to. Its hash is XORed into its group and its root,
// and for a cell also into its row; any other object gets an entry of its own. XOR makes the order
// of reading irrelevant: hashes 1, 2 and 4 under one root give 7 in any order.
void Verifier::Add(const Type& type, const std::string& id, const Object& object) {
  const auto add = [&](ChecksumValue* value) {
    // A new map entry starts with hash 0, so the first XOR yields the object's own hash.
    value->set_hash(value->hash() ^ type.part_checksum(object));
    value->set_sequence(std::max<int64_t>(value->sequence(), type.sequence(object)));
  };
  // Null for anything but a section. A cell takes its root from thread_id, so that branch relies
  // on the object being a Section.
  const auto* section = dynamic_cast<const Section*>(&object);
  const bool is_cell = type.type() == proto::id::CELL_SECTION;
  const std::string root_id = is_cell ? section->thread_id() : type.root_id(object);
  if (is_cell) {
    ++cells_;
    add(&rows_[ID::GetRowId(id)]);
  } else {
    // Only the hash is kept here, since CompareObjects doesn't look at sequences.
    objects_[id].set_hash(type.part_checksum(object));
    if (objects_.size() % 100000 == 0) LOG(INFO) << "Read " << objects_.size() << " objects...";
  }
  // XOR with 0 changes nothing, so such an object could come or go without its group or root
  // showing it. This is logged but doesn't count as a mismatch; antimatter sections are exempt.
  if (type.part_checksum(object) == 0 &&
      !(type.type() == proto::id::SECTION && section != nullptr &&
        section->is_antimatter_section())) {
    LOG(ERROR) << "Part checksum is 0 for " << id;
  }
  add(&groups_[GroupChecksumKey(root_id, ID::Type(id))]);
  Root& root = roots_[RootChecksumKey(root_id)];
  root.value.set_hash(root.value.hash() ^ type.part_checksum(object));
  // The flags are a property of the root object alone, while the hash gathers everything below it.
  if (id == root_id) {
    root.has_object = true;
    root.value.set_deleted(type.deleted(object));
    root.value.set_is_guest(type.is_guest(object));
  }
}

void Verifier::CompareObjects() {
  const std::string level = ObjectChecksumKey("");
  const int count =
      Scan<ChecksumValue>(level, [&](const std::string& key, const ChecksumValue& stored) {
        const std::string id = key.substr(level.size());
        const auto computed = objects_.find(id);
        if (computed == objects_.end()) {
          // Counts even when the stored hash is 0, unlike a leftover group or root.
          ++mismatches_;
          LOG(WARN) << "Extra part checksum in storage with none computed for " << id << " "
                    << stored.ShortDebugString();
          return;
        }
        if (computed->second.hash() != stored.hash()) {
          ReportMismatch("part", id, computed->second, stored);
        }
        // Erased also after a mismatch; otherwise ReportMissing would count the same object a
        // second time.
        objects_.erase(computed);
      });
  ReportMissing("part", objects_);
  LOG(INFO) << "Examined " << count << " part checksums";
}

// A removed object's sequence stays behind in its row and its group: theirs may be above what is
// still there, never below.

void Verifier::CompareRows() {
  int count = 0;
  // The key is ignored because one record holds the checksums of several rows, each with its row
  // id.
  Scan<RowChecksums>("checksum/row/", [&](const std::string&, const RowChecksums& row_group) {
    for (const RowChecksum& stored : row_group.checksums()) {
      ++count;
      const auto computed = rows_.find(stored.row_id());
      if (computed == rows_.end()) {
        ++mismatches_;
        LOG(WARN) << "Missing row checksum for " << stored.row_id();
        continue;
      }
      // A computed sequence of 5 passes against a stored 7, but a computed 7 against a stored 5 is
      // a mismatch.
      if (computed->second.hash() != stored.checksum() ||
          computed->second.sequence() > stored.sequence()) {
        ReportMismatch("row", stored.row_id(), computed->second, stored);
      }
      // A row id that is stored twice fails at its second appearance, as its entry is gone by
      // then.
      rows_.erase(computed);
    }
  });
  ReportMissing("row", rows_);
  LOG(INFO) << "Examined " << count << " row checksums";
}

// Besides comparing hashes and sequences, the scan collects what CompareMetadata needs, which is
// why that runs only after the scan is complete.
void Verifier::CompareGroups() {
  const std::string level = "checksum/group/";
  const int count =
      Scan<ChecksumValue>(level, [&](const std::string& key, const ChecksumValue& stored) {
        // The root id lies between the level and the last slash. The level has 15 characters, so
        // in "checksum/group/R/T" the slash at 16 leaves "R". Without a further slash the search
        // finds the level's own at 14, and the root id is empty.
        const size_t separator = key.rfind('/');
        const std::string root_id =
            separator > level.size() ? key.substr(level.size(), separator - level.size()) : "";
        // A marker sequence of 0 means that no marker is set, so its index refers to nothing. This
        // comes before the lookup below, so that a group without objects still contributes its
        // markers.
        if (stored.load_object_marker_sequence() != 0) {
          needed_metadata_[root_id].insert(stored.load_object_metadata_index());
        }
        if (stored.checksum_marker_sequence() != 0) {
          needed_metadata_[root_id].insert(stored.checksum_metadata_index());
        }
        // Metadata is counted only in the group of the root's own type; the marks may be in any
        // group of that root.
        if (key == GroupChecksumKey(root_id, ID::Type(root_id))) {
          for (const RootMetadata& metadata : stored.root_metadata()) {
            present_metadata_[root_id].insert(metadata.metadata_index());
          }
        }
        const auto computed = groups_.find(key);
        if (computed == groups_.end()) {
          // A group may outlast its objects, as long as its hash has gone back to 0.
          if (stored.hash() == 0) return;
          ++mismatches_;
          LOG(WARN) << "Missing part checksums for " << key;
          return;
        }
        if (computed->second.hash() != stored.hash() ||
            computed->second.sequence() > stored.sequence()) {
          ReportMismatch("group", key, computed->second, stored);
        }
        groups_.erase(computed);
      });
  ReportMissing("group", groups_);
  CompareMetadata();
  LOG(INFO) << "Examined " << count << " group checksums";
}

void Verifier::CompareMetadata() {
  // Unequal numbers already prove a difference, so this counts one mismatch and skips the details
  // by root.
  if (needed_metadata_.size() != present_metadata_.size()) {
    ++mismatches_;
    LOG(WARN) << "Mismatched number of root ids needing and having metadata "
              << "indexes: " << needed_metadata_.size() << " needed " << present_metadata_.size()
              << " found";
    return;
  }
  for (const auto& [root_id, needed] : needed_metadata_) {
    const auto present = present_metadata_.find(root_id);
    if (present == present_metadata_.end()) {
      ++mismatches_;
      LOG(WARN) << "Missing root metadatas for " << root_id;
      continue;
    }
    // The sets must be equal, not just overlap: needing 0 and 1 but having only 0 is a mismatch,
    // and so is the reverse.
    if (present->second != needed) {
      ++mismatches_;
      LOG(WARN) << "Mismatched metadatas indexes for " << root_id;
    }
    present_metadata_.erase(present);
  }
  for (const auto& [root_id, unused] : present_metadata_) {
    ++mismatches_;
    LOG(WARN) << "Root metadatas defined but not used for " << root_id;
  }
}

void Verifier::CompareRoots() {
  const int count = Scan<ChecksumValue>(
      RootChecksumKeyPrefix(), [&](const std::string& key, const ChecksumValue& stored) {
        const auto computed = roots_.find(key);
        if (computed == roots_.end()) {
          // A root outlives the objects that the service removed.
          if (stored.hash() == 0) return;
          ++mismatches_;
          LOG(WARN) << "Missing root checksum for " << key;
          return;
        }
        const Root& root = computed->second;
        // Only the root object itself tells the flags.
        const bool flags_differ = root.has_object && (root.value.deleted() != stored.deleted() ||
                                                      root.value.is_guest() != stored.is_guest());
        if (root.value.hash() != stored.hash() || flags_differ) {
          ReportMismatch("root", key, root.value, stored);
        }
        // Combines the stored hashes, not the computed ones, so it tells what the store claims. It
        // describes the objects only when no mismatch was found.
        combined_ ^= stored.hash();
        roots_.erase(computed);
      });
  Values missing;
  // Drops has_object, since ReportMissing takes plain values.
  for (const auto& [key, root] : roots_) missing[key] = root.value;
  ReportMissing("root", missing);
  LOG(INFO) << "Examined " << count << " root checksums";
}

}  // namespace

// Compute has to come first. The four comparisons each use a map of their own and run regardless
// of what the others found. The combined value is set even when the result is false.
bool Checksum::Verify(Storage* storage, uint64_t* combined, std::string id_prefix) const {
  Verifier verifier(db_, std::move(id_prefix));
  verifier.Compute(*storage);
  verifier.CompareObjects();
  verifier.CompareRows();
  verifier.CompareGroups();
  verifier.CompareRoots();
  if (combined != nullptr) *combined = verifier.combined();
  return verifier.sound();
}

}  // namespace syncer
