/*
 * Drives a NativeBridge from both ends and compares what comes out. Messages in the form the web
 * user interface sends go in through handleMessagePbLiteWithCode, and the calls that reach the
 * host are recorded and matched as text; the other direction starts from the bridge's own methods.
 * Names such as $me or $thread stand for the ids kept in ids_, so a test adds an entry there
 * before it uses the name. ExpectHeard also forgets what it has compared, so anything read from
 * host_.calls() has to be read before it.
 */
#include "syncer/core/base/timestamp.h"
#include "testing/bridge_fixture.h"
#include "testing/settable_clock.h"
#include "testing/signed_in_user.h"
#include "testing/wait_until.h"

namespace syncer::testing {
namespace {

using proto::api::ImportFileResponse;
using proto::bridge::FromJs;
using ::testing::HasSubstr;
using ::testing::MatchesRegex;

// Adds the two halves of a round trip to the fixture: Send plays the user interface asking, and
// ExpectAnswer checks the reply that goes back under a request id.
class BridgeOperationsTest : public BridgeFixture {
 protected:
  // Sends the operation with request id 7.
  void Send(const std::string& op, const std::string& payload) {
    // Partial, because many cases leave out fields or the whole payload, and a check for required
    // fields would stop them here instead of in the bridge.
    std::string text;
    CHECK(Text<FromJs>("request_id: 7 op: " + op + " " + payload)
              .SerializePartialToPbLiteString(&text));
    // The code is 0 whatever the operation is. That the cases still reach the right host call
    // shows that the bridge goes by the operation inside the text.
    bridge()->handleMessagePbLiteWithCode(text, 0);
  }

  // Expects nothing but that answer, and forgets it.
  void ExpectAnswer(int request_id, const std::string& answer) {
    // A fatal assertion leaves only this helper, not the calling test, but it does protect the
    // index into calls() below. The answer is compared before ExpectHeard, which would forget it.
    ASSERT_EQ(host_.calls().size(), 1u) << ::testing::PrintToString(host_.heard());
    ExpectRecord(host_.calls()[0].answer(), answer);
    ExpectHeard({"ToJsMessage(answer " + std::to_string(request_id) + ", false)"});
  }
};

// Shows how fields become host arguments, above all where a missing or empty field turns into null
// and where into an empty string. Switching to $friend, for instance, takes the first of two
// addresses and the company from the stored user, while 'multi' comes from the record of $me.
TEST_F(BridgeOperationsTest, PayloadsBecomeArguments) {
  // Two ways of knowing little about an account: $bare is stored without addresses or company,
  // $unknown is never stored. Both must give null for address and company rather than fail.
  ids_["bare"] = TestId(proto::id::USER, 1);
  ids_["unknown"] = TestId(proto::id::USER, 2);
  Arrive(R"(threads { id: $thread title: 'Plans' secret_path: 'secret' } users { id: $bare }
            users { id: $me multi_account_id: 'multi' }
            users { id: $friend emails { address: 'first' } emails { address: 'second' }
                    company_data { id: 'company' } })");
  // A row is the operation, its payload and the one host call expected. An empty title or editor
  // document becomes null, yet a missing folder or object id becomes ''. The row with only
  // secret_path 'secret' relies on the thread stored above, whose id the bridge has to look up.
  const struct {
    const char* op;
    const char* payload;
    const char* heard;
  } kCases[] = {
      {"LOCAL_HISTORY_STATE_CHANGE", "local_history_state_change { can_undo: true }",
       "LocalHistoryStateChange(true, false)"},
      {"OPEN_LINK", "open_link { url: 'file:///a b' }", "OpenLink('file:///a b')"},
      {"SET_OPEN_MOLE_OBJECT_IDS", "set_open_mole_object_ids { object_ids: ['b', 'a'] }",
       "SetOpenMoleObjectIds(['b', 'a'])"},
      {"SET_OPEN_MOLE_OBJECT_IDS", "", "SetOpenMoleObjectIds([])"},
      {"SIGN_OUT", "", "SignOut(true)"},
      {"SET_ACTIVE_DOCUMENT_EDITOR", "set_active_document_editor { document_id: 'd' }",
       "SetEditorDocument('d')"},
      {"SET_ACTIVE_DOCUMENT_EDITOR", "set_active_document_editor { document_id: '' }",
       "SetEditorDocument(null)"},
      {"SET_FOREGROUND_OBJECT", "set_foreground_object { id: 'i' title: 't' can_go_back: true }",
       "SetForegroundObject('i', 't', true, false)"},
      {"SET_FOREGROUND_OBJECT", "set_foreground_object { title: '' can_go_forward: true }",
       "SetForegroundObject('', null, false, true)"},
      {"ALWAYS_SHOW_SIDEBAR_CHANGE", "always_show_sidebar_change { always_show_sidebar: true }",
       "AlwaysShowSidebarChange(true)"},
      {"PASTE", "", "Paste()"},
      {"IMPORT_FILE", "import_file { folder_id: 'f' }", "ImportFile(7, 'f')"},
      {"IMPORT_FILE", "", "ImportFile(7, '')"},
      {"DOWNLOAD_FILE", "download_file { thread_id: 't' file { name: '../n' hash: 'h' } }",
       "DownloadFile('t', null, 'h', '../n')"},
      {"DOWNLOAD_FILE", "download_file { secret_path: '' }", "DownloadFile('', '', '', '')"},
      {"OPEN_OBJECT_IN_NEW_WINDOW", "open_object_in_new_window { object_id: 'o' secret_path: '' }",
       "OpenWindow('o', null)"},
      {"OPEN_OBJECT_IN_NEW_WINDOW", "open_object_in_new_window { object_id: 'o' secret_path: 's' }",
       "OpenWindow('o', 's')"},
      {"OPEN_OBJECT_IN_NEW_WINDOW", "open_object_in_new_window { secret_path: 'secret' }",
       "OpenWindow($thread, 'secret')"},
      {"SWITCH_ACCOUNT", "switch_account { user_id: $friend }",
       "SwitchAccount($friend, 'first', 'company', 'multi')"},
      {"SWITCH_ACCOUNT", "switch_account { user_id: $bare }",
       "SwitchAccount($bare, null, null, 'multi')"},
      {"SWITCH_ACCOUNT", "switch_account { user_id: $unknown }",
       "SwitchAccount($unknown, null, null, 'multi')"},
      {"SWITCH_ACCOUNT", "", "SwitchAccount('', null, null, 'multi')"},
      {"EXPORT_TO_FILE",
       "export_to_file { document_id: $document secret_path: 's' file_type: CSV table_id: 't'"
       "                 document_html: 'h' print_options: 'p' blob_ids: 'b' }",
       "ExportToFile(7, 'Travel plans', 'csv', $document, 's', 't', 'h', 'p', 'b')"},
      {"PRINT_DOCUMENT",
       "print_document { document_id: $document secret_path: 's' document_html: 'h'"
       "                 print_options: 'p' blob_ids: 'b' }",
       "PrintDocument(7, 'Travel plans', $document, 's', 'h', 'p', 'b')"},
  };
  // This one has no callback assigned, and must get by without.
  const std::unique_ptr<NativeBridge> deaf = host_->CreateNativeBridge(9);
  // Both bridges get the message before the host's calls are compared. Exactly one call is
  // expected, so it also shows that the bridge without callbacks added nothing.
  for (const auto& [op, payload, heard] : kCases) {
    SCOPED_TRACE(payload);
    Send(op, payload);
    std::string text;
    // Built again without the request id that Send puts in front, so the second bridge also meets
    // requests that carry none.
    Text<FromJs>(std::string("op: ") + op + " " + payload).SerializePartialToPbLiteString(&text);
    deaf->handleMessagePbLiteWithCode(text, 0);
    ExpectHeard({heard});
  }
}

// The log is compared as a whole, so a line that repeated any of the payload would fail the test.
// The word 'hush' stands in two of the messages and in none of the expected lines.
TEST_F(BridgeOperationsTest, WhatIsDroppedIsLoggedWithoutItsSecrets) {
  const LogTail log;
  // Ends in the middle of a string and can't be parsed. The operation inside is then out of reach,
  // so the log gives the code passed alongside and the length: [null,97,"hush is 14 bytes.
  bridge()->handleMessagePbLiteWithCode("[null,97,\"hush", 97);
  // No stored object has this secret path, so there is nothing to open. The error says so without
  // quoting the path.
  Send("OPEN_OBJECT_IN_NEW_WINDOW", "open_object_in_new_window { secret_path: 'hush' }");
  Send("OPEN_OBJECT_IN_NEW_WINDOW", "");
  // Parses well, but is an operation that the bridge doesn't handle, so it is only logged by
  // number.
  Send("LOAD_DATA", "");
  // The text says -5 and the code says 5. The log shows -5: once the text can be parsed, its own
  // number counts.
  bridge()->handleMessagePbLiteWithCode("[null,-5]", 5);
  EXPECT_EQ(log.text(),
            "ERROR Could not parse pblite-encoded bridge message: code 97, 14 bytes\n"
            "ERROR Unknown secret path \n"
            "ERROR OPEN_OBJECT_IN_NEW_WINDOW with no parameter\n"
            "WARN BRIDGE Unhandled bridge operation 63\n"
            "WARN BRIDGE Unhandled bridge operation -5\n");
  // None of the five messages may lead to a host call.
  ExpectHeard({});
}

// What the page says about its session is only partly believed: thread_id is kept, while the user,
// the time, the device and the session id are filled in by the bridge. The 'forged' user therefore
// comes out as $me.
TEST_F(BridgeOperationsTest, FramesForTheWebsocket) {
  // timestamp() counts microseconds and the session's now milliseconds, hence the division. Taken
  // before sending, it is the lower bound for the check below.
  const int64_t before_ms = timestamp() / 1000;
  Send("SEND_PRESENCE", "send_presence { session { user_id: 'forged' thread_id: $chat now: 1 } }");
  // Even without a payload a frame is sent, here one of two bytes.
  Send("SEND_TRANSIENT_SECTIONS", "");
  // A second window, to show which part of the session id is shared and which is the window's own.
  host_.OpenWindow().Send(Text<FromJs>("op: SEND_PRESENCE"));
  const std::vector<HostCall> calls = host_.calls();
  ASSERT_EQ(calls.size(), 3u);
  // The length has to be given: built from the literal alone, the string would end at the zero
  // byte and hold one byte instead of two.
  EXPECT_EQ(calls[1].data, std::string("\x72\0", 2));

  Session first, second;
  ASSERT_TRUE(first.ParseFromString(calls[0].data) && second.ParseFromString(calls[2].data));
  EXPECT_THAT(first.session_id(), MatchesRegex("[-0-9a-f]{36}/1"));
  // Both windows share the first 36 characters, and only the number after the slash differs, /1
  // and /2.
  EXPECT_EQ(second.session_id(), first.session_id().substr(0, 36) + "/2");
  EXPECT_TRUE(before_ms <= first.now() && first.now() <= timestamp() / 1000);
  // The time and the session id change from run to run and were checked above. Without them the
  // rest can be compared exactly.
  first.clear_now();
  first.clear_session_id();
  ExpectRecord(first, "user_id: $me thread_id: $chat device: WINDOWS");
}

// A row gives the stored title, the file type, and the arguments expected for export and for
// print. Export keeps slashes and backslashes, print drops them: a/b\c// is exported unchanged but
// printed as abc. A byte that isn't UTF-8 becomes U+FFFD in both. An empty title stays empty, and
// only a missing one becomes 'Untitled'. File types arrive in lower case.
TEST_F(BridgeOperationsTest, TitlesAndFileTypes) {
  const struct {
    const char* stored;
    const char* file_type;
    const char* exported;
    const char* printed;
  } kCases[] = {
      {R"(title: 'a/b\\c//')", "PDF", R"('a/b\c//', 'pdf')", "'abc'"},
      {"title: ''", "DOCX", "'', 'docx'", "''"},
      {R"(title: 'a\377')", "HTML", "'a\uFFFD', 'html'", "'a\uFFFD'"},
      {"", "XLSX", "'Untitled', 'xlsx'", "'Untitled'"},
  };
  int number = 0;
  for (const auto& [stored, file_type, exported, printed] : kCases) {
    // A new document for each row, so that the last one, which has no title, can't pick up a title
    // stored by an earlier row.
    ids_["new"] = TestId(proto::id::DOCUMENT, ++number);
    Arrive(std::string("documents { id: $new thread_id: $thread ") + stored + " }");
    Send("EXPORT_TO_FILE",
         std::string("export_to_file { document_id: $new file_type: ") + file_type + " }");
    Send("PRINT_DOCUMENT", "print_document { document_id: $new }");
    ExpectHeard({std::string("ExportToFile(7, ") + exported + ", $new, '', '', '', '', '')",
                 std::string("PrintDocument(7, ") + printed + ", $new, '', '', '', '')"});
  }
  // $new is still the untitled document of the last row. Up to here no delegate was set and the
  // default title stayed in English; now it goes through the translation.
  bridge()->TranslateDelegate = [](const std::string& text) { return text + " in German"; };
  Send("PRINT_DOCUMENT", "print_document { document_id: $new }");
  ExpectHeard({"PrintDocument(7, 'Untitled in German', $new, '', '', '', '')"});
}

// A request that can't be carried out is answered with success: false instead of being left open.
// The first two calls are the host reporting its results, which must go out under the request ids
// 3 and 4 that it names.
TEST_F(BridgeOperationsTest, EveryExportAndPrintIsAnswered) {
  bridge()->ExportedToFile(3, true);
  ExpectAnswer(3, "export_to_file { success: true }");
  bridge()->PrintedDocument(4, true);
  ExpectAnswer(4, "print_document { success: true }");

  // The document exists, so this refusal is due to the file type alone.
  Send("EXPORT_TO_FILE", "export_to_file { document_id: $document file_type: FILE_TYPE_3 }");
  ExpectAnswer(7, "export_to_file { success: false }");
  ids_["unknown"] = TestId(proto::id::DOCUMENT, 1);
  // A temporary id, a document that isn't stored, the id of a thread where a document is wanted,
  // and an empty id. Each is refused by the bridge itself: ExpectAnswer allows a single call, so
  // the host was never asked to export or print.
  for (const std::string id : {"'temp:B123456'", "$unknown", "$thread", "''"}) {
    SCOPED_TRACE(id);
    Send("EXPORT_TO_FILE", "export_to_file { document_id: " + id + " }");
    ExpectAnswer(7, "export_to_file { success: false }");
    Send("PRINT_DOCUMENT", "print_document { document_id: " + id + " }");
    ExpectAnswer(7, "print_document { success: false }");
  }
}

// Typing waits for a while after an upload: here for ever, as the clock stands still.
TEST(BridgeUploadTest, AnExportOrAPrintSendsWhatWasTyped) {
  // Declared first and therefore destroyed last, so the clock stands still for as long as the
  // engine and the bridge exist.
  const SettableClock clock;
  SignedInUser user;
  const Host host;
  // The bridge gets bare pointers to the database, the application and the host. It is declared
  // after their owners, so it is gone before them.
  NativeBridge bridge(user.engine.database.database.get(), user.engine.application.get(), "", "", 0,
                      &host);
  size_t keystrokes = 0;
  // Writes the running count as the section's text, so each edit differs from the last. The
  // sequence is read from the store each time, because an upload may have changed it since the
  // previous edit.
  const auto type = [&] {
    ASSERT_TRUE(user.Call<calls::UpdateFromEditor>(
        "thread_id: $thread document_id: $document document_data { sections { id: $section"
        " sequence: " +
        std::to_string(user.Stored<Section>("section").sequence()) + " content { text { text: '" +
        std::to_string(++keystrokes) + "' } } } }"));
  };
  // The host hears when an upload begins, and when the loop has found nothing more.
  const auto each_was_uploaded = [&] {
    // Two notices for each upload, so the total is 2 after the first edit, 4 after the export and
    // 6 after the print.
    return user.engine.host.heard().saving.size() == 2 * keystrokes;
  };
  // Typed before updating starts, so that a first upload takes place. It is this upload that makes
  // later typing wait.
  type();
  user.engine.application->StartBackgroundUpdating();
  ASSERT_TRUE(WaitUntil(each_was_uploaded));

  for (const char* request : {"op: EXPORT_TO_FILE export_to_file { document_id: $document }",
                              "op: PRINT_DOCUMENT print_document { document_id: $document }"}) {
    // With the clock still, this edit would stay waiting. If the request didn't push it out,
    // WaitUntil would give up and the assertion name the request.
    type();
    std::string text;
    CHECK(FromText<FromJs>(user.ids.Expand(request)).SerializePartialToPbLiteString(&text));
    bridge.handleMessagePbLiteWithCode(text, 0);
    ASSERT_TRUE(WaitUntil(each_was_uploaded)) << request;
  }
}

// Covers what the host can report after an import: reply bytes or none, with or without an error
// of its own. A good reply is stored and then either answered or, for request id -1, shown by
// opening the new thread.
TEST_F(BridgeOperationsTest, Imports) {
  const std::string kError =
      "error_message: 'We could not connect to Vorn. There may be a problem with your network "
      "connection, or there may be a temporary error with the service.'";
  enum class Reply { kNone, kGood, kRefusal, kSilentRefusal, kCutOff, kEmpty };
  // No answer (nullopt) means that a window opens instead; an empty string means an answer with
  // neither thread nor message. Failures are answered even under -1. The service's own words are
  // used only for a refusal that has some and comes without a host error; other failures get the
  // general message. No bytes and no error isn't a failure, and gives the empty answer.
  const struct {
    int request_id;
    Reply reply;
    bool error;
    std::optional<std::string> answer;
  } kCases[] = {
      {7, Reply::kGood, false, "import_file { thread_id: $new }"},
      {7, Reply::kGood, true, "import_file { thread_id: $new " + kError + " }"},
      {-1, Reply::kGood, false, std::nullopt},
      {7, Reply::kRefusal, false, "import_file { error_message: 'Too large\uFFFD' }"},
      {-1, Reply::kRefusal, true, "import_file { " + kError + " }"},
      {7, Reply::kNone, false, ""},
      {7, Reply::kNone, true, "import_file { " + kError + " }"},
      {7, Reply::kCutOff, false, "import_file { " + kError + " }"},
      {-1, Reply::kCutOff, false, "import_file { " + kError + " }"},
      {7, Reply::kEmpty, false, "import_file { " + kError + " }"},
      {-1, Reply::kEmpty, false, "import_file { " + kError + " }"},
      {7, Reply::kSilentRefusal, false, "import_file { " + kError + " }"},
  };
  int number = 0;
  for (const auto& [request_id, kind, error, answer] : kCases) {
    SCOPED_TRACE(++number);
    // A new thread id for each row, so that the record in the reply is news to the store every
    // time.
    ids_["new"] = TestId(proto::id::THREAD, number);
    auto reply = Text<ImportFileResponse>(R"(thread_id: $new failure_message: 'Too large\377'
        syncer_response { payloads { threads { id: $new sequence: 1 } } })");
    // The failure text is present in the good replies too. Only this flag makes it count, so a
    // good reply must be answered without it.
    reply.set_show_failure_message(kind == Reply::kRefusal || kind == Reply::kSilentRefusal);
    if (kind == Reply::kSilentRefusal) reply.clear_failure_message();
    // An empty message serialises to zero bytes. That parses, but names no thread, and differs
    // from kNone, where there are no bytes to parse at all.
    if (kind == Reply::kEmpty) reply.Clear();
    std::optional<std::string> bytes = reply.SerializeAsString();
    // One byte short, the last field is incomplete and the reply can't be parsed.
    if (kind == Reply::kCutOff) bytes->pop_back();
    if (kind == Reply::kNone) bytes.reset();
    bridge()->ImportedFile(request_id, bytes, error);

    std::vector<std::string> heard;
    // The user interface must be sent the new records before the answer or the window that refers
    // to them, so this comes first in the list.
    if (kind == Reply::kGood) heard.push_back("ToJsMessage(op 70, $me)");
    if (answer) {
      heard.push_back("ToJsMessage(answer " + std::to_string(request_id) + ", false)");
      // The answer is the last call, after any records, and has to be read before ExpectHeard
      // forgets it.
      ExpectRecord(host_.calls().back().answer(), *answer);
    } else {
      heard.push_back("OpenWindow($new, '')");
    }
    ExpectHeard(heard);
  }
}

// Checks the commands that go to the user interface: the blocking flag is passed on, bad text is
// repaired, and a field left out stays distinct from an empty one.
TEST_F(BridgeOperationsTest, Commands) {
  bridge()->jsInitialized();
  // The label isn't part of what is sent; only the number and the blocking flag are.
  EXPECT_TRUE(bridge()->InvokeOp("a label", 12));
  EXPECT_TRUE(bridge()->InvokeOp("", 500, true));
  EXPECT_EQ(host_.calls().at(1).data, "platform.native.bridge.handleMessage([null,12])");
  ExpectHeard({"Initialize()", "ToJsMessage(op 12, false)", "ToJsMessage(op 500, true)"});

  // Forgets the call after comparing it, so that the next command again finds exactly one.
  const auto expect_sent = [&](const std::string& message) {
    ASSERT_EQ(host_.calls().size(), 1u);
    ExpectRecord(host_.calls()[0].update(), message);
    host_.Forget();
  };
  // The flags are sent as a sum of bits, and these two make 9.
  bridge()->InvokeJsKeyboardShortcut("k", NativeBridge::SHIFT | NativeBridge::CTRL);
  expect_sent("op: INVOKE_KEYBOARD_SHORTCUT invoke_keyboard_shortcut { key: 'k' modifiers: 9 }");
  // 16 is none of the four modifier flags, so it is masked away and 0 is sent. The key isn't valid
  // UTF-8 and is replaced.
  bridge()->InvokeJsKeyboardShortcut("\xff", 16);
  expect_sent(
      "op: INVOKE_KEYBOARD_SHORTCUT invoke_keyboard_shortcut { key: '\uFFFD' modifiers: 0 }");
  bridge()->FocusMessage("m");
  expect_sent("op: FOCUS_MESSAGE focus_message { message_id: 'm' }");
  bridge()->OpenChatMole("t", std::nullopt);
  expect_sent("op: OPEN_CHAT_MOLE open_chat_mole { thread_id: 't' }");
  // Unlike null above, an empty message id is still sent as a field.
  bridge()->OpenChatMole("t", "");
  expect_sent("op: OPEN_CHAT_MOLE open_chat_mole { thread_id: 't' message_id: '' }");
}

// Reads the options back from the text that the user interface would be started with, so the
// writing is tested along with the content.
class InitOptionsTest : public BridgeFixture {
 protected:
  using Nullable = std::optional<std::string>;

  InitOptions Options(const Nullable& object_id, const Nullable& secret_path,
                      bool signals = false) {
    InitOptions options;
    EXPECT_TRUE(options.ParsePartialFromPbLiteString(
        bridge()->InitOptions(object_id, secret_path, signals, /*open_mole_on_load=*/false)));
    return options;
  }
};

TEST_F(InitOptionsTest, DescribeTheHostAndHoldTheFirstScreen) {
  // Must arrive before the options are asked for, since they take the rollout state from what is
  // stored.
  ASSERT_TRUE(host_.Push(
      FromText<proto::api::SyncerResponse>("payloads { rollout_state { chat_moles: true } }")));
  InitOptions options = Options({}, {}, true);
  EXPECT_EQ(options.random_seed().size(), 36u);
  // Two calls for the same window still have to differ in their seed.
  EXPECT_NE(options.random_seed(), Options({}, {}).random_seed());
  EXPECT_THAT(options.seed_data().objects().DebugString(), HasSubstr("Travel plans"));
  // The seed is random and the data was looked at above. With these cleared, everything else can
  // be compared exactly.
  options.clear_random_seed();
  options.clear_seed_data();
  options.clear_seed_data_request();
  ids_["api"] = service_.api_base_url();
  ids_["cdn"] = service_.cdn_base_url();
  ids_["cdn_prefix"] = service_.cdn_base_url() + "/";
  ExpectRecord(options, R"(
      user_id: $me show_signals_on_load: true open_mole_on_load: false
      rollout_state { chat_moles: true }
      environment { type: DESKTOP_NATIVE device_type: WINDOWS system_version: 'a system'
                    build_auto_increment: 42 }
      url_prefixes { server_web_prefix: 'https://workspace.example' server_resource_prefix: $api
                     cdn_prefix: $cdn_prefix }
      host { api_base_url: $api web_base_url: 'https://workspace.example' cdn_base_url: $cdn
             elements_base_host: 'elements.workspace.example' })");
}

// Checks which object is named as the first one, and which loads are added to those made for every
// window.
TEST_F(InitOptionsTest, NameTheInitialObjectAndLoadWhatShowsIt) {
  Arrive("threads { id: $thread title: 'Plans' secret_path: 'secret' }");
  ids_["unknown"] = TestId(proto::id::DOCUMENT, 1);
  // An object id wins over a secret path, even when it is empty: '' with 'secret' names nothing. A
  // document or message adds the thread it belongs to, and a folder itself. The unknown document
  // is still named and asked for, but its thread can't be found, so no thread is loaded. A
  // navigation id is named without being asked for.
  const struct {
    Nullable object_id;
    Nullable secret_path;
    Nullable initial_id;
    const char* more_loads;
  } kCases[] = {
      {{}, {}, {}, ""},
      {{}, "unknown", {}, ""},
      {"", "secret", {}, ""},
      {{},
       "secret",
       ids_["thread"],
       "object_ids: $thread bulk_loads { type: THREAD arg0: $thread }"},
      {ids_["chat"], "secret", ids_["chat"],
       "object_ids: $chat bulk_loads { type: THREAD arg0: $chat }"},
      {ids_["document"],
       {},
       ids_["document"],
       "object_ids: $document bulk_loads { type: THREAD arg0: $thread }"},
      {ids_["message"], "", ids_["message"],
       "object_ids: $message bulk_loads { type: THREAD arg0: $chat arg1: $message }"},
      {ids_["personal"],
       {},
       ids_["personal"],
       "object_ids: $personal bulk_loads { type: FOLDER arg0: $personal }"},
      {ids_["friend"], {}, ids_["friend"], "object_ids: $friend"},
      {ids_["unknown"], {}, ids_["unknown"], "object_ids: $unknown"},
      {"navigation:inbox", {}, "navigation:inbox", ""},
      {"s:", {}, "s:", "object_ids: 's:'"},
      {"x", {}, "x", "object_ids: 'x'"},
  };
  for (const auto& [object_id, secret_path, initial_id, more_loads] : kCases) {
    SCOPED_TRACE(object_id.value_or("null") + " " + secret_path.value_or("null"));
    const InitOptions options = Options(object_id, secret_path);
    // Goes by whether the field is set, since an unset id and an empty one read the same through
    // the getter.
    EXPECT_EQ(options.has_initial_object_id() ? Nullable(options.initial_object_id()) : Nullable(),
              initial_id);
    // The secret path is handed on whenever one was given, even if it led to no object.
    EXPECT_EQ(options.has_initial_object_secret_path(), secret_path.has_value());
    EXPECT_EQ(options.initial_object_secret_path(), secret_path.value_or(""));
    // The loads made for every window come first, followed by those of the row.
    ExpectRecord(options.seed_data_request(), R"(object_ids: $me
        bulk_loads { type: ALL_DOCUMENTS } bulk_loads { type: INBOX }
        bulk_loads { type: SIDEBAR arg0: $me } )" +
                                                  std::string(more_loads));
  }
}

}  // namespace
}  // namespace syncer::testing
