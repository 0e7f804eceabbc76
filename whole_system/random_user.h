#ifndef WHOLE_SYSTEM_RANDOM_USER_H_
#define WHOLE_SYSTEM_RANDOM_USER_H_

#include <string>
#include <utility>
#include <vector>

#include "handlers.pb.h"
#include "testing/from_text.h"
#include "testing/test_host.h"
#include "whole_system/dice.h"
#include "whole_system/picture.h"
#include "whole_system/promises.h"

namespace syncer::testing {

namespace calls = proto::handlers;

// Someone who works at a window at random: chooses among what its picture shows, calls a handler,
// and notes what the answer promises. Each text that they write is new.
class RandomUser {
 public:
  // What they write begins with their name.
  RandomUser(std::string name, Promises* promises) : name_(std::move(name)), promises_(promises) {}

  // The seed decides; the choice among objects also depends on what is there.
  void Act(unsigned seed, TestWindow* window, Picture* picture);

  // The update that a handler call sends to all windows before its answer, whether it succeeded or
  // not. On the call's thread, while Act waits.
  void HearWritten(const Payload& written) { written_.MergeFrom(written); }

 private:
  // random_user.cc
  void MakeDocument();
  void RenameDocument();
  void StartChat();
  void ChangeThread();
  void ShareThread();
  void SendMessage();
  void ChangeMessage();

  // random_user_folders.cc
  void MakeFolder();
  void ChangeFolder();
  void ShareFolder();
  void ChangeEntry();
  void Star();

  // random_user_editor.cc
  using Sections = std::vector<const Section*>;
  void EditDocument();
  void AddParagraph(const Document& document, const Sections& sections, DocumentData* edit);
  void AddTable(const Document& document, DocumentData* edit);
  void AddRowOrColumn(const Document& document, const std::string& table_id, bool row,
                      DocumentData* edit);
  void ChangeSection(const Sections& sections, DocumentData* edit);
  void FillCell(const Sections& sections, DocumentData* edit);
  Section* AddSection(const Document& document, DocumentData* edit);
  void SendEdits(const Document& document, const std::vector<DocumentData>& edits);

  // Sends a request in text form and waits for the answer; false where it failed.
  template <typename Messages>
  bool Call(calls::Handler handler, const std::string& request) {
    const bool succeeded =
        window_->Call<Messages>(handler, FromText<typename Messages::Request>(request)).has_value();
    promises_->NoteWritten(name_, std::exchange(written_, {}), succeeded);
    return succeeded;
  }

  // One of the picture's objects, seldom a deleted one. Null where there is none.
  template <typename Kind>
  const Kind* Pick(proto::id::Type type) {
    std::vector<const Kind*> all = picture_->All<Kind>(type);
    if (!dice_.OneIn(8)) std::erase_if(all, [](const Kind* one) { return one->deleted(); });
    return all.empty() ? nullptr : all[dice_.DrawFavourite(all.size())];
  }
  // Any but the account's special ones; null where there is none.
  const Folder* PickOwnFolder();
  // Any; null before the first sync.
  const Folder* PickFolder() { return Pick<Folder>(proto::id::FOLDER); }

  // Parts of the user interface go on with a temporary id after it was replaced.
  template <typename Kind>
  std::string KnownId(const Kind& object) {
    return picture_->SawReplaced(object.temp_id()) && dice_.OneIn(2) ? object.temp_id()
                                                                     : object.id();
  }
  // A field of a request in text form.
  static std::string With(const std::string& field, const std::string& text) {
    return field + ": '" + text + "' ";
  }
  std::string NewText() { return name_ + std::to_string(++texts_); }

  const std::string name_;
  Promises* const promises_;
  int texts_ = 0;
  Payload written_;

  // Of the current Act.
  Dice dice_{0};
  TestWindow* window_ = nullptr;
  Picture* picture_ = nullptr;
};

}  // namespace syncer::testing

#endif  // WHOLE_SYSTEM_RANDOM_USER_H_
