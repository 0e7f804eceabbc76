#ifndef SYNCER_CORE_SEARCH_AUTOCOMPLETE_H_
#define SYNCER_CORE_SEARCH_AUTOCOMPLETE_H_

#include <cstddef>
#include <cstdint>
#include <deque>
#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "syncer/core/base/mutex.h"

namespace proto::users {
class AddressBookContact;
}

namespace syncer {

class Company;
class CompanyMember;
class Contact;
class Document;
class ElementConfig;
class Folder;
class Thread;
class User;
class Workgroup;

namespace autocomplete {
class Results;
}

// The search index: finds objects by the first letters of the words in their names. It lives in
// memory, is filled at start-up and follows every write. Every call takes the index's own lock,
// under which nothing outside the index is called.
class Autocomplete {
 public:
  explicit Autocomplete(std::string user_id);
  ~Autocomplete();

  // Appends a group of hits for each kind in the mask, the best first. An entry is found when every
  // word of the query begins one of its words; an empty query finds all. The mask is made of
  // autocomplete::Type bits.
  void Search(const std::string& query, autocomplete::Results* results, uint32_t mask) const;

  // The feeders: each takes a stored record and brings its entry up to date.
  void UpdateThread(const Thread& thread);
  void UpdateFolder(const Folder& folder);
  // Keeps the kind and the score that the user's entry has.
  void UpdateUser(const User& user);
  void UpdateUser(const User& user, double score);
  void UpdateUser(const User& user, uint32_t kind, double score);
  void UpdateUserContact(const User& user, const Contact& contact);
  // For a contact whose user isn't stored.
  void UpdateContact(const Contact& contact);
  void UpdateCompanyMember(const CompanyMember& member);
  void UpdateWorkgroup(const Workgroup& workgroup);
  void UpdateElementConfig(const ElementConfig& config);
  void UpdateDocuments(const Document& document);
  void UpdateAddressBookContact(const proto::users::AddressBookContact& contact);
  void UpdateNumberedItem(int32_t number, const std::string& text);

  // Takes objects out of every search: replaced temporary ids, contacts that are gone.
  void RemoveIds(const std::set<std::string>& ids);

  // Look-ups: false, with out untouched, where there is nothing.
  bool GetIdForSecretPath(const std::string& secret_path, std::string* id) const;
  bool GetIdForThreadUrlSlug(const std::string& slug, std::string* thread_id) const;
  bool GetIdForFolderUrlSlug(const std::string& slug, std::string* folder_id) const;
  bool GetContactIdForUserId(const std::string& user_id, std::string* contact_id) const;
  bool GetContactIdForThreadId(const std::string& thread_id, std::string* contact_id) const;
  bool GetCompanyMemberIdForUserId(const std::string& user_id, std::string* member_id) const;
  bool GetFolderIdsForPathKey(const std::string& key, std::vector<std::string>* folder_ids) const;
  bool FilterIdsWithLiveTables(const std::vector<std::string>& ids,
                               std::vector<std::string>* out) const;
  bool GetEntryDisplayText(const std::string& id, std::string* text) const;
  bool GetEntryScore(const std::string& id, double* score) const;

  // The host name of the service's site.
  void set_site_host(const std::string& host);
  std::string site_host() const;

 private:
  // Every word, with the entries that hold it, by their places in entries_.
  using Words = std::map<std::string, std::vector<uint32_t>>;

  // What is known of an object. It stays when the object goes, marked removed.
  struct Entry {
    uint32_t place = 0;
    uint32_t kind = 0;
    bool is_self = false;  // the signed-in user
    bool removed = false;
    double score = 0;
    size_t normalized_hash = 0;  // of the text
    std::string id;
    std::string text;
    std::string extra;  // shown in place of the text, never searched
    std::vector<Words::iterator> words;
  };

  // An entry that a search found. What mostly decides its rank is at hand: a search takes most of
  // its time to sort.
  struct Hit {
    uint32_t kind;
    bool is_self;
    double score;
    const Entry* entry;
  };

  struct LiveContact {
    std::string id;
    std::string thread_id;
    double affinity;
  };

  // The rest runs under the lock.

  // An entry without a text is a removed one. Its words are made again only when they can differ.
  void AddEntry(uint32_t kind, const std::string& id, const std::string& text, bool removed,
                const std::string& extra, double score);
  void AddWord(const std::string& word, Entry* entry);
  void RemoveWords(Entry* entry);
  Entry* Find(const std::string& id);
  const Entry* Find(const std::string& id) const;

  std::vector<Hit> FindAll(uint32_t mask) const;
  std::vector<Hit> FindByWords(const std::string& query, uint32_t mask) const;
  // Whether a stands before b: by kind, then the signed-in user, then by score, text and id.
  static bool CompareResults(const Hit& a, const Hit& b);

  // Files the contact, or takes a deleted one out. Returns the score that its person has then.
  double UpdateContactIds(const Contact& contact);

  const std::string user_id_;
  mutable Mutex mutex_;
  std::deque<Entry> entries_;
  std::unordered_map<std::string, uint32_t> places_;  // in entries_, by id
  Words words_;

  std::map<std::string, std::string> secret_paths_;
  std::map<std::string, std::string> thread_url_slugs_;
  std::map<std::string, std::string> folder_url_slugs_;
  std::map<std::string, std::string> contact_ids_by_thread_;
  // All live records: a person may have several, and losing one must not lose the others.
  std::map<std::string, std::vector<LiveContact>> contacts_by_user_;  // the one fed last counts
  std::map<std::string, std::set<std::string>> company_member_ids_by_user_;
  std::map<std::string, std::set<std::string>> folder_ids_by_path_key_;
  std::unordered_map<std::string, std::string> path_keys_by_folder_id_;  // the same, turned round
  std::unordered_set<std::string> thread_ids_with_live_tables_;
  std::string site_host_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_SEARCH_AUTOCOMPLETE_H_
