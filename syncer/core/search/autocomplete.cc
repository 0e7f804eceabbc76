/*
 * Finds objects by the beginnings of their words. An id leads through places_ to an entry in
 * entries_, and a word leads through words_ to the places of its holders. Search collects hits,
 * sorts them and writes them out grouped by kind, while AddEntry and RemoveIds keep entries and
 * words in step. Entries are marked but never erased, so places stay valid. Calls from outside
 * take mutex_, and the private helpers count on it being held.
 */
#include "syncer/core/search/autocomplete.h"

#include <algorithm>
#include <utility>

#include "autocomplete.pb.h"
#include "syncer/core/base/higher_first.h"
#include "syncer/core/search/search_text.h"

namespace syncer {
namespace {

template <typename Map>
bool Get(const Map& map, const std::string& key, std::string* value) {
  const auto found = map.find(key);
  if (found == map.end()) return false;
  *value = found->second;
  return true;
}

}  // namespace

Autocomplete::Autocomplete(std::string user_id) : user_id_(std::move(user_id)) {}

Autocomplete::~Autocomplete() = default;

void Autocomplete::Search(const std::string& query, autocomplete::Results* results,
                          uint32_t mask) const {
  Lock lock(&mutex_);
  std::vector<Hit> hits = query.empty() ? FindAll(mask) : FindByWords(query, mask);
  std::sort(hits.begin(), hits.end(),
            [](const Hit& a, const Hit& b) { return CompareResults(a, b); });

  const std::string normalized = Normalize(query);
  const size_t hash = std::hash<std::string>()(normalized);
  // No hit has kind 0, since both finders want a bit in common with the mask, so the first hit
  // opens a group.
  uint32_t kind = 0;
  autocomplete::Results_Result* group = nullptr;
  for (const Hit& hit : hits) {
    if (hit.kind != kind) {
      kind = hit.kind;
      group = results->add_results();
      group->set_type(static_cast<autocomplete::Type>(kind));
    }
    autocomplete::Results_Result_Entry* result = group->add_entries();
    result->set_id(hit.entry->id);
    result->set_score(hit.score);
    // Comparing hashes first spares normalizing every hit; two texts can share a hash, so the
    // texts decide.
    if (hit.entry->normalized_hash == hash && Normalize(hit.entry->text) == normalized)
      result->set_exact(true);
  }
}

// The signed-in user is among the hits even without INCLUDE_SELF, unlike in FindByWords.
std::vector<Autocomplete::Hit> Autocomplete::FindAll(uint32_t mask) const {
  std::vector<Hit> hits;
  for (const Entry& entry : entries_) {
    if (!entry.removed && (entry.kind & mask))
      hits.push_back({entry.kind, entry.is_self, entry.score, &entry});
  }
  return hits;
}

std::vector<Autocomplete::Hit> Autocomplete::FindByWords(const std::string& query,
                                                         uint32_t mask) const {
  std::vector<std::string> words;
  ForEachToken(query, [&words](const std::string& word) { words.push_back(word); });
  // After each word, the places of the entries that have it and all words before it.
  std::vector<uint32_t> places;
  // Leading query words matched so far. An entry counts for word i only at exactly i: less means
  // it missed an earlier word, i + 1 that another of its words matched already. For "an sm", Anna
  // Smith goes 0, 1, 2, while Dan Anders stops at 1.
  std::vector<uint32_t> words_found(entries_.size());  // of each entry
  for (uint32_t i = 0; i < words.size(); ++i) {
    places.clear();
    // In a sorted map the words with one beginning lie side by side, so the walk ends at the first
    // that begins otherwise.
    for (auto word = words_.lower_bound(words[i]);
         word != words_.end() && word->first.starts_with(words[i]); ++word) {
      for (const uint32_t place : word->second) {
        if (words_found[place] != i) continue;
        words_found[place] = i + 1;
        places.push_back(place);
      }
    }
  }

  std::vector<Hit> hits;
  // A query without words leaves places empty and finds nothing. The removed flag isn't checked:
  // removal drops an entry's words, while a member without a name counts as removed and is still
  // to be found by its address.
  for (const uint32_t place : places) {
    const Entry& entry = entries_[place];
    if ((entry.kind & mask) && ((mask & autocomplete::INCLUDE_SELF) || !entry.is_self) &&
        (!(mask & autocomplete::WITH_TABLE) || thread_ids_with_live_tables_.contains(entry.id))) {
      hits.push_back({entry.kind, entry.is_self, entry.score, &entry});
    }
  }
  return hits;
}

inline bool Autocomplete::CompareResults(const Hit& a, const Hit& b) {
  if (a.kind != b.kind) return a.kind < b.kind;
  if (a.is_self != b.is_self) return a.is_self;
  // std::sort needs a strict order, which a plain comparison of NaN scores would break.
  const int by_score = CompareHigherFirst(a.score, b.score);
  if (by_score != 0) return by_score < 0;
  const int by_text = a.entry->text.compare(b.entry->text);
  // Ids differ between entries, so no two hits tie.
  return by_text != 0 ? by_text < 0 : a.entry->id < b.entry->id;
}

void Autocomplete::AddEntry(uint32_t kind, const std::string& id, const std::string& text,
                            bool removed, const std::string& extra, double score) {
  removed = removed || text.empty();
  const auto [place, added] = places_.try_emplace(id, entries_.size());
  if (added) entries_.emplace_back().place = place->second;
  Entry* entry = &entries_[place->second];
  // Has to be worked out before the fields are overwritten. An entry that RemoveIds emptied
  // differs by its removed flag, so its words come back even with the same text.
  const bool changed =
      added || entry->kind != kind || entry->removed != removed || entry->text != text;
  entry->kind = kind;
  entry->id = id;
  entry->is_self = id == user_id_;
  entry->text = text;
  entry->extra = extra;
  entry->removed = removed;
  entry->score = score;
  // A new score or extra alone needs no more: neither is kept in words_.
  if (!changed) return;
  entry->normalized_hash = std::hash<std::string>()(Normalize(text));
  RemoveWords(entry);
  if (!removed)
    ForEachToken(text, [this, entry](const std::string& word) { AddWord(word, entry); });
}

void Autocomplete::AddWord(const std::string& word, Entry* entry) {
  const auto position = words_.try_emplace(word).first;
  // A text may repeat a word. The entry must stand only once among the holders, because
  // RemoveWords takes out one place for each word.
  if (std::find(entry->words.begin(), entry->words.end(), position) != entry->words.end()) return;
  entry->words.push_back(position);
  position->second.push_back(entry->place);
}

// The last holder fills the gap, since Search sorts anyway. AddWord records the link on both
// sides, so the place is there to find. A word without holders is erased; no other entry has an
// iterator to it.
void Autocomplete::RemoveWords(Entry* entry) {
  for (const Words::iterator& word : entry->words) {
    std::vector<uint32_t>& holders = word->second;
    std::iter_swap(std::find(holders.begin(), holders.end(), entry->place), holders.end() - 1);
    holders.pop_back();
    if (holders.empty()) words_.erase(word);
  }
  entry->words.clear();
}

// Unknown ids are passed over. The entry keeps its place, and the paths, slugs and contacts filed
// for the id stay.
void Autocomplete::RemoveIds(const std::set<std::string>& ids) {
  Lock lock(&mutex_);
  for (const std::string& id : ids) {
    if (Entry* entry = Find(id)) {
      RemoveWords(entry);
      entry->removed = true;
    }
  }
}

// The entry may be a removed one. The pointer outlives later additions, as a deque doesn't move
// its elements when it grows at the end.
const Autocomplete::Entry* Autocomplete::Find(const std::string& id) const {
  const auto found = places_.find(id);
  return found == places_.end() ? nullptr : &entries_[found->second];
}

Autocomplete::Entry* Autocomplete::Find(const std::string& id) {
  return const_cast<Entry*>(std::as_const(*this).Find(id));
}

bool Autocomplete::GetIdForSecretPath(const std::string& secret_path, std::string* id) const {
  Lock lock(&mutex_);
  return Get(secret_paths_, secret_path, id);
}

bool Autocomplete::GetIdForThreadUrlSlug(const std::string& slug, std::string* thread_id) const {
  Lock lock(&mutex_);
  return Get(thread_url_slugs_, slug, thread_id);
}

bool Autocomplete::GetIdForFolderUrlSlug(const std::string& slug, std::string* folder_id) const {
  Lock lock(&mutex_);
  return Get(folder_url_slugs_, slug, folder_id);
}

bool Autocomplete::GetContactIdForUserId(const std::string& user_id,
                                         std::string* contact_id) const {
  Lock lock(&mutex_);
  // UpdateContactIds erases the key with the last contact, so the list has a back().
  const auto found = contacts_by_user_.find(user_id);
  if (found == contacts_by_user_.end()) return false;
  *contact_id = found->second.back().id;
  return true;
}

bool Autocomplete::GetContactIdForThreadId(const std::string& thread_id,
                                           std::string* contact_id) const {
  Lock lock(&mutex_);
  return Get(contact_ids_by_thread_, thread_id, contact_id);
}

bool Autocomplete::GetCompanyMemberIdForUserId(const std::string& user_id,
                                               std::string* member_id) const {
  Lock lock(&mutex_);
  const auto found = company_member_ids_by_user_.find(user_id);
  if (found == company_member_ids_by_user_.end()) return false;
  // The same one as after a restart, which feeds the records in the order of their ids.
  *member_id = *found->second.rbegin();
  return true;
}

bool Autocomplete::GetFolderIdsForPathKey(const std::string& key,
                                          std::vector<std::string>* folder_ids) const {
  Lock lock(&mutex_);
  const auto found = folder_ids_by_path_key_.find(key);
  if (found == folder_ids_by_path_key_.end()) return false;
  // Appends. UpdateFolder leaves the key when its last folder goes, so the answer can be true with
  // no ids added.
  folder_ids->insert(folder_ids->end(), found->second.begin(), found->second.end());
  return true;
}

bool Autocomplete::FilterIdsWithLiveTables(const std::vector<std::string>& ids,
                                           std::vector<std::string>* out) const {
  Lock lock(&mutex_);
  std::copy_if(ids.begin(), ids.end(), std::back_inserter(*out),
               [this](const std::string& id) { return thread_ids_with_live_tables_.contains(id); });
  return true;
}

bool Autocomplete::GetEntryDisplayText(const std::string& id, std::string* text) const {
  Lock lock(&mutex_);
  const Entry* entry = Find(id);
  if (!entry) return false;
  *text = entry->extra.empty() ? entry->text : entry->extra;
  return true;
}

bool Autocomplete::GetEntryScore(const std::string& id, double* score) const {
  Lock lock(&mutex_);
  const Entry* entry = Find(id);
  if (!entry) return false;
  *score = entry->score;
  return true;
}

void Autocomplete::set_site_host(const std::string& host) {
  Lock lock(&mutex_);
  site_host_ = host;
}

std::string Autocomplete::site_host() const {
  Lock lock(&mutex_);
  return site_host_;
}

}  // namespace syncer
