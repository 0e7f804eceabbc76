// What ./run shows: two machines of one account, against a small service in the same process.
//
//   story_main.cc   what happens, and what must come of it
//   page.h          the user interface: data loads and handler calls
//   web_view.h      how they travel, as text and scripts
//   machine.h       the host, around the engine's two bridges
//   service.h       the service and the network

#include <cstdlib>
#include <iostream>
#include <stdexcept>
#include <string>

#include "desktop/win/application/application_bridge.h"
#include "desktop/win/application/device_version.h"
#include "examples/two_machines/machine.h"
#include "examples/two_machines/page.h"
#include "examples/two_machines/service.h"

namespace {

// The flush of endl brings the line out before a step that may wait for a long time.
void Say(const std::string& text) { std::cout << text << std::endl; }

// Throws the type that main catches, so the text becomes the reason that it prints.
void Expect(bool happened, const std::string& what) {
  if (!happened) throw std::runtime_error(what);
}

// Prints what a screen has, which must be what the story expects.
void Show(const std::string& screen, const Lines& lines, const Lines& expected) {
  Say("   " + screen);
  for (const std::string& line : lines) Say("     | " + line);
  // Compared only after printing, so that a mismatch leaves on the screen what was really there.
  Expect(lines == expected, "it should show something else");
}

Lines Titles(const std::vector<Page::InboxRow>& inbox) {
  Lines titles;
  for (const Page::InboxRow& row : inbox) titles.push_back(row.title);
  return titles;
}

// The steps must run in the order that main gives them, as later ones use what earlier ones leave:
// chat_ comes from FirstSync, and editor_, text_ and arrived_ from Write. A wait that runs out or
// an expectation that fails throws, and ends the story there.
class Story {
 public:
  void FirstSync() {
    Say("1. Ada signs in on her laptop and on her desktop. Each fetches a replica of her account.");
    laptop_.Open();
    desktop_.Open();
    // Open returns before the network has answered, so without these waits the inboxes could be
    // read too early.
    laptop_.WaitForInbox();
    desktop_.WaitForInbox();
    const Lines inbox = {"Ben Okafor", "Travel plans"};
    Show("The laptop's inbox:", Titles(on_laptop_.Inbox()), inbox);
    Show("The desktop's inbox:", Titles(on_desktop_.Inbox()), inbox);
    // The check above has shown that the chat with Ben is the first row.
    chat_ = on_laptop_.Inbox().front().thread_id;
  }

  void Write() {
    Say("\n2. She makes a document on the laptop, and types. Each edit is stored at once and goes\n"
        "   up in the background; the service tells the desktop.");
    editor_ = on_laptop_.CreateDocument("Packing list");
    text_ = {"Packing list"};
    TypeOnLaptop("Passport");
    TypeOnLaptop("Walking boots");
    // The account began with two threads, so a third is the new document, and as the newest it
    // comes first. Its id is taken from the desktop because the laptop's editor holds a temporary
    // one; later steps use it on both machines.
    desktop_.web_view()->WaitUntil([&] { return on_desktop_.Inbox().size() == 3; });
    arrived_ = on_desktop_.Inbox().front().thread_id;
    ShowDocumentOnDesktop();
  }

  void Chat() {
    Say("\n3. Ben writes to her. She answers on the desktop.");
    service_.BenWrites("Our train leaves at nine.");
    // Nothing waits here: BenWrites calls the websockets before it returns, and the notification
    // must be there by then.
    Show("The desktop's notification:", desktop_.notifications(),
         {"Ben Okafor: Our train leaves at nine."});
    on_desktop_.SendMessage(chat_, "I'll be there.");
    const Lines chat = {"Ben: Lunch?", "Ben: Our train leaves at nine.", "Ada: I'll be there."};
    // Waits for the number of messages alone and leaves their text to Show. Wrong text is then
    // printed, rather than ending in a wait that runs out.
    laptop_.web_view()->WaitUntil([&] { return on_laptop_.Chat(chat_).size() == chat.size(); });
    Show("The chat on the laptop:", on_laptop_.Chat(chat_), chat);
  }

  void Search() {
    Say("\n4. She searches for \"trav\". The answer comes from the replica, not from the service.");
    Show("The laptop finds:", on_laptop_.Search("trav"), {"Travel plans"});
  }

  void GoOffline() {
    Say("\n5. The laptop loses its network. She types on, closes the program and opens it again.");
    laptop_.LoseNetwork();
    // A copy from before the offline edits, which is what the desktop should still show at the end
    // of this step.
    const Lines before = text_;
    TypeOnLaptop("Rain jacket");
    TypeOnLaptop("Tickets");
    laptop_.Close();
    // The laptop is closed and out of reach, so no frame can bring it this message. ComeBack
    // checks that it gets there all the same.
    service_.BenWrites("Platform four!");
    laptop_.Open();
    Show("The laptop, from its disk:", on_laptop_.Document(arrived_), text_);
    // Asked after the program was opened again, so it shows that the edits are still known as
    // unsent, and not only that their text was kept.
    Expect(on_laptop_.HasUnsentEdits(), "the edits should wait for the network");
    Show("The desktop knows nothing of it yet:", on_desktop_.Document(arrived_), before);
  }

  void ComeBack() {
    Say("\n6. The network returns. Her edits go up, and what she has missed comes in.");
    laptop_.RegainNetwork();
    ShowDocumentOnDesktop();
    // The desktop was never cut off, so its chat is the measure for the laptop's.
    const Lines chat = on_desktop_.Chat(chat_);
    Expect(chat.back() == "Ben: Platform four!", "Ben's message should have reached the desktop");
    laptop_.web_view()->WaitUntil([&] {
      // The missed messages come in and the edits go up independently of each other, so both must
      // hold in the same try.
      return on_laptop_.Chat(chat_).size() == chat.size() && !on_laptop_.HasUnsentEdits();
    });
    Show("The chat on the laptop:", on_laptop_.Chat(chat_), chat);
    Expect(on_laptop_.Document(arrived_) == text_, "the laptop should have the same document");
    Say("\nBoth machines show the same, and nothing is missing.");
  }

 private:
  // Keeps text_ equal to what Page::Document should return, with the same "- " before each
  // paragraph, so that the two can be compared as they are.
  void TypeOnLaptop(const std::string& paragraph) {
    on_laptop_.TypeParagraph(&editor_, paragraph);
    text_.push_back("- " + paragraph);
  }

  // The wait also ends when there are too many lines. Show then prints them and fails, instead of
  // the wait running out.
  void ShowDocumentOnDesktop() {
    desktop_.web_view()->WaitUntil(
        [&] { return on_desktop_.Document(arrived_).size() >= text_.size(); });
    Show("The document on the desktop:", on_desktop_.Document(arrived_), text_);
  }

  // Comes before the machines, which hold a pointer to it. Members go in reverse order: first the
  // pages, then the machines, which close themselves, and the service last.
  Service service_;
  Machine laptop_{&service_, "laptop"};
  Machine desktop_{&service_, "desktop"};
  Page on_laptop_{laptop_.web_view()};
  Page on_desktop_{desktop_.web_view()};

  std::string chat_;
  Page::Editor editor_;  // the new document, on the laptop
  std::string arrived_;  // its thread's real id, as the desktop got it
  Lines text_;           // all that was typed into it
};

}  // namespace

int main() {
  setenv("no_proxy", "127.0.0.1", 1);  // a proxy must not get the calls to the service
  ApplicationBridge::SetMainThread();
  DeviceVersion::Init("1.0", 1, "Debian", "");
  int result = EXIT_SUCCESS;
  try {
    // Lives inside the try, so that the machines are closed, after a failure too, before the wait
    // for the workers below.
    Story story;
    story.FirstSync();
    story.Write();
    story.Chat();
    story.Search();
    story.GoOffline();
    story.ComeBack();
  } catch (const std::runtime_error& error) {
    Say(std::string("\nThat step did not happen: ") + error.what() + ".");
    result = EXIT_FAILURE;
  }
  ApplicationBridge::WaitForWorkers();
  return result;
}
