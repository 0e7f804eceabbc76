// The lists of people: stored contacts, and the address book merged from the device's contacts and
// from imports.

#include <algorithm>

#include "syncer.pb.h"
#include "syncer/core/base/higher_first.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/list_names.h"
#include "syncer/core/store/storage.h"

namespace syncer {

using proto::users::AddressBookContact;

// Builds both lists in one pass over the stored contacts. mutex_ isn't held here: IsCompanyMember
// and SetIndex each take it for themselves. Without a stored user or a company id it returns early
// and leaves the earlier lists as they are.
void LocalIndexes::RebuildContacts(Storage* storage, Changes* changes) {
  User user;
  if (!storage->Read(user_id_, &user, false) || user.company_data().id().empty()) return;
  const std::string& company_id = user.company_data().id();

  struct Ranked {
    double affinity;
    std::string id;
  };
  std::vector<Ranked> site;
  std::vector<Ranked> sharing;
  // The cast below relies on the type asked for here: the callback gets a plain Object and treats
  // it as a Contact.
  storage->ReadType(proto::id::CONTACT, [&](const leveldb::Slice&, const Object& object) {
    const auto& contact = static_cast<const Contact&>(object);
    if (contact.deleted() || contact.disabled() || contact.robot()) return;
    const bool is_member = IsCompanyMember(contact.user_id(), company_id);
    if (is_member) site.push_back({contact.affinity(), contact.id()});
    // Members are listed whatever their affinity, others only above zero. A NaN fails this
    // comparison, so a contact with NaN gets in by membership alone.
    if (is_member || contact.affinity() > 0.0) {
      sharing.push_back({contact.affinity(), contact.id()});
    }
  });

  // Equal affinities keep the order in which the store gave them. The comparison has to place NaN
  // as well: a plain a > b would make NaN equal to every number, which breaks the ordering that
  // std::stable_sort requires.
  const auto ids = [](std::vector<Ranked> contacts) {
    std::stable_sort(contacts.begin(), contacts.end(), [](const Ranked& a, const Ranked& b) {
      return CompareHigherFirst(a.affinity, b.affinity) < 0;
    });
    auto list = std::make_shared<std::vector<std::string>>();
    for (Ranked& contact : contacts) list->push_back(std::move(contact.id));
    return list;
  };
  SetIndex(lists::kSiteContacts, changes, ids(std::move(site)));
  SetIndex(lists::kSharingContacts, changes, ids(std::move(sharing)));
}

// Replaces the whole set of device contacts and merges again from both sources, since a merged
// contact doesn't record which source gave it what. The lock is held throughout, so readers see
// either the old address book or the new one.
void LocalIndexes::SetDeviceContacts(
    std::vector<std::shared_ptr<const AddressBookContact>> contacts, Storage* storage,
    Changes* changes) {
  const Lock lock(&mutex_);
  device_contacts_ = std::move(contacts);
  UpdateAddressBookContacts(storage, changes);
}

void LocalIndexes::SetServiceImports(std::vector<std::shared_ptr<const ServiceImport>> imports,
                                     Storage* storage, Changes* changes) {
  const Lock lock(&mutex_);
  service_imports_ = std::move(imports);
  UpdateAddressBookContacts(storage, changes);
}

// Keys match as exact strings, with no change of case or number format. The result is a copy made
// under the lock, and its id may differ from the key: it is the contact's first address, or its
// first number where it has no address.
bool LocalIndexes::GetAddressBookContact(const std::string& key,
                                         AddressBookContact* contact) const {
  const Lock lock(&mutex_);
  const auto found = address_book_by_key_.find(key);
  if (found == address_book_by_key_.end()) return false;
  *contact = *found->second;
  return true;
}

namespace {

// "@" and each domain of the user's company; nothing where the company isn't known.
std::vector<std::string> CompanySuffixes(const std::string& user_id, const Storage& storage) {
  std::vector<std::string> suffixes;
  User user;
  Company company;
  if (!storage.Read(user_id, &user, false) || !user.has_company_id() ||
      !storage.Read(user.company_id(), &company, false)) {
    return suffixes;
  }
  if (company.has_domain()) suffixes.push_back("@" + company.domain());
  for (const std::string& domain : company.additional_domains()) suffixes.push_back("@" + domain);
  return suffixes;
}

bool IsAtAny(const AddressBookContact& contact, const std::vector<std::string>& suffixes) {
  return std::any_of(contact.emails().begin(), contact.emails().end(), [&](const auto& email) {
    return std::any_of(suffixes.begin(), suffixes.end(), [&](const std::string& suffix) {
      return email.find(suffix) != std::string::npos;
    });
  });
}

// Appends at the end and skips what is there already, so the first value stays first. The
// contact's id is taken from that first value.
void AppendNew(const google::protobuf::RepeatedPtrField<std::string>& values,
               google::protobuf::RepeatedPtrField<std::string>* target) {
  for (const std::string& value : values) {
    if (std::find(target->begin(), target->end(), value) == target->end()) *target->Add() = value;
  }
}

}  // namespace

// The caller holds mutex_. Everything is built anew from the two kept sources. The ids of the
// previous round are noted first, and those that don't turn up again are taken out of the search
// index at the end.
void LocalIndexes::UpdateAddressBookContacts(Storage* storage, Changes* changes) {
  std::set<std::string> gone;
  // A contact stands under each of its addresses and numbers, so its id comes by several times;
  // the set keeps it once. This must run before the maps are cleared.
  for (const auto& [key, contact] : address_book_by_key_) gone.insert(contact->id());
  address_book_by_key_.clear();
  address_book_contacts_.clear();

  // Collected from all imports before anything is merged, because an address named by one import
  // also keeps out contacts of another import and of the device.
  std::set<std::string> existing_emails;
  for (const auto& import : service_imports_) {
    existing_emails.insert(import->existing_contact_emails().begin(),
                           import->existing_contact_emails().end());
  }
  // Imports go before the device's contacts, and whoever comes first sets the affinity and the
  // first address. Ann with affinity 2 in an import stays at 2 even if the device says 9.
  for (const auto& import : service_imports_) {
    for (const AddressBookContact& contact : import->contacts()) {
      MergeAddressBookContact(contact, existing_emails);
    }
  }
  for (const auto& contact : device_contacts_) MergeAddressBookContact(*contact, existing_emails);
  // Equal ones keep the order in which they were merged.
  std::stable_sort(address_book_contacts_.begin(), address_book_contacts_.end(),
                   [](const auto& a, const auto& b) {
                     const int order = CompareHigherFirst(a->affinity(), b->affinity());
                     return order != 0 ? order < 0 : a->name() < b->name();
                   });

  const std::vector<std::string> suffixes = CompanySuffixes(user_id_, *storage);
  auto affinity = std::make_shared<std::vector<std::string>>();
  auto site = std::make_shared<std::vector<std::string>>();
  for (const auto& contact : address_book_contacts_) {
    // Ids are given only now, when the merge has settled which address is first. The search index
    // and the removal below read them.
    if (!contact->emails().empty()) {
      contact->set_id(contact->emails(0));
    } else if (!contact->phone_numbers().empty()) {
      contact->set_id(contact->phone_numbers(0));
    } else {
      continue;
    }
    affinity->push_back(contact->id());
    // With no domain known, the site list can't be narrowed and holds the same contacts as the one
    // by affinity.
    if (suffixes.empty() || IsAtAny(*contact, suffixes)) site->push_back(contact->id());
  }
  // Stored directly, as SetIndex would take mutex_ a second time. Its comparison is skipped too,
  // so both lists are reported below even if they came out the same.
  lists_[lists::kAddressBookByAffinity] = affinity;
  lists_[lists::kSiteAddressBook] = site;

  for (const auto& [key, contact] : address_book_by_key_) {
    autocomplete_.UpdateAddressBookContact(*contact);
    gone.erase(contact->id());
  }
  autocomplete_.RemoveIds(gone);
  if (changes != nullptr) {
    changes->SetIndexNotInPlace(lists::kAddressBookByAffinity);
    changes->SetIndexNotInPlace(lists::kSiteAddressBook);
  }
}

// The caller holds mutex_. Looks for an entry that shares an address, then for one that shares a
// number, and either extends it or starts a new one.
void LocalIndexes::MergeAddressBookContact(const AddressBookContact& contact,
                                           const std::set<std::string>& existing_emails) {
  std::shared_ptr<AddressBookContact> target;
  for (const std::string& email : contact.emails()) {
    // One known address drops the whole contact, its other addresses included. The loop goes
    // through all addresses even after a match, so that this is decided before any entry is
    // touched.
    if (existing_emails.count(email) > 0) return;
    const auto found = address_book_by_key_.find(email);
    if (found != address_book_by_key_.end()) target = found->second;
  }
  for (const std::string& phone_number : contact.phone_numbers()) {
    if (target != nullptr) break;
    const auto found = address_book_by_key_.find(phone_number);
    if (found != address_book_by_key_.end()) target = found->second;
  }

  if (target == nullptr) {
    const bool has_key = !contact.emails().empty() || !contact.phone_numbers().empty();
    // A contact without a name can't start an entry, but above it can still add its addresses and
    // numbers to one that exists.
    if (!has_key || contact.name().empty()) return;
    // A copy, because later merges change it while the source lists hold theirs as const.
    target = std::make_shared<AddressBookContact>(contact);
    address_book_contacts_.push_back(target);
  } else {
    AppendNew(contact.emails(), target->mutable_emails());
    AppendNew(contact.phone_numbers(), target->mutable_phone_numbers());
    // The longer name wins, counted in bytes: "Ann Lee" replaces "Ann", while "Z" doesn't replace
    // "Zoe". At equal length the earlier one stays.
    if (target->name().size() < contact.name().size()) target->set_name(contact.name());
  }
  // Files the entry under the newly added keys too, so a later contact that shares just one of
  // them joins it.
  for (const std::string& email : target->emails()) address_book_by_key_[email] = target;
  for (const std::string& number : target->phone_numbers()) address_book_by_key_[number] = target;
}

}  // namespace syncer
