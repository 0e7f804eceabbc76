/*
 * Answers questions about the user's objects from maps and sets in memory, which the update calls
 * keep in step one object at a time. A single mutex guards this state: the public calls defined
 * here take it, while the private helpers count on their caller holding it. Lists are shared
 * pointers to vectors that are replaced whole, so a reader can copy one after letting go of the
 * lock. The list of unread signals is instead dropped on a change and built when next asked for.
 * Updates first take out what an object left behind, under its temporary id too, and then file its
 * present state.
 */
#include "syncer/core/lists/local_indexes.h"

#include <algorithm>

#include "syncer.pb.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

// Files a member's record under a key, or takes it out. A person may have several records, and each
// stands for itself.
template <typename Member, typename Key>
void UpdateMembership(const Member& member, const Key& key,
                      std::map<Key, std::set<std::string>>* members) {
  // Creates an empty set for a new key. The last step removes it again if nothing was added, so a
  // key that is present has at least one live record; the look-ups rely on this.
  std::set<std::string>& ids = (*members)[key];
  // A record filed before its upload stands under its temporary id. Once S1 arrives with temp_id
  // temp:S1, only S1 may remain, or the person would seem to have two records.
  ids.erase(member.temp_id());
  // A negative level counts like a deletion.
  if (member.deleted() || member.level() < 0) {
    ids.erase(member.id());
  } else {
    ids.insert(member.id());
  }
  // This ends the life of the set that ids refers to, so it has to come last.
  if (ids.empty()) members->erase(key);
}

template <typename Map, typename Value>
bool Find(const Map& map, const std::string& key, Value* value) {
  const auto found = map.find(key);
  if (found == map.end()) return false;
  *value = found->second;
  return true;
}

}  // namespace

// The parameter has been moved from by the time autocomplete_ is built, so that takes the member.
// It works because user_id_ is declared before autocomplete_.
LocalIndexes::LocalIndexes(std::string user_id)
    : user_id_(std::move(user_id)), autocomplete_(user_id_) {}

LocalIndexes::~LocalIndexes() = default;

// Only the pointer is fetched under the lock; the strings are copied after it is released. This
// holds as long as a published vector isn't altered in place.
bool LocalIndexes::GetIndex(const std::string& list_id, std::vector<std::string>* out) const {
  Ids ids;
  {
    const Lock lock(&mutex_);
    if (list_id == lists::kUnreadSignals) {
      // Built on the first request after a change and kept for the next ones. Unlike the other
      // lists this one is always there, if only empty.
      if (unread_signal_list_ == nullptr) unread_signal_list_ = BuildUnreadSignalList();
      ids = unread_signal_list_;
    } else if (!Find(lists_, list_id, &ids)) {
      return false;
    }
  }
  *out = *ids;
  return true;
}

void LocalIndexes::SetIndex(const std::string& list_id, Changes* changes, Ids ids) {
  const Lock lock(&mutex_);
  Ids& list = lists_[list_id];
  // A new id starts with a null pointer, so even an empty first list is stored and reported. The
  // order of the ids counts as a difference. The list passed in must not be null, as it is
  // dereferenced here.
  if (list != nullptr && *list == *ids) return;
  list = std::move(ids);
  if (changes != nullptr) changes->SetIndexNotInPlace(list_id);
}

// The new seen mark is applied before the signals, so that they are judged by it and not by the
// old one.
void LocalIndexes::UpdateSignals(const Payload& payload, int64_t seen_signals_usec) {
  const Lock lock(&mutex_);
  // Clears both containers together. The badged ids must stay a subset of the unseen ones, or the
  // subtraction in SignalsNumUnseen would wrap around.
  const auto forget = [this](const std::string& id) {
    unseen_signals_.erase(id);
    badged_signal_ids_.erase(id);
  };
  if (seen_signals_usec > 0) {
    seen_signals_usec_ = seen_signals_usec;
    // The ids are collected first because forget erases from the very map that this loop walks.
    std::vector<std::string> seen;
    for (const auto& [id, unseen_usec] : unseen_signals_) {
      if (unseen_usec <= seen_signals_usec) seen.push_back(id);
    }
    std::for_each(seen.begin(), seen.end(), forget);
  }
  for (const Signal& signal : payload.signals()) {
    // Taken before the signal is judged, so deleted and already seen ones raise it too, and it
    // doesn't fall when they go.
    max_unseen_usec_ = std::max<int64_t>(max_unseen_usec_, signal.unseen_usec());
    // A signal exactly at the mark counts as seen: with the mark at 10, one at 10 is forgotten and
    // one at 11 is kept.
    if (signal.deleted() || signal.unseen_usec() <= seen_signals_usec_) {
      forget(signal.id());
      continue;
    }
    unseen_signals_[signal.id()] = signal.unseen_usec();
    // Such a signal stays among the unseen but isn't counted. Zero means no badge time: with the
    // mark at 10, a badge at 10 takes it out of the count and one at 11 doesn't.
    if (signal.badge_usec() != 0 && signal.badge_usec() <= seen_signals_usec_) {
      badged_signal_ids_.insert(signal.id());
    }
  }
}

uint32_t LocalIndexes::SignalsNumUnseen() const {
  const Lock lock(&mutex_);
  return static_cast<uint32_t>(unseen_signals_.size() - badged_signal_ids_.size());
}

int64_t LocalIndexes::seen_signals_usec() const {
  const Lock lock(&mutex_);
  return seen_signals_usec_;
}

int64_t LocalIndexes::max_unseen_usec() const {
  const Lock lock(&mutex_);
  return max_unseen_usec_;
}

int64_t LocalIndexes::read_signals_usec() const {
  const Lock lock(&mutex_);
  return read_signals_usec_;
}

// Adds to the signals already held, without reporting a change, as there is no change set to
// report to.
void LocalIndexes::InitializeUnreadSignals(const Payload& payload, int64_t read_signals_usec) {
  const Lock lock(&mutex_);
  read_signals_usec_ = read_signals_usec;
  for (const Signal& signal : payload.signals()) {
    if (signal.deleted() || signal.unread_usec() <= read_signals_usec) continue;
    unread_signals_[signal.id()] = {signal.unread_usec(), signal.display_usec()};
  }
  unread_signal_list_.reset();
}

// Judges by the read mark passed in, and leaves the held read_signals_usec_ alone; only
// InitializeUnreadSignals and ResetUnreadSignals set that.
void LocalIndexes::UpdateUnreadSignal(const std::string& signal_id, bool deleted,
                                      int64_t display_usec, int64_t unread_usec,
                                      int64_t read_signals_usec, Changes* changes) {
  const Lock lock(&mutex_);
  if (deleted || unread_usec <= read_signals_usec) {
    if (unread_signals_.erase(signal_id) > 0) UnreadSignalsChanged(changes);
    return;
  }
  const auto [signal, is_new] = unread_signals_.try_emplace(signal_id);
  // The list is ordered by display time alone. A signal that only gets another unread time is
  // stored, but the list stays valid and isn't reported.
  const bool moved = is_new || signal->second.display_usec != display_usec;
  signal->second = {unread_usec, display_usec};
  if (moved) UnreadSignalsChanged(changes);
}

// Reports a change even when no signal was dropped.
void LocalIndexes::ResetUnreadSignals(int64_t read_signals_usec, Changes* changes) {
  const Lock lock(&mutex_);
  read_signals_usec_ = read_signals_usec;
  std::erase_if(unread_signals_,
                [&](const auto& signal) { return signal.second.unread_usec <= read_signals_usec; });
  UnreadSignalsChanged(changes);
}

// Unlike in SetIndex, the change set must not be null.
void LocalIndexes::UnreadSignalsChanged(Changes* changes) {
  unread_signal_list_.reset();
  changes->SetIndexNotInPlace(lists::kUnreadSignals);
}

// Newest display time first. The map yields the signals by id and the sort is stable, so equal
// times come out in the order of their ids.
LocalIndexes::Ids LocalIndexes::BuildUnreadSignalList() const {
  std::vector<std::pair<int64_t, std::string>> signals;
  signals.reserve(unread_signals_.size());
  for (const auto& [id, signal] : unread_signals_) signals.emplace_back(signal.display_usec, id);
  std::stable_sort(signals.begin(), signals.end(),
                   [](const auto& a, const auto& b) { return a.first > b.first; });
  auto ids = std::make_shared<std::vector<std::string>>();
  ids->reserve(signals.size());
  for (auto& [display_usec, id] : signals) ids->push_back(std::move(id));
  return ids;
}

// Takes the thread out of all three sets and files it again from its present state, so a chat that
// was read, deleted or made non-personal needs no case of its own. Being personal is filed
// whatever the class of the thread.
void LocalIndexes::UpdateThread(const Thread& thread) {
  const bool two_person = thread.thread_class() == proto::threads::ThreadEnum::TWO_PERSON_CHAT;
  const bool chat = two_person || thread.thread_class() == proto::threads::ThreadEnum::GROUP_CHAT;
  const bool unread = chat && thread.unread_count() > 0 && !thread.deleted() &&
                      thread.inbox_record().sidebar_read_state() != Thread::NO_READ_STATE;
  const Lock lock(&mutex_);
  // The first upload gives a thread another id.
  for (const std::string& id : {thread.id(), thread.temp_id()}) {
    unread_chat_ids_.erase(id);
    unread_two_person_chat_ids_.erase(id);
    personal_thread_ids_.erase(id);
  }
  if (thread.personal()) personal_thread_ids_.insert(thread.id());
  if (unread) unread_chat_ids_.insert(thread.id());
  if (unread && two_person) unread_two_person_chat_ids_.insert(thread.id());
}

uint32_t LocalIndexes::NumUnreadChats() const {
  const Lock lock(&mutex_);
  return static_cast<uint32_t>(unread_chat_ids_.size());
}

bool LocalIndexes::IsPersonalThread(const std::string& thread_id) const {
  const Lock lock(&mutex_);
  return personal_thread_ids_.contains(thread_id);
}

void LocalIndexes::UpdateDocument(const std::string& document_id, const std::string& thread_id) {
  const Lock lock(&mutex_);
  document_threads_[document_id] = thread_id;
}

bool LocalIndexes::GetThreadIdForDocument(const std::string& document_id,
                                          std::string* thread_id) const {
  const Lock lock(&mutex_);
  return Find(document_threads_, document_id, thread_id);
}

void LocalIndexes::UpdateWorkgroupMember(const WorkgroupMember& member) {
  const Lock lock(&mutex_);
  UpdateMembership(member, member.user_id(), &workgroup_members_by_user_);
}

// Where a user has several records, the one with the greatest id in string order stands for them:
// S3 before S2. The set can't be empty here, since UpdateMembership drops a key along with its
// last record.
bool LocalIndexes::GetWorkgroupMemberIdForUser(const std::string& user_id,
                                               std::string* member_id) const {
  const Lock lock(&mutex_);
  const auto found = workgroup_members_by_user_.find(user_id);
  if (found == workgroup_members_by_user_.end()) return false;
  *member_id = *found->second.rbegin();
  return true;
}

void LocalIndexes::UpdateCompanyMember(const CompanyMember& member) {
  const Lock lock(&mutex_);
  UpdateMembership(member, std::make_pair(member.user_id(), member.company_id()),
                   &company_memberships_);
}

bool LocalIndexes::IsCompanyMember(const std::string& user_id,
                                   const std::string& company_id) const {
  const Lock lock(&mutex_);
  return company_memberships_.count({user_id, company_id}) > 0;
}

bool LocalIndexes::GetStringValue(const std::string& key, std::string* value) const {
  const Lock lock(&mutex_);
  return Find(string_values_, key, value);
}

// The value comes before the key, the reverse of GetStringValue. Both are strings, so a swapped
// call compiles.
void LocalIndexes::SetStringValue(const std::string& value, const std::string& key) {
  const Lock lock(&mutex_);
  string_values_[key] = value;
}

}  // namespace syncer
