#ifndef TESTING_SIGNED_IN_ACCOUNT_H_
#define TESTING_SIGNED_IN_ACCOUNT_H_

#include <map>
#include <string>

#include "syncer.pb.h"

namespace syncer::testing {

// Ids by the names that a test's texts use for them.
class NamedIds {
 public:
  // At first it has those of SignedInAccount.
  NamedIds();

  std::string& operator[](const std::string& name) { return ids_[name]; }
  // Replaces each $name by its id, in quotes. Every name must be known.
  std::string Expand(const std::string& text) const;

 private:
  std::map<std::string, std::string> ids_;
};

// What a new user finds after signing in:
//
//   $me                 the user, with the id of TestDatabase's
//   $desktop, $archive, $sidebar, $starred, $shortcuts, $personal, $trash
//                       their special folders
//   $friend, $contact   another user, and the contact for them
//   $chat               with $my_member and $friend_member, and the friend's unread $message
//   $thread, $document  "Travel plans", with one $section; $entry files it in $personal
Payload SignedInAccount();

}  // namespace syncer::testing

#endif  // TESTING_SIGNED_IN_ACCOUNT_H_
