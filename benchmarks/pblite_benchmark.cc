// Compares the text form with protobuf's binary form and with its JSON. What counts is the ratio of
// two times of one run: reading should take at most 3 times as long as binary, writing at most 7,
// and both at most a tenth of JSON's.

#include <benchmark/benchmark.h>
#include <google/protobuf/util/json_util.h>

#include <string>

#include "syncer.pb.h"

namespace {

using google::protobuf::util::JsonStringToMessage;
using google::protobuf::util::MessageToJsonString;

void FillSection(syncer::Section* section) {
  section->set_id("AbCAEAc5xYz");
  section->set_sequence(1530000000123456);
  section->set_thread_id("AbCAAAc5xYz");
  section->set_document_id("AbCAFAc5xYz");
  section->set_position("aGk7");
  section->set_style(proto::section::Section::TEXT_H1_STYLE);
  section->set_created_usec(1530000000000000);
  section->set_updated_usec(1530000000111111);
  section->set_author_id("AbCABAc5xYz");
  section->add_edited_by_user_ids("AbCABAc5xYz");
  section->add_edited_by_user_ids("XyZABAc5xYz");
  // Quotes, line breaks, tabs and characters outside ASCII, so that the text forms have to deal
  // with more than plain letters.
  section->mutable_content()->mutable_text()->set_text(
      "<b>Agenda</b> for \"Monday\":\n\t\xE2\x80\x93 budget &amp; travel\n\t\xE2\x80\x93 the "
      "caf\xC3\xA9");
  section->mutable_attributes()->set_indentation(1);
  section->mutable_attributes()->set_checked(true);
}

// A thread as the inbox shows it, with some 60 set fields.
syncer::Thread MakeThread() {
  syncer::Thread thread;
  thread.set_id("AbCAAAc5xYz");
  thread.set_sequence(1530000000123456);
  thread.set_root_id("AbCAAAc5xYz");
  thread.set_part_checksum(0x123456789ABCDEF0);
  // Quotes and a backslash, which a text form has to escape; the title appears again in the inbox
  // record.
  thread.set_title("Minutes of \"Monday\"\\Tuesday");
  thread.set_author_id("AbCABAc5xYz");
  thread.set_inbox_position(1530000000123456);
  thread.set_document_id("AbCAFAc5xYz");
  // Has the highest of 64 bits set and so needs the full unsigned range; a double couldn't hold it
  // exactly.
  thread.set_checksum(0xFEDCBA9876543210);
  thread.set_affinity(0.73125);
  thread.set_created_usec(1530000000000000);
  thread.set_updated_usec(1530000000111111);
  thread.set_unread_count(3);
  thread.set_starred(true);
  thread.set_view_mode(false);
  thread.set_member_id("AbCAGAc5xYz");
  thread.set_seen_message_sequence(1530000000111000);
  thread.set_last_overall_activity_usec(1530000000111111);
  // 0.5 and 0.25 are exact in binary and 0.1 isn't, so writers of decimals meet both kinds.
  for (const double affinity : {0.5, 0.25, 0.1}) {
    auto* user = thread.add_top_users();
    user->set_user_id("XyZABAc5xYz");
    user->set_affinity(affinity);
  }
  auto* workgroup = thread.add_workgroup_entities();
  workgroup->set_workgroup_id("AbCAHAc5xYz");
  workgroup->set_self_is_member(true);
  auto* link = thread.mutable_link_settings();
  link->set_created_usec(1530000000000000);
  link->set_secret_path("kJh7Gf6Ds5Aq");
  link->set_allow_guests(false);
  link->mutable_view_settings()->set_show_conversation(true);
  auto* record = thread.mutable_inbox_record();
  record->set_effective_title(thread.title());
  record->add_snippet_picture_user_ids("AbCABAc5xYz");
  record->set_read_state(syncer::Thread::UNREAD);
  record->set_last_activity_usec(1530000000111111);
  record->add_read_user_ids("AbCABAc5xYz");
  record->add_read_user_ids("XyZABAc5xYz");
  FillSection(record->mutable_snippet_section());
  return thread;
}

// Made before main and only read after that, so all six benchmarks work on the same content and
// none times the making.
const syncer::Thread kThread = MakeThread();

void WriteBinary(benchmark::State& state) {
  // Outside the loop, so later passes can write into memory that the string already has.
  std::string data;
  // DoNotOptimize keeps the compiler from dropping a call whose result nobody uses.
  for (auto _ : state) benchmark::DoNotOptimize(kThread.SerializePartialToString(&data));
}
BENCHMARK(WriteBinary);

void WritePbLite(benchmark::State& state) {
  std::string text;
  for (auto _ : state) benchmark::DoNotOptimize(kThread.SerializePartialToPbLiteString(&text));
}
BENCHMARK(WritePbLite);

void WriteJson(benchmark::State& state) {
  for (auto _ : state) {
    // A new string each time, so growing it is part of what is measured here, unlike in the two
    // above.
    std::string text;
    benchmark::DoNotOptimize(MessageToJsonString(kThread, &text));
  }
}
BENCHMARK(WriteJson);

void ReadBinary(benchmark::State& state) {
  // Written once before the loop, so only reading is timed. The message is new in each pass:
  // nothing is left from the one before, and making and destroying it count too.
  const std::string data = kThread.SerializePartialAsString();
  for (auto _ : state) {
    syncer::Thread thread;
    benchmark::DoNotOptimize(thread.ParsePartialFromString(data));
  }
}
BENCHMARK(ReadBinary);

void ReadPbLite(benchmark::State& state) {
  std::string text;
  // Each reader gets the text of its own form, made from the same thread.
  kThread.SerializePartialToPbLiteString(&text);
  for (auto _ : state) {
    syncer::Thread thread;
    benchmark::DoNotOptimize(thread.ParsePartialFromPbLiteString(text));
  }
}
BENCHMARK(ReadPbLite);

void ReadJson(benchmark::State& state) {
  std::string text;
  // After SkipWithError the loop doesn't run, so a failed conversion reports an error and not the
  // time of reading an empty or broken text.
  if (!MessageToJsonString(kThread, &text).ok()) state.SkipWithError("no JSON");
  for (auto _ : state) {
    syncer::Thread thread;
    benchmark::DoNotOptimize(JsonStringToMessage(text, &thread));
  }
}
BENCHMARK(ReadJson);

}  // namespace

BENCHMARK_MAIN();
