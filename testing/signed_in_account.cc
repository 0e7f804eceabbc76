/*
 * Builds the Payload of a signed-in account from protobuf text in which ids stand as $name.
 * NamedIds maps the names to ids, and Expand puts them in before FromText parses the result, so
 * records refer to each other by writing the same name. Tests that expand their own texts with a
 * NamedIds point at the same records.
 */
#include "testing/signed_in_account.h"

#include "testing/from_text.h"
#include "testing/test_store.h"

namespace syncer::testing {

// $me takes the same arguments as TestDatabase::user_id, and the two must change together.
// $friend_member has 901 because THREAD_MEMBER, 900 and "Cha" are already those of $my_member.
NamedIds::NamedIds()
    : ids_{
          {"me", TestId(proto::id::USER, 0)},
          {"desktop", TestId(proto::id::FOLDER, 900, "FoA")},
          {"archive", TestId(proto::id::FOLDER, 900, "FoB")},
          {"sidebar", TestId(proto::id::FOLDER, 900, "FoC")},
          {"starred", TestId(proto::id::FOLDER, 900, "FoD")},
          {"shortcuts", TestId(proto::id::FOLDER, 900, "FoE")},
          {"personal", TestId(proto::id::FOLDER, 900, "FoF")},
          {"trash", TestId(proto::id::FOLDER, 900, "FoG")},
          {"entry", TestId(proto::id::FOLDER_OBJECT, 900, "FoF")},
          {"friend", TestId(proto::id::USER, 900, "Fri")},
          {"contact", TestId(proto::id::CONTACT, 900, "Con")},
          {"chat", TestId(proto::id::THREAD, 900, "Cha")},
          {"my_member", TestId(proto::id::THREAD_MEMBER, 900, "Cha")},
          {"friend_member", TestId(proto::id::THREAD_MEMBER, 901, "Cha")},
          {"message", TestId(proto::id::MESSAGE, 900, "Cha")},
          {"thread", TestId(proto::id::THREAD, 900, "Doc")},
          {"document", TestId(proto::id::DOCUMENT, 900, "Doc")},
          {"section", TestId(proto::id::SECTION, 900, "Doc")},
      } {}

// Copies what lies between the names as it stands, so a text without $ comes back unchanged. A $
// inside a quoted string starts a name too.
std::string NamedIds::Expand(const std::string& text) const {
  std::string expanded;
  size_t done = 0;
  for (size_t at = text.find('$'); at != std::string::npos; at = text.find('$', done)) {
    expanded += text.substr(done, at - done);
    // A name runs to the first character that isn't a lower-case letter, digit or underscore. In
    // "id: $chat" at is 4 and nothing ends the name, so npos is cut to the size, 9, and the name
    // is the 4 characters from 5.
    done = std::min(text.size(),
                    text.find_first_not_of("abcdefghijklmnopqrstuvwxyz_0123456789", at + 1));
    const std::string name = text.substr(at + 1, done - at - 1);
    // at() throws on an unknown name, so the log tells first which one it was.
    if (!ids_.contains(name)) LOG(ERROR) << "No id is named $" << name;
    expanded += "'" + ids_.at(name) + "'";
  }
  return expanded + text.substr(done);
}

// The NamedIds is a new one, so ids that a test has set in its own don't reach this payload. The
// chat's unread_count of 1 matches its one $message, and its inbox_position of 2000 equals that
// message's created_usec.
Payload SignedInAccount() {
  return FromText<Payload>(NamedIds().Expand(R"(
      users { id: $me name: "Ada Lind" first_name: "Ada"
              desktop_folder_id: $desktop archive_folder_id: $archive sidebar_folder_id: $sidebar
              starred_folder_id: $starred shortcuts_folder_id: $shortcuts
              personal_folder_id: $personal trash_folder_id: $trash }
      folders { id: $desktop full_path: $desktop folder_class: DESKTOP creator_id: $me }
      folders { id: $archive full_path: $archive folder_class: ARCHIVE creator_id: $me }
      folders { id: $sidebar full_path: $sidebar folder_class: SIDEBAR creator_id: $me }
      folders { id: $starred full_path: $starred folder_class: STARRED creator_id: $me }
      folders { id: $shortcuts full_path: $shortcuts folder_class: SHORTCUTS creator_id: $me }
      folders { id: $personal full_path: $personal folder_class: PERSONAL creator_id: $me }
      folders { id: $trash full_path: $trash folder_class: TRASH creator_id: $me }

      users { id: $friend name: "Ben Okafor" first_name: "Ben" }
      contacts { id: $contact user_id: $friend thread_id: $chat affinity: 1 }

      threads { id: $chat thread_class: TWO_PERSON_CHAT author_id: $friend inbox_position: 2000
                unread_count: 1 inbox_record { effective_title: "Ben Okafor" } }
      thread_members { id: $my_member root_id: $chat thread_id: $chat user_id: $me }
      thread_members { id: $friend_member root_id: $chat thread_id: $chat user_id: $friend }
      messages { id: $message root_id: $chat thread_id: $chat author_id: $friend type: MESSAGE
                 text: "Lunch?" created_usec: 2000 sent_sequence: 1 }

      threads { id: $thread thread_class: DOCUMENT document_id: $document title: "Travel plans"
                author_id: $me personal: true inbox_position: 1000
                inbox_record { effective_title: "Travel plans" } }
      documents { id: $document root_id: $thread thread_id: $thread title: "Travel plans" }
      sections { id: $section root_id: $thread thread_id: $thread document_id: $document
                 position: "aaa" position_path: "aaa" content { text { text: "By train" } } }
      folder_objects { id: $entry root_id: $personal folder_id: $personal object_id: $thread
                       object_type: THREAD position: "aaa" })"));
}

}  // namespace syncer::testing
