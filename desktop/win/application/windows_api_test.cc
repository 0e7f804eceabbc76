/*
 * Checks the HTTP client against a service in the same process, so that broken, stalled and
 * redirected answers can be produced at will. A test typically scripts a reply for a path, makes a
 * call through WindowsAPI or a bare HttpRequest, and compares the result, the status and the
 * sign-out reasons that reached the delegate. The server also records what it received, for tests
 * that look at headers and bodies. A scripted reply serves one request, then the path answers
 * normally again. Where calls must overlap, a held reply keeps one in flight until Release.
 */
#include "desktop/win/application/windows_api.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <future>
#include <thread>

#include "desktop/win/application/device_version.h"
#include "platform/gzip.h"
#include "syncer/app/delegate.h"
#include "syncer/app/service/http_request.h"
#include "syncer/core/base/log.h"
#include "testing/files.h"
#include "testing/service/loopback_service.h"
#include "testing/temp_directory.h"

namespace syncer {

// Stays outside the unnamed namespace below, because a friend declaration in another file could
// not name a class in there.
class HttpRequestPeer {
 public:
  static void Run(HttpRequest* request) { request->Run(); }
  // Must come before the request executes, or the answer is read under the old limit.
  static void Limit(HttpRequest* request, size_t size) { request->max_answer_size_ = size; }
};

namespace {

using proto::api::SignOutReason;
using testing::HttpServer;
using testing::LoopbackService;
using testing::ReadFile;
using testing::TempDirectory;

// Begins with the whole text of kInvalid, so the ending alone tells an expired token from an
// invalid one.
constexpr char kExpired[] = "OAuth token is invalid or expired (simple expiration)";
constexpr char kInvalid[] = "OAuth token is invalid or expired";
// Claims gzip for a body that is sent as given, whereas .gzip = true has the server do the
// compressing. Together they make a body that is compressed twice.
constexpr char kGzipped[] = "Content-Encoding: gzip\r\n";

class RecordingDelegate : public Delegate {
 public:
  void ApplyChanges(const Changes&) override {}
  void ClientShouldSignOut(proto::api::SignOutReason_Code reason) override {
    reasons.push_back(reason);
  }

  // Holds int rather than the enum, to compare directly with the lists in the table of cases.
  std::vector<int> reasons;
};

class WindowsAPITest : public ::testing::Test {
 protected:
  RecordingDelegate delegate_;
  LoopbackService service_;
  HttpServer& server_ = service_.server();
  // Takes the delegate and the URLs of the service, so it is declared after both: members are
  // built in this order and destroyed in reverse.
  WindowsAPI api_{&delegate_, service_.api_base_url(), "TOKEN", service_.cdn_base_url(), "agent"};
};

TEST_F(WindowsAPITest, Answers) {
  proto::api::SyncerResponse whole;
  // With no field set the message would serialise to no bytes, and a client that parsed nothing
  // would pass too.
  whole.set_more_data(true);
  const std::string body = whole.SerializeAsString();
  // A call succeeds only with status 200, a complete body and a message that parses: 204 fails,
  // and so does 200 with plain text. Status 0 stands for an answer that did not arrive whole or
  // could not be decoded, even if its status line said 200 or 401. Cutting 8 bytes off the gzip
  // removes just the trailer with checksum and length, so all data are there and the answer must
  // still fail. Sign-out needs both a 401 and the token text.
  const struct {
    const char* name;
    HttpServer::Reply reply;
    bool result;
    int status;
    std::vector<int> reasons;
  } kCases[] = {
      {"whole", {.body = body}, true, 200, {}},
      {"gzipped", {.body = body, .gzip = true}, true, 200, {}},
      {"gzip without its end",
       {.body = platform::Gzip(body).substr(0, platform::Gzip(body).size() - 8),
        .headers = kGzipped},
       false,
       0,
       {}},
      {"gzip without a byte", {.body = "", .headers = kGzipped}, false, 0, {}},
      {"gzipped twice",
       {.body = platform::Gzip(body), .gzip = true, .headers = kGzipped},
       false,
       0,
       {}},
      {"unknown encoding", {.body = body, .headers = "Content-Encoding: new\r\n"}, false, 0, {}},
      {"empty refusal", {.status = 503, .body = "", .headers = kGzipped}, false, 503, {}},
      {"gzipped refusal",
       {.status = 401, .body = kInvalid, .gzip = true},
       false,
       401,
       {SignOutReason::INVALID_TOKEN}},
      {"another success", {.status = 204, .body = ""}, false, 204, {}},
      {"expired token",
       {.status = 401, .body = kExpired},
       false,
       401,
       {SignOutReason::EXPIRED_TOKEN}},
      {"invalid token",
       {.status = 401, .body = kInvalid},
       false,
       401,
       {SignOutReason::INVALID_TOKEN}},
      {"other refusal", {.status = 500, .body = "(simple expiration)"}, false, 500, {}},
      {"unparsable", {.body = kInvalid}, false, 200, {}},
      {"moved", {.status = 302, .body = "", .headers = "Location: /\r\n"}, false, 302, {}},
      // What users wrote about tokens must not sign them out.
      {"cut off", {.body = kInvalid + std::string(100, ' '), .cut_off = true}, false, 0, {}},
      {"refusal cut off",
       {.status = 401, .body = kInvalid + std::string(100, ' '), .cut_off = true},
       false,
       0,
       {}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    // The delegate lives as long as the test, so reasons from the case before would otherwise
    // count here.
    delegate_.reasons.clear();
    server_.Script("/2/save-payloads", test.reply);
    proto::api::SyncerResponse response;
    // Neither an HTTP status nor the 0 of a failed exchange, so a call that leaves it unwritten
    // shows up.
    int status = -1;
    EXPECT_EQ(api_.SavePayloads({}, &response, &status), test.result);
    EXPECT_EQ(status, test.status);
    EXPECT_EQ(delegate_.reasons, test.reasons);
    // The content counts only where success is expected; a failed call promises nothing about the
    // response.
    EXPECT_TRUE(!test.result || response.more_data());
  }
}

TEST_F(WindowsAPITest, SendsItsOwnDeviceVersion) {
  proto::api::RecordMetricsRequest request;
  // A decoy: it must neither reach the service nor be overwritten in the caller's message.
  request.mutable_device_version()->set_version("caller's");
  request.add_metrics()->set_name("name");
  proto::api::GenericResponse response;
  ASSERT_TRUE(api_.RecordMetrics(request, &response));
  EXPECT_EQ(request.device_version().version(), "caller's");

  const HttpServer::Request sent = server_.Requests("/2/metrics").at(0);
  EXPECT_EQ(sent.method, "PUT");
  EXPECT_EQ(sent.headers.at("authorization"), "Bearer TOKEN");
  EXPECT_EQ(sent.headers.at("accept-encoding"), "gzip");
  EXPECT_EQ(sent.headers.at("user-agent"), "agent");
  // HTTP libraries commonly add such headers unasked, so their absence has to be checked.
  for (const char* name : {"content-type", "expect", "accept"}) {
    EXPECT_EQ(sent.headers.count(name), 0u) << name;
  }
  proto::api::RecordMetricsRequest received;
  ASSERT_TRUE(received.ParseFromString(sent.body));
  EXPECT_EQ(received.device_version().version(), "1.0");
  EXPECT_EQ(received.metrics(0).name(), "name");
}

// The threshold lies between 1024 and 1025 bytes, and a longer body is still sent plain unless the
// request asks for compression.
TEST_F(WindowsAPITest, CompressesLongUploadsOnRequest) {
  // Makes a request whose serialised form has the size.
  const auto make_request = [](size_t size, bool compress) {
    proto::api::SavePayloadsRequest request;
    request.set_compress_request(compress);
    // The client adds the device version before it sends, so its bytes must be part of the count.
    // They are measured on a copy, and the request itself goes out without them.
    proto::api::SavePayloadsRequest stamped = request;
    DeviceVersion::Instance()->GetDeviceVersion(stamped.mutable_device_version());
    // The string field costs 3 bytes besides its text: one for the tag, two for a length from 128
    // to 16383. If the stamped copy takes 25 bytes, 1025 - 25 - 3 = 997 letters bring the total to
    // 1025. The size must exceed that overhead, or the unsigned subtraction wraps around.
    request.set_client_sequence_id(std::string(size - stamped.ByteSizeLong() - 3, 'x'));
    return request;
  };
  const struct {
    size_t size;
    bool compress;
    bool compressed;
  } kCases[] = {{1024, true, false}, {1025, true, true}, {1025, false, false}};
  // The server keeps the requests of all cases in one list, so each case reads the next entry.
  size_t count = 0;
  for (const auto& test : kCases) {
    const auto request = make_request(test.size, test.compress);
    proto::api::SyncerResponse response;
    ASSERT_TRUE(api_.SavePayloads(request, &response, nullptr));
    const auto sent = server_.Requests("/2/save-payloads").at(count++);
    // Holds for the compressed case too, since the server records the body unpacked. Only the
    // header tells whether it travelled compressed.
    EXPECT_EQ(sent.body.size(), test.size);
    EXPECT_EQ(sent.headers.count("content-encoding") > 0, test.compressed);
  }
}

TEST_F(WindowsAPITest, StopCancelsAndRefuses) {
  server_.Script("/2/save-payloads", {.held = true});
  int status = -1;
  // The call blocks until it is cancelled, so it needs its own thread. It writes status by
  // reference, which may be read only after get() has returned.
  std::future<bool> call = std::async(std::launch::async, [&] {
    proto::api::SyncerResponse response;
    return api_.SavePayloads({}, &response, &status);
  });
  // Without this wait the stop could come first; the call would then be refused instead of
  // cancelled, and status would stay -1.
  server_.WaitForRequests("/2/save-payloads", 1);
  api_.StopAcceptingRequests();
  EXPECT_FALSE(call.get());  // though the service still holds its answer
  EXPECT_EQ(status, 0);

  proto::api::SyncerResponse response;
  status = -1;
  EXPECT_FALSE(api_.SavePayloads({}, &response, &status));
  // A refused call does not touch the status, while a cancelled one sets it to 0.
  EXPECT_EQ(status, -1);
  // The stop belongs to one object: a copy made afterwards accepts requests.
  EXPECT_TRUE(api_.Copy()->SavePayloads({}, &response, &status));
  EXPECT_EQ(status, 200);
  // The held request and the one from the copy; the refused call never reached the server.
  EXPECT_EQ(server_.Requests("/2/save-payloads").size(), 2u);

  api_.ResumeAcceptingRequests();
  EXPECT_TRUE(api_.SavePayloads({}, &response, nullptr));
  server_.Release();
  EXPECT_TRUE(delegate_.reasons.empty());
}

// Cancelling is final, even if a good answer comes in later. Calling Run directly fixes the order
// of events, so nothing depends on how threads are scheduled.
TEST_F(WindowsAPITest, CancelledRequestStaysFailed) {
  const auto request = HttpRequest::Create("GET", server_.url() + "/", "agent", "", "");
  request->Cancel();
  HttpRequestPeer::Run(request.get());  // its exchange still ends well, before anyone looks
  std::string body;
  int status = -1;
  EXPECT_FALSE(request->Execute(&body, &status));
  EXPECT_EQ(status, 0);
}

// Looks for crashes and deadlocks while 8 threads make 50 calls each. The results of these 400
// calls are ignored, as a stop may hit any of them.
TEST_F(WindowsAPITest, CallsFromManyThreadsWhileStopping) {
  std::atomic<bool> done = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      for (int calls = 0; calls < 50; ++calls) {
        proto::api::SyncerResponse response;
        api_.Partial({}, &response);
      }
    });
  }
  std::thread stopper([&] {
    while (!done) {
      api_.StopAcceptingRequests();
      api_.ResumeAcceptingRequests();
      std::this_thread::yield();
    }
  });
  for (std::thread& thread : threads) thread.join();
  // Set only after the callers are joined, so that stops keep coming as long as there are calls.
  // Each round of the stopper ends with a resume, which is why the last call must succeed.
  done = true;
  stopper.join();
  proto::api::SyncerResponse response;
  EXPECT_TRUE(api_.Partial({}, &response));
}

TEST_F(WindowsAPITest, BulkUrls) {
  WindowsAPI api(&delegate_, "https://api.example.com", "TOKEN", "", "agent");
  // The capital letter is deliberate: hosts are compared without regard to case.
  api.set_trusted_hosts({"api.example.com", "Bulk.example.com"});
  // A URL without a scheme gets https in front. The scheme counts only at the very start, so a
  // host that begins with "http." or a path that contains a scheme changes nothing. Trust needs
  // https and an exact host: the port is ignored, a name before "@" is not the host, and a trusted
  // name inside a longer one does not match.
  const struct {
    const char* url;
    const char* full_url;
    bool trusted;
  } kCases[] = {
      {"api.example.com/b", "https://api.example.com/b", true},
      {"API.example.com/b", "https://API.example.com/b", true},
      {"https://bulk.example.com:444/b", "https://bulk.example.com:444/b", true},
      {"HTTPS://api.example.com/b", "HTTPS://api.example.com/b", true},
      {"http://api.example.com/b", "http://api.example.com/b", false},
      {"http.example.com/b", "https://http.example.com/b", false},
      {"api.example.com/http://b", "https://api.example.com/http://b", true},
      {"evil.com/api.example.com", "https://evil.com/api.example.com", false},
      {"https://api.example.com@evil.com/b", "https://api.example.com@evil.com/b", false},
      {"https://api.example.com.evil.com", "https://api.example.com.evil.com", false},
      {"", "https://", false},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(WindowsAPI::BulkPayloadUrl(test.url), test.full_url);
    EXPECT_EQ(api.IsTrusted(test.full_url), test.trusted) << test.full_url;
  }
  // Without a list of trusted hosts, the bulk host is not trusted even over https.
  EXPECT_FALSE(WindowsAPI(&delegate_, "https://api.example.com", "TOKEN", "", "agent")
                   .IsTrusted("https://bulk.example.com/b"));
}

TEST_F(WindowsAPITest, DownloadsBulkPayloads) {
  Payload stored;
  stored.add_threads()->set_id("aaaAAAaaaaa");
  const std::string url = service_.AddBulkPayload(stored);
  Payload payload;
  EXPECT_TRUE(api_.DownloadBulkPayload(url, &payload));
  EXPECT_EQ(payload.threads(0).id(), "aaaAAAaaaaa");
  // This client was given no trusted hosts, so its token stays out of the download.
  EXPECT_EQ(server_.Requests("/bulk/0").at(0).headers.count("authorization"), 0u);

  server_.Script("/moved", {.status = 302, .body = "", .headers = "Location: /bulk/0\r\n"});
  EXPECT_TRUE(api_.DownloadBulkPayload(server_.url() + "/moved", &payload));

  // What a server answers without having seen the token says nothing about it.
  server_.Script("/bulk/0", {.status = 401, .body = kInvalid});
  EXPECT_FALSE(api_.DownloadBulkPayload(url, &payload));
  EXPECT_TRUE(delegate_.reasons.empty());
}

// A trusted host may send a download elsewhere, but not the token with it.
TEST_F(WindowsAPITest, RedirectsLeaveTheTokenBehind) {
  // A second server has its own port, which makes it another destination although it runs on the
  // same machine.
  HttpServer other([](const HttpServer::Request&, std::string*) { return 200; });
  server_.Script("/moved",
                 {.status = 302, .body = "", .headers = "Location: " + other.url() + "/\r\n"});
  std::string body;
  EXPECT_TRUE(HttpRequest::Create("GET", server_.url() + "/moved", "agent",
                                  "Authorization: Bearer TOKEN\r\n", "")
                  ->Execute(&body, nullptr));
  // Shows that the token was sent at all; without this, its absence after the redirect would prove
  // nothing.
  EXPECT_EQ(server_.Requests("/moved").at(0).headers.count("authorization"), 1u);
  EXPECT_EQ(other.Requests("/").at(0).headers.count("authorization"), 0u);
}

// The client reads refusals for reasons to sign out.
TEST_F(WindowsAPITest, ARefusalBehindARedirectHasNoText) {
  HttpServer other([](const HttpServer::Request&, std::string* body) {
    *body = kInvalid;
    return 401;
  });
  server_.Script("/moved",
                 {.status = 302, .body = "", .headers = "Location: " + other.url() + "/\r\n"});
  std::string body;
  int status = -1;
  EXPECT_FALSE(HttpRequest::Create("GET", server_.url() + "/moved", "agent", "", "")
                   ->Execute(&body, &status));
  // The status of the last server is passed on, but its text is dropped. The same 401 and text
  // straight from the service would sign the user out.
  EXPECT_EQ(status, 401);
  EXPECT_EQ(body, "");
}

TEST_F(WindowsAPITest, LimitsTheSizeOfAnAnswer) {
  constexpr size_t kLimit = 100000;
  // A run of equal letters shrinks far below the limit when compressed, so the gzip round passes
  // only if unpacked bytes are counted.
  for (const bool gzip : {false, true}) {
    for (const size_t size : {kLimit, kLimit + 1}) {
      SCOPED_TRACE(::testing::Message() << gzip << " " << size);
      server_.Script("/large", {.body = std::string(size, 'x'), .gzip = gzip});
      const auto request = HttpRequest::Create("GET", server_.url() + "/large", "agent", "", "");
      HttpRequestPeer::Limit(request.get(), kLimit);
      std::string body;
      int status = -1;
      request->Execute(&body, &status);
      // An answer of exactly the limit is accepted. One byte more fails the whole request, and no
      // partial body is left for the caller.
      EXPECT_EQ(status, size == kLimit ? 200 : 0);
      EXPECT_EQ(body.size(), size == kLimit ? size : 0);
    }
  }
}

TEST_F(WindowsAPITest, QuittingDoesNotWaitForAStalledService) {
  server_.Script("/2/partial", {.held = true});
  proto::api::SyncerResponse response;
  auto call = std::async(std::launch::async, [&] { return api_.Partial({}, &response); });
  server_.WaitForRequests("/2/partial", 1);
  // Runs beside the test, so that a wait that never ends becomes a failed expectation after 20
  // seconds.
  auto quit = std::async(std::launch::async, HttpRequest::WaitForWorkers);
  EXPECT_EQ(quit.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  // Comes before get(), which would otherwise hang if the workers were in fact waiting for the
  // answer.
  server_.Release();
  quit.get();
  EXPECT_FALSE(call.get());
  // Waiting for the workers is no shutdown for good: later calls start afresh.
  EXPECT_TRUE(api_.Partial({}, &response));
}

TEST_F(WindowsAPITest, LogsNoSecrets) {
  Payload payload;
  // Three kinds of failure, each with its own chance to log the URL: a payload the service does
  // not have, a URL without a host, and a port where nothing should be listening.
  EXPECT_FALSE(api_.DownloadBulkPayload(server_.url() + "/bulk/7?signature=SECRET", &payload));
  EXPECT_FALSE(api_.DownloadBulkPayload("http://:x/?signature=SECRET", &payload));
  EXPECT_FALSE(api_.DownloadBulkPayload("http://127.0.0.1:1/?signature=SECRET", &payload));
  google::protobuf::RepeatedPtrField<LogMessage> messages;
  Log::instance()->GetRecentMessages(&messages, 0);
  // With an empty log the loop below would pass without checking anything.
  EXPECT_GE(messages.size(), 5);
  for (const LogMessage& message : messages) {
    EXPECT_EQ(message.DebugString().find("SECRET"), std::string::npos) << message.DebugString();
    EXPECT_EQ(message.DebugString().find("TOKEN"), std::string::npos) << message.DebugString();
  }
}

TEST_F(WindowsAPITest, LimitsTheHostButNotThePath) {
  Payload payload;
  const std::string path = "/2/" + std::string(2000, 'p');
  EXPECT_TRUE(api_.DownloadBulkPayload(server_.url() + path, &payload));
  std::string body;
  int status = -1;
  // DNS names are shorter than 256 characters, so this host cannot exist. The request must fail in
  // the usual way, with status 0.
  EXPECT_FALSE(HttpRequest::Create("GET", "http://" + std::string(256, 'h') + "/", "agent", "", "")
                   ->Execute(&body, &status));
  EXPECT_EQ(status, 0);
}

TEST_F(WindowsAPITest, CdnFiles) {
  const TempDirectory directory;
  const std::string path = directory.path() + "/file";
  service_.AddFile("hash", "content");
  service_.AddFile("other", "other content");

  EXPECT_FALSE(api_.CdnDownloadHashToPath("unknown", path));
  server_.Script("/cdn/hash", {.cut_off = true});
  EXPECT_FALSE(api_.CdnDownloadHashToPath("hash", path));
  // Keeps the 10-byte gzip header and 4 bytes of data, so decoding starts well and then runs out
  // of input.
  server_.Script("/cdn/hash",
                 {.body = platform::Gzip("content").substr(0, 14), .headers = kGzipped});
  EXPECT_FALSE(api_.CdnDownloadHashToPath("hash", path));
  // None of the three failures may leave a file behind, neither the target nor a temporary one.
  EXPECT_TRUE(std::filesystem::is_empty(directory.path()));

  EXPECT_TRUE(api_.CdnDownloadHashToPath("hash", path));
  EXPECT_EQ(ReadFile(path), "content");
  EXPECT_EQ(server_.Requests("/cdn/hash").back().headers.count("authorization"), 0u);

  // The service does have this file; what stops the download is the file already at the path,
  // which keeps its content.
  EXPECT_FALSE(api_.CdnDownloadHashToPath("other", path));
  EXPECT_EQ(ReadFile(path), "content");
  EXPECT_FALSE(std::filesystem::exists(path + ".tmp"));
  // A missing parent directory is not created.
  EXPECT_FALSE(api_.CdnDownloadHashToPath("hash", directory.path() + "/none/file"));
}

}  // namespace
}  // namespace syncer
