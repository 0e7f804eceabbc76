/*
 * Drives the bridge between a window's scripts and the program by sending it messages as a window
 * would, then checks what the host hears and what the window is answered. The Start helpers send a
 * request and return its id without waiting for the answer; AwaitAnswer then collects the answer
 * with that id, and ExpectHeard compares the host's calls in order. Names such as $chat in the
 * text messages stand for ids that the fixture knows. The first tests cover answers, failures and
 * text that is hard to carry; those under NativeBridgeThreadsTest cover order, waiting and
 * shutdown across threads.
 */
#include "desktop/win/application/native_bridge.h"

#include <atomic>
#include <latch>
#include <mutex>
#include <set>
#include <thread>

#include "testing/bridge_fixture.h"
#include "testing/javascript.h"
#include "testing/wait_until.h"

namespace syncer::testing {
namespace {

namespace handlers = proto::handlers;
using proto::bridge::FromJs;
using proto::bridge::FromJsResponse;
using proto::bridge::ToJs;
using ::testing::_;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::Pair;
using ::testing::StartsWith;

// Looked for in the log: once it appears, the bridge has begun to turn messages away.
constexpr char kRefused[] = "NativeBridge has shut down. Cancelling handleMessagePbLiteWithCode";

// Adds requests that several tests share. They go through window_, which Restart and some tests
// point at a newer window, so an id is only good for the window that was current when it was sent.
class NativeBridgeTest : public BridgeFixture {
 protected:
  // The text is pasted between single quotes of a text-format message, so it must hold no quote or
  // backslash of its own. Each call writes the same section, so a later text replaces an earlier
  // one.
  int StartTyping(const std::string& text) {
    return window_->StartCall(handlers::UPDATE_FROM_EDITOR,
                              Text<handlers::UpdateFromEditor::Request>(
                                  "thread_id: $thread document_id: $document document_data {"
                                  "sections { id: $section sequence: 1 content { text { text: '" +
                                  text + "' } } } }"));
  }

  int StartSending(const std::string& text = "Yes") {
    return window_->StartCall(
        handlers::SEND_MESSAGE,
        Text<handlers::SendMessage::Request>("message { thread_id: $chat text: '" + text + "' }"));
  }

  int StartRenaming(const std::string& title) {
    return window_->StartCall(
        handlers::UPDATE_FOLDER,
        Text<handlers::UpdateFolder::Request>("folder_id: $personal title: '" + title + "'"));
  }

  // Calls that wait for the service until it is released.
  std::vector<int> StartHeldCalls(int count) {
    std::vector<int> request_ids;
    for (int i = 0; i < count; ++i) {
      // One held reply is scripted for each search, before the search is sent, so that none of
      // them can be answered early.
      service_.server().Script("/2/search", {.held = true});
      request_ids.push_back(window_->StartCall(
          handlers::FULL_TEXT_SEARCH, Text<handlers::FullTextSearch::Request>("query: 'train'")));
    }
    // Without this wait a test could go on before the calls have reached the service, and would
    // then prove nothing about calls that are under way.
    service_.server().WaitForRequests("/2/search", count);
    return request_ids;
  }

  Payload Load(const std::string& request) {
    return window_->Load(Text<LoadData::Request>(request)).objects();
  }

  std::string StoredText() {
    return Load("object_ids: $section").sections().at(0).content().text().text();
  }

  // Closes and reopens the host, so that what is loaded afterwards comes from storage and not from
  // memory. The old window goes with the old host, hence the new window_.
  void Restart() {
    host_.Close();
    host_.Open();
    window_ = &host_.OpenWindow();
  }
};

TEST_F(NativeBridgeTest, AMessageGoesUpAndComesBackWithItsRealId) {
  const CallHandler::Response answer = window_->AwaitAnswer(StartSending()).call_handler();
  // The update comes before the answer, so it is the first call the host heard.
  const ChangesData update = host_.calls()[0].update().update_from_handler().changes();
  ExpectHeard({"UpdateWithHandlerChanges(op 71)", "ToJsMessage(answer 1, false)"});
  handlers::SendMessage::Response sent;
  ASSERT_TRUE(answer.success() && sent.ParsePartialFromPbLiteString(answer.response_pblite()));
  EXPECT_THAT(sent.message_id(), StartsWith("temp:"));
  EXPECT_THAT(update.ids(), Contains(sent.message_id()));
  EXPECT_EQ(update.data().messages().at(0).text(), "Yes");
  // The window that made the call gets the same changes in its answer as the host gets in the
  // update.
  EXPECT_EQ(answer.changes().DebugString(), update.DebugString());

  // Syncing starts only now, so the checks above see the message while it still has its temporary
  // id.
  host_.StartUpdating(false);
  std::string real_id;
  // Each attempt reads the host's calls from the start. real_id stays empty until a network update
  // pairs the temporary id with its replacement, which ends the wait.
  ASSERT_TRUE(WaitUntil([&] {
    for (const HostCall& call : host_.calls()) {
      const ChangesData changes = call.update().update_from_network().changes();
      for (const ChangesData::TempId& replaced : changes.temp_ids()) {
        if (replaced.temp_id() == sent.message_id()) real_id = replaced.real_id();
      }
    }
    return !real_id.empty();
  }));
  EXPECT_THAT(service_.Contents().messages(), Contains(::testing::Property(&Message::id, real_id)));

  // A window that is opened on the old id shows the message under the new.
  InitOptions options;
  ASSERT_TRUE(options.ParsePartialFromPbLiteString(
      bridge()->InitOptions(sent.message_id(), std::nullopt, false, false)));
  EXPECT_EQ(options.initial_object_id(), real_id);
}

TEST_F(NativeBridgeTest, ACallThatSeesSignalsTellsTheLinkedAccounts) {
  ids_["signal"] = TestId(proto::id::SIGNAL, 1);
  Arrive("signals { id: $signal thread_id: $chat display_usec: 5 unread_usec: 5 unseen_usec: 5 }");
  // The call below must have something to change, or there would be no news for the linked
  // accounts.
  ASSERT_TRUE(host_->HasUnseenSignals());
  window_->Call<handlers::MarkSignalsAsSeen>(
      handlers::MARK_SIGNALS_AS_SEEN,
      Text<handlers::MarkSignalsAsSeen::Request>("signal_ids: $signal"));
  ExpectHeard({"UpdateWithHandlerChanges(op 71)", "UpdateLinkedAccount(op 77, $me)",
               "ToJsMessage(answer 1, false)"});
}

TEST_F(NativeBridgeTest, TheCodeDecidesAndOnlyWhatCanBeReadIsAnswered) {
  // The body names operation 86 but the code is 63, and the answer is that of a load. The next
  // message swaps the two, and gets no load answer.
  bridge()->handleMessagePbLiteWithCode("[null,86,8]", 63);
  EXPECT_TRUE(window_->AwaitAnswer(8).has_load_data());
  bridge()->handleMessagePbLiteWithCode("[null,63,9]", 86);
  EXPECT_FALSE(window_->AwaitAnswer(9).has_load_data());
  host_.Forget();

  const LogTail log;
  const int unchanged = window_->StartCall(handlers::DATABASE_IS_DIRTY, "[]");
  // The first message lacks its closing bracket and is 10 bytes long; the second has a string
  // where the request id belongs and is 18 bytes long. The log is to name the code and these
  // lengths, but not the content.
  bridge()->handleMessagePbLiteWithCode("[null,63,5", 63);
  bridge()->handleMessagePbLiteWithCode("[null,86,\"secret\"]", 86);
  // Shutting down finishes what is queued, so the log is complete when it is read below.
  bridge()->ShutDown();
  const std::string warning = "WARN Could not parse pblite-encoded bridge message: code ";
  EXPECT_THAT(log.text(), HasSubstr(warning + "63, 10 bytes\n"));
  EXPECT_THAT(log.text(), HasSubstr(warning + "86, 18 bytes\n"));
  EXPECT_THAT(log.text(), Not(HasSubstr("secret")));
  EXPECT_TRUE(window_->AwaitAnswer(unchanged).call_handler().success());
  // The unreadable messages are not answered, and a call that changes nothing sends no update. The
  // ids 8 and 9 were written by hand, so the window's own first request still has number 1.
  ExpectHeard({"ToJsMessage(answer 1, false)"});
}

TEST_F(NativeBridgeTest, AFailedCallGetsAnEmptyAnswer) {
  // Three ways to fail: a handler number cast from 200, a request that cannot be parsed, and one
  // that parses but holds no message. In each case an answer must still come, or the script would
  // wait for ever.
  for (const auto& [handler, request] : {std::pair(static_cast<handlers::Handler>(200), "[]"),
                                         std::pair(handlers::SEND_MESSAGE, "[no request"),
                                         std::pair(handlers::SEND_MESSAGE, "[]")}) {
    ExpectRecord(window_->AwaitAnswer(window_->StartCall(handler, request)), "");
  }
}

TEST_F(NativeBridgeTest, ABadByteLeavesNoWindowWaiting) {
  const LogTail log;
  // \377 is the byte 0xFF, which never occurs in valid UTF-8. Once the title is stored, whatever
  // carries this thread cannot be written for the window.
  ASSERT_TRUE(host_.Push(service_.Put(
      Text<Payload>(R"(threads { id: $chat inbox_position: 2000 title: 'Private\377' })"))));
  // The update from the network is dropped whole, as no window waits for it.
  ExpectHeard({});

  ExpectRecord(
      window_->AwaitAnswer(window_->StartLoad(Text<LoadData::Request>("object_ids: $chat"))),
      "load_data {}");
  // The message itself is sent. Its changes cannot be written, so the answer keeps the response
  // and leaves the changes out, and the update to the host is missing from the list below.
  const CallHandler::Response answer = window_->AwaitAnswer(StartSending()).call_handler();
  EXPECT_TRUE(answer.success());
  EXPECT_THAT(answer.response_pblite(), HasSubstr("temp:"));
  EXPECT_FALSE(answer.has_changes());
  ExpectHeard({"ToJsMessage(answer 1, false)", "ToJsMessage(answer 2, false)"});

  InitOptions options;
  ASSERT_TRUE(options.ParsePartialFromPbLiteString(bridge()->InitOptions({}, {}, false, false)));
  EXPECT_EQ(options.user_id(), host_.user_id);
  // The options fall back to a form without the stored objects, which still names the user.
  EXPECT_FALSE(options.has_seed_data() || options.has_seed_data_request());

  // One log line for each thing that could not be written: the pushed update, the load's answer,
  // the send's update and the options.
  for (const char* what : {"message of operation 70", "answer to request 1",
                           "message of operation 71", "initialisation options"}) {
    EXPECT_THAT(log.text(), HasSubstr(std::string("ERROR BRIDGE Could not write the ") + what));
  }
  EXPECT_THAT(log.text(), Not(HasSubstr("Private")));

  // Here the bad byte sits in the host's own description, which the reduced options need as well,
  // so nothing is left to fall back on and the result is empty.
  host_.Close();
  ASSERT_EQ(host_.Initialize(Text<Host>(R"(support_email: '\377')").SerializeAsString()),
            ApplicationBridge::InitStatus::OK);
  EXPECT_EQ(host_.OpenWindow()->InitOptions({}, {}, false, false), "");
}

// Expects one call, and returns its argument as the JavaScript engine saw it.
template <typename Record>
Record Evaluate(const std::string& script) {
  const std::vector<ScriptCall> calls = RunScript(script);
  Record record;
  // The size is checked first, so calls[0] is not touched when the script made no call. A failure
  // is recorded with the script, and the test goes on with whatever was parsed.
  EXPECT_TRUE(calls.size() == 1 && record.ParsePartialFromPbLiteString(calls[0].data)) << script;
  return record;
}

TEST_F(NativeBridgeTest, WhatOthersWroteReachesTheScriptsAsData) {
  const std::string attack = "]);platform.native.bridge.handleMessage([";
  // Pairs of a stored title and what the script must see. Two try to end the string literal and
  // start a second call, one of them with backslashes. U+2028 and U+2029 ended a line inside
  // string literals in older JavaScript. In the last, 0xE2 opens a three-byte character that never
  // comes: it becomes U+FFFD, and the quote after it must survive as a character of its own.
  const std::pair<std::string, std::string> kTitles[] = {
      {"\"" + attack, "\"" + attack},
      {"\\\"" + attack + "'\\", "\\\"" + attack + "'\\"},
      {"a\u2028b\u2029c\n</script>", "a\u2028b\u2029c\n</script>"},
      {"\xE2\"" + attack, "\uFFFD\"" + attack},
  };
  for (const auto& [title, seen] : kTitles) {
    SCOPED_TRACE(title);
    Payload payload = Text<Payload>("threads { id: $thread inbox_position: 9000 }");
    // Set directly, because the text format would read the quotes and backslashes as its own
    // syntax.
    payload.mutable_threads(0)->set_title(title);
    const auto has_title = Contains(::testing::Property(&Thread::title, seen));

    host_.Forget();
    ASSERT_TRUE(host_.Push(service_.Put(payload)));
    Load("object_ids: $thread");
    const std::vector<HostCall> calls = host_.calls();
    // The pushed update and the load's answer.
    ASSERT_EQ(calls.size(), 2u);
    EXPECT_THAT(Evaluate<ToJs>(calls[0].data).update_from_network().changes().data().threads(),
                has_title);
    EXPECT_THAT(Evaluate<FromJsResponse>(calls[1].data).load_data().objects().threads(), has_title);
    const std::string options = bridge()->InitOptions({}, {}, false, false);
    // The options are a bare argument and not a call, so they are wrapped in one for the script
    // engine to report.
    EXPECT_THAT(Evaluate<InitOptions>("platform.native.bridge.handleMessage(" + options + ")")
                    .seed_data()
                    .objects()
                    .threads(),
                has_title);
  }
}

TEST_F(NativeBridgeTest, ABadByteFromTheWindowIsNotStored) {
  FromJs message = Text<FromJs>(
      "op: CALL_HANDLER request_id: 99 call_handler { handler: "
      "UPDATE_FROM_EDITOR }");
  Text<handlers::UpdateFromEditor::Request>(
      "thread_id: $thread document_id: $document document_data {"
      "sections { id: $section sequence: 1 content { text { text: 'a?b' } } } }")
      .SerializePartialToPbLiteString(message.mutable_call_handler()->mutable_request_pblite());
  // The question mark holds the place of the bad byte. It is swapped in the finished text, after
  // both serialisers have run, so the bridge is the first to meet the byte.
  std::string text;
  message.SerializePartialToPbLiteString(&text);
  text[text.find('?')] = '\xff';
  bridge()->handleMessagePbLiteWithCode(text, 86);
  window_->AwaitAnswer(99);
  EXPECT_EQ(StoredText(), "a\uFFFDb");
}

TEST_F(NativeBridgeTest, HalfAnEmojiIsStoredButSpoilsNoScript) {
  std::string request;
  Text<handlers::SendMessage::Request>("message { thread_id: $chat text: 'Cut?' }")
      .SerializePartialToPbLiteString(&request);
  // The JSON escape for the first half of a surrogate pair, with no second half after it. It is
  // pure ASCII here and becomes a problem only when decoded.
  request.replace(request.find('?'), 1, "\\ud83d");
  window_->AwaitAnswer(window_->StartCall(handlers::SEND_MESSAGE, request));
  // StartsWith leaves open how many replacement characters the broken half turns into.
  EXPECT_THAT(Load("bulk_loads { type: THREAD arg0: $chat }").messages(),
              Contains(::testing::Property(&Message::text, StartsWith("Cut\uFFFD"))));

  // The update, the call's answer and the load's.
  ASSERT_EQ(host_.calls().size(), 3u);
  for (const HostCall& call : host_.calls()) {
    EXPECT_THAT(call.data, HasSubstr("Cut\uFFFD"));
    // 0xED is the first byte of the half's raw encoding, so it must not reach a script.
    EXPECT_THAT(call.data, Not(HasSubstr("\xED")));
  }
  host_.StartUpdating(false);
  ASSERT_TRUE(WaitUntil([&] { return service_.Contents().messages_size() == 2; }));
  // The service gets the text as it was stored: D83D written as three bytes is ED A0 BD. The
  // replacement is made on the way to the window and not in the database.
  EXPECT_THAT(service_.Contents().messages(),
              Contains(::testing::Property(&Message::text, "Cut\xED\xA0\xBD")));
}

using NativeBridgeThreadsTest = NativeBridgeTest;

TEST_F(NativeBridgeThreadsTest, ShutDownFinishesWhatWasQueued) {
  std::latch held(1), let_go(1);
  std::atomic<bool> first = true;
  // Stops the bridge inside its first call to the host. The exchange yields true once, so later
  // calls pass straight through.
  host_.on_call = [&](const HostCall&) {
    if (!first.exchange(false)) return;
    held.count_down();
    let_go.wait();
  };
  std::vector<int> request_ids = {StartTyping("held")};
  // From here the bridge is known to be stuck in the first update, so what follows piles up behind
  // it.
  held.wait();
  for (int i = 1; i <= 20; ++i) request_ids.push_back(StartTyping(std::to_string(i)));
  request_ids.push_back(StartSending());

  const LogTail log;
  std::thread shutting_down([&] { bridge()->ShutDown(); });
  // The exact moment at which ShutDown starts to refuse cannot be seen from outside, so messages
  // are sent until the log shows a refusal. let_go is still closed, so the queue has not been
  // worked off by then.
  EXPECT_TRUE(WaitUntil([&] {
    window_->Send(Text<FromJs>("op: PASTE"));
    return log.text().find(kRefused) != std::string::npos;
  }));
  const int late = StartTyping("too late");
  let_go.count_down();
  shutting_down.join();

  for (const int id : request_ids) {
    // Asked before AwaitAnswer, which would otherwise wait for an answer that may never come.
    ASSERT_TRUE(window_->IsAnswered(id));
    EXPECT_TRUE(window_->AwaitAnswer(id).call_handler().success());
  }
  EXPECT_FALSE(window_->IsAnswered(late));
  // A second ShutDown and a Dispose after it must do no harm.
  bridge()->ShutDown();
  bridge()->Dispose();
  Restart();
  // The last text that was accepted, and not the one sent too late.
  EXPECT_EQ(StoredText(), "20");
  host_.Close();
}

TEST_F(NativeBridgeThreadsTest, TheLastKeystrokeWins) {
  // A call that waits for the service must not hold up the typing that follows.
  const int held = StartHeldCalls(1)[0];
  std::vector<std::string> expected;
  int last = 0;
  for (int i = 1; i <= 200; ++i) {
    last = StartTyping(std::to_string(i));
    expected.emplace_back("UpdateWithHandlerChanges(op 71)");
    expected.push_back("ToJsMessage(answer " + std::to_string(last) + ", false)");
  }
  // Answers come in the order of the requests, so the last one stands for all 200.
  window_->AwaitAnswer(last);
  ExpectHeard(expected);
  EXPECT_EQ(StoredText(), "200");
  // The held search has to end before the test does.
  service_.server().Release();
  window_->AwaitAnswer(held);
}

TEST_F(NativeBridgeThreadsTest, EditsAreStoredInTheOrderInWhichTheyCame) {
  std::latch held(1), let_go(1);
  std::mutex mutex;
  std::set<std::thread::id> threads;
  host_.on_call = [&](const HostCall&) {
    std::unique_lock lock(mutex);
    const bool is_first = threads.empty();
    threads.insert(std::this_thread::get_id());
    // Let go of before the wait, so that a call from a second thread could still enter its id and
    // be counted.
    lock.unlock();
    if (!is_first) return;
    held.count_down();
    let_go.wait();
  };
  StartTyping("held");
  held.wait();
  StartSending("first");
  StartSending("second");
  StartRenaming("Older");
  StartRenaming("Newer");
  let_go.count_down();
  bridge()->ShutDown();

  std::vector<std::string> expected;
  // Five edits were sent, with ids 1 to 5: the typing, two messages and two titles. Each gives its
  // update and then its answer, before the next edit begins.
  for (int id = 1; id <= 5; ++id) {
    expected.emplace_back("UpdateWithHandlerChanges(op 71)");
    expected.push_back("ToJsMessage(answer " + std::to_string(id) + ", false)");
  }
  ExpectHeard(expected);
  EXPECT_EQ(threads.size(), 1u);  // on several, the order would be luck

  // The reopened host must not run a callback that was meant for the first one.
  host_.on_call = nullptr;
  Restart();
  EXPECT_EQ(Load("object_ids: $personal").folders().at(0).title(), "Newer");
  std::map<int64_t, std::string> texts;
  const Payload chat = Load("bulk_loads { type: THREAD arg0: $chat }");
  // The map sorts by creation time, so the order checked below is that of the timestamps. Two
  // messages with the same time would share an entry and fail the count of three.
  for (const Message& message : chat.messages()) texts[message.created_usec()] = message.text();
  EXPECT_THAT(texts, ElementsAre(Pair(_, "Lunch?"), Pair(_, "first"), Pair(_, "second")));
}

TEST_F(NativeBridgeThreadsTest, LoadsKeepTheirIdsAndWaitForNoCall) {
  // Enough waiting calls to show that loads do not queue up behind them.
  const std::vector<int> held = StartHeldCalls(32);
  std::string users;
  for (int i = 1; i <= 50; ++i) users += "users { id: '" + TestId(proto::id::USER, i) + "' }";
  Arrive(users);
  std::map<int, std::string> asked;
  for (int i = 1; i <= 50; ++i) {
    LoadData::Request request;
    request.add_object_ids(TestId(proto::id::USER, i));
    // Remembers which user each request asked for, so that a mixed-up answer is noticed.
    asked[window_->StartLoad(request)] = request.object_ids(0);
  }
  for (const auto& [request_id, user_id] : asked) {
    EXPECT_EQ(window_->AwaitAnswer(request_id).load_data().objects().users().at(0).id(), user_id);
  }
  // Shows that the loads really overtook the calls.
  for (const int id : held) EXPECT_FALSE(window_->IsAnswered(id));

  // The program ends while the service is silent.
  host_.StopUpdating();
  bridge()->ShutDown();
  // Release comes only after this, so ShutDown must have ended the calls without a reply from the
  // service.
  for (const int id : held) EXPECT_TRUE(window_->IsAnswered(id));
  service_.server().Release();
}

// Ten rounds, each with a new window, three sending threads and two shutdowns at once, while the
// service's pushes keep arriving. Nothing may reach a window after its ShutDown has returned.
TEST_F(NativeBridgeThreadsTest, ShutDownUnderLoadIsTheLastWord) {
  service_.set_listener([&](const auto& push) { host_.PushLater(push); });
  host_.StartUpdating();
  for (int round = 0; round < 10; ++round) {
    window_ = &host_.OpenWindow();
    std::atomic<int> sent = 0;
    std::atomic<bool> over = false;
    // What each thread sent, in order.
    std::vector<int> request_ids[3];
    const std::function<int()> kinds[] = {
        [&] { return StartTyping("typed"); }, [&] { return StartSending(); },
        [&] { return window_->StartLoad(Text<LoadData::Request>("bulk_loads { type: INBOX }")); }};
    std::vector<std::thread> senders;
    // Each thread writes to its own list, which is read after the join, so the lists need no lock.
    // kind is captured by value, as the loop goes on changing it.
    for (int kind = 0; kind < 3; ++kind) {
      senders.emplace_back([&, kind] {
        for (int i = 0; i < 40 && !over; ++i, ++sent) request_ids[kind].push_back(kinds[kind]());
      });
    }
    while (sent < round * 10) std::this_thread::yield();
    // Two threads shut down together; neither may return while the bridge still talks to the
    // window.
    std::thread second([&] { bridge()->ShutDown(); });
    bridge()->ShutDown();
    const auto heard_of_window = [&] {
      // Round 0 uses window 2, since the fixture has opened the first one already.
      return std::ranges::count(host_.calls(), round + 2, &HostCall::window);
    };
    // Counted while the senders may still be running. The same count after they have ended proves
    // that the window heard nothing in between.
    const auto heard = heard_of_window();
    over = true;
    second.join();
    for (std::thread& sender : senders) sender.join();

    EXPECT_EQ(heard_of_window(), heard);
    // Once one of a thread's messages is refused, all later ones are; none is lost in between.
    for (const std::vector<int>& ids : request_ids) {
      EXPECT_TRUE(
          std::ranges::is_partitioned(ids, [&](int id) { return window_->IsAnswered(id); }));
    }
    host_.Forget();
  }
  // The listener uses host_, so it is taken off before the test ends.
  service_.set_listener(nullptr);
}

}  // namespace
}  // namespace syncer::testing
