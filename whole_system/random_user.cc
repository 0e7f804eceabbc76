// The choice of a deed, and those that concern threads and messages.

#include "whole_system/random_user.h"

#include "testing/signed_in_account.h"

namespace syncer::testing {

// Runs one random deed for each Act, which reseeds the dice, stores the window and picture for the
// private methods and picks a method by weight. The deeds choose an object from the picture, send
// a request through Call and, where a title or a message text was edited, give Note a copy of the
// object with the new value. Call has by then passed on what the handler wrote. A deed that finds
// no object to work on ends without a call.
void RandomUser::Act(unsigned seed, TestWindow* window, Picture* picture) {
  // Each with how often it comes in a hundred.
  constexpr std::pair<void (RandomUser::*)(), int> kDeeds[] = {
      {&RandomUser::MakeDocument, 3},  {&RandomUser::RenameDocument, 2},
      {&RandomUser::StartChat, 1},     {&RandomUser::ChangeThread, 4},
      {&RandomUser::ShareThread, 4},   {&RandomUser::SendMessage, 10},
      {&RandomUser::ChangeMessage, 9}, {&RandomUser::MakeFolder, 3},
      {&RandomUser::ChangeFolder, 4},  {&RandomUser::ShareFolder, 3},
      {&RandomUser::ChangeEntry, 7},   {&RandomUser::Star, 4},
      {&RandomUser::EditDocument, 46},
  };
  // This must come before the first draw, as the whole deed rolls these dice. The counter behind
  // NewText is not reset, so texts stay distinct from one Act to the next.
  dice_ = Dice(seed);
  window_ = window;
  picture_ = picture;
  // The shares add up to 100, so that each draw finds a deed. A draw of 12 goes through 9, 7, 6
  // and 2 to -2 and lands on ShareThread. Whoever raises one share must lower another.
  int drawn = dice_.Draw(100);
  for (const auto& [deed, share] : kDeeds) {
    drawn -= share;
    if (drawn < 0) return (this->*deed)();
  }
}

void RandomUser::MakeDocument() {
  const Folder* const folder = PickFolder();
  if (folder == nullptr) return;
  Call<calls::CreateDocument>(
      calls::CREATE_DOCUMENT,
      With("title", NewText()) + With("folder_id", KnownId(*folder)) + "has_10x_format: true");
}

void RandomUser::RenameDocument() {
  const Document* const document = Pick<Document>(proto::id::DOCUMENT);
  if (document == nullptr) return;
  Document edited = *document;
  edited.set_title(NewText());
  const bool succeeded = Call<calls::UpdateDocument>(
      calls::UPDATE_DOCUMENT, With("document_id", KnownId(edited)) + With("title", edited.title()));
  // Noted after a failure too, because the new title may have been written all the same.
  promises_->Note(name_, edited, Document::kTitleFieldNumber, succeeded);
}

void RandomUser::StartChat() {
  Call<calls::StartThread>(calls::START_THREAD, With("recipient_user_ids", NamedIds()["friend"]) +
                                                    With("title", NewText()) + "message {" +
                                                    With("text", NewText()) + "}");
}

void RandomUser::ChangeThread() {
  const Thread* const thread = Pick<Thread>(proto::id::THREAD);
  if (thread == nullptr) return;
  const std::string which = With("thread_id", KnownId(*thread));
  if (dice_.OneIn(8)) {
    Call<calls::DeleteThread>(calls::DELETE_THREAD, which);
    return;
  }
  Thread edited = *thread;
  edited.set_title(NewText());
  const bool succeeded =
      Call<calls::UpdateThread>(calls::UPDATE_THREAD, which + With("title", edited.title()));
  promises_->Note(name_, edited, Thread::kTitleFieldNumber, succeeded);
}

void RandomUser::ShareThread() {
  const Thread* const thread = Pick<Thread>(proto::id::THREAD);
  const Folder* const folder = PickFolder();
  if (thread == nullptr || folder == nullptr) return;
  NamedIds ids;
  // All five are built before one is drawn. KnownId may roll for the folder twice, so adding and
  // removing can name it by different ids.
  const std::string changes[] = {
      With("add_user_ids", ids["friend"]),         With("remove_user_ids", ids["friend"]),
      With("remove_user_ids", ids["me"]),          With("add_folder_ids", KnownId(*folder)),
      With("remove_folder_ids", KnownId(*folder)),
  };
  Call<calls::UpdateThreadMembers>(
      calls::UPDATE_THREAD_MEMBERS,
      With("thread_id", KnownId(*thread)) + changes[dice_.Draw(std::size(changes))]);
}

void RandomUser::SendMessage() {
  const Thread* const thread = Pick<Thread>(proto::id::THREAD);
  if (thread == nullptr) return;
  Call<calls::SendMessage>(calls::SEND_MESSAGE, "message {" + With("thread_id", KnownId(*thread)) +
                                                    With("text", NewText()) + "}");
}

void RandomUser::ChangeMessage() {
  const Message* message = Pick<Message>(proto::id::MESSAGE);
  if (message == nullptr) return;
  // A slip is mostly seen at once, while the message is on its way.
  for (const Message* other : picture_->All<Message>(proto::id::MESSAGE)) {
    // A later hit displaces an earlier one: with two such messages the second is taken in 3 of 9
    // cases, the first in 2, and the earlier pick stands in 4.
    if (other->sequence() == 0 && dice_.OneIn(3)) message = other;
  }
  const std::string which = With("message_id", KnownId(*message));
  if (dice_.OneIn(3)) {
    Call<calls::DeleteMessage>(calls::DELETE_MESSAGE, which);
    return;
  }
  Message edited = *message;
  edited.set_text(NewText());
  const bool succeeded = Call<calls::UpdateMessage>(
      calls::UPDATE_MESSAGE, which + "message {" + With("text", edited.text()) + "}");
  promises_->Note(name_, edited, Message::kTextFieldNumber, succeeded);
}

}  // namespace syncer::testing
