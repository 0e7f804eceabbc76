/*
 * Runs the backlog loop against a loopback service, with a settable clock and a disk that can be
 * made to fail. A table of scripted answers checks the delay each pass leaves behind; after that,
 * two more passes show that the position reached by one answer goes into the next request.
 */
#include "syncer/app/loops/backlog_loop.h"

#include <gtest/gtest.h>

#include "testing/from_text.h"
#include "testing/loop_peer.h"
#include "testing/settable_clock.h"
#include "testing/test_engine.h"

namespace syncer::testing {
namespace {

constexpr char kPath[] = "/2/backlog";

TEST(BacklogLoopTest, RunsAsOftenAsTheServiceAsks) {
  const SettableClock clock;
  LoopbackService service;
  TestEngine engine(&service);
  BacklogLoop loop(engine.api.get(), engine.database.database.get(), &engine.host);
  loop.Start();
  // The last case names an interval of 0, so a delay of 60 can only come from the branch for an
  // answer that could not be applied.
  const struct {
    const char* name;
    HttpServer::Reply reply;
    bool disk_fails;
    int delay;
  } kCases[] = {
      {"asked for", {.body = "payloads { next_backlog_ms: 30999 }"}, false, 30},
      {"not asked for", {.body = "payloads { }"}, false, 60},
      {"negative", {.body = "payloads { next_backlog_ms: -1000 }"}, false, 60},
      {"no answer", {.status = 0}, false, 60},
      {"not applied",
       {.body = "payloads { next_backlog_ms: 0 threads { id: 'AAAAA000001' } }"},
       true,
       60},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    HttpServer::Reply reply = test.reply;
    if (reply.body) {
      reply.body = FromText<proto::api::SyncerResponse>(*reply.body).SerializePartialAsString();
    }
    service.server().Script(kPath, reply);
    engine.disk_fails = test.disk_fails;
    EXPECT_EQ(LoopPeer::RunPass(&loop), test.delay);
  }
  engine.disk_fails = false;

  // Each answer says where the next request goes on.
  service.Put(FromText<Payload>("threads { id: 'AAAAA000001' }"));
  LoopPeer::RunPass(&loop);
  EXPECT_TRUE(engine.database->HasObject("AAAAA000001", false));
  // The first of these passes stores the thread and how far the backlog got; only the request of
  // this second one can show that position.
  LoopPeer::RunPass(&loop);
  proto::api::BacklogRequest request;
  request.ParseFromString(service.server().Requests(kPath).back().body);
  EXPECT_GT(request.backlog_updated_usec(), 0);
}

}  // namespace
}  // namespace syncer::testing
