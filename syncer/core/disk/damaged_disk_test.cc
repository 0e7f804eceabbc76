// The replica on a disk that is full, or whose files are damaged. Real files throughout: a failure
// that is only pretended leaves no torn record behind.

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <random>

#include "syncer/app/loops/backlog_loop.h"
#include "syncer/app/loops/checksum_loop.h"
#include "syncer/core/disk/checking_env.h"
#include "syncer/core/disk/repair.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/preferences.h"
#include "syncer/core/store/records.h"
#include "testing/files.h"
#include "testing/from_text.h"
#include "testing/loop_peer.h"
#include "testing/sample_account.h"
#include "testing/settable_clock.h"
#include "testing/signed_in_user.h"
#include "testing/test_engine.h"

namespace syncer::testing {
namespace {

namespace fs = std::filesystem;

using Records = std::map<std::string, std::string>;

// While it lives no file of this process grows beyond the size: also not the one that the test's
// output may go to, so expect nothing meanwhile.
class FullDisk {
 public:
  // With SIGXFSZ ignored, a write beyond the limit fails with an error instead of killing the
  // process. Only the soft limit is lowered: an unprivileged process could not raise the hard one
  // again.
  explicit FullDisk(rlim_t size) : handler_(std::signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit limit = {size, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  // The limit goes before the streams are cleared. A failed write leaves an error flag on stderr
  // and std::cerr, and std::cerr would drop all later output while it is set.
  ~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &before_);
    std::signal(SIGXFSZ, handler_);
    std::clearerr(stderr);
    std::cerr.clear();
  }

 private:
  void (*const handler_)(int);
  rlimit before_;
};

// Flips one bit in place and keeps the size: 'a' (0x61) becomes 'e' (0x65). A second call at the
// same offset restores the byte, which OnlyASuspectStoreIsChecked relies on. The seekp is needed,
// as a file stream must be repositioned between a read and a write.
void FlipBit(const fs::path& path, uintmax_t offset) {
  std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
  const int byte = file.seekg(offset).get();
  file.seekp(offset).put(static_cast<char>(byte ^ 4));
}

// The largest file of a kind.
fs::path LargestFile(const std::string& directory, const std::string& extension) {
  // Stays empty if no file has the extension; fs::file_size of the result would then throw.
  fs::path found;
  for (const auto& file : fs::directory_iterator(directory)) {
    if (file.path().extension() != extension) continue;
    if (found.empty() || file.file_size() > fs::file_size(found)) found = file.path();
  }
  return found;
}

// Hits the first occurrence only. The ASSERT leaves this helper, not the test that called it, so
// the test goes on with an undamaged file but is marked as failed.
void FlipBitIn(const std::string& text, const fs::path& path) {
  const size_t offset = ReadFile(path).find(text);
  ASSERT_NE(offset, std::string::npos);
  FlipBit(path, offset);
}

void RunChecksumLoop(TestEngine* engine) {
  ChecksumLoop loop(engine->api.get(), engine->database.database.get(), &engine->host,
                    engine->application->metrics());
  loop.Start();
  LoopPeer::RunPass(&loop);
}

// The same number gives the same thread within a run, so CountUnsent can rebuild what was written
// and compare. Number 15 has the id temp:A:1000015 and the inbox position 16; the title is ten
// hashes in a row, long enough to be found in a file.
Thread UnsentThread(int number) {
  Thread thread;
  thread.set_id("temp:A:" + std::to_string(1000000 + number));
  thread.set_inbox_position(number + 1);
  // Hardly compressible.
  for (int i = 0; i < 10; ++i) {
    *thread.mutable_title() += std::to_string(std::hash<std::string>()(thread.id() + char(i)));
  }
  MarkAllFields(&thread);
  return thread;
}

// The tests write numbered threads with Edit, harm or block the files of the closed store, open it
// again and count what is left with CountUnsent. TryOpen shows how a start ended; database_ is the
// store that the test goes on with.
class DamagedDiskTest : public ::testing::Test {
 protected:
  // False means that the write was refused. The tests on a full disk count the true ones as
  // confirmed.
  bool Edit(int number) {
    Changes changes(Changes::kServiceAnswer);
    return database_->Write(UnsentThread(number), &changes);
  }
  // The end is exclusive: Edit(0, 300) writes the threads 0 to 299.
  void Edit(int begin, int end) {
    for (int i = begin; i < end; ++i) ASSERT_TRUE(Edit(i));
  }

  // The threads that would be uploaded; each must be as it was written.
  int CountUnsent() {
    proto::api::SavePayloadsRequest request;
    Changes changes(Changes::kLocalStep);
    database_->FillSavePayloadsRequest(&request, &changes);
    for (const Thread& thread : request.payloads().threads()) {
      // The position leads back to the number. A lost thread only lowers the count, while a
      // changed one fails here.
      EXPECT_EQ(thread.title(), UnsentThread(thread.inbox_position() - 1).title());
    }
    return request.payloads().threads_size();
  }

  // Opens the closed store for a moment.
  bool TryOpen() {
    // Set beforehand, so that NotFound afterwards means that no repair was tried, and ok that one
    // succeeded. The temporary Database is gone when the function returns, so the store is free
    // for the next start.
    repair_status_ = leveldb::Status::NotFound("no repair");
    return Database().Open(database_.user_id, database_.directory.path(), "", false, true,
                           &open_status_, &repair_status_);
  }

  fs::path File(const std::string& extension) const {
    return LargestFile(database_.path(), extension);
  }

  // What each of the store's files holds, but for leveldb's diary.
  Records Files() const {
    Records files;
    for (const auto& file : fs::recursive_directory_iterator(database_.path())) {
      // The stem covers LOG and LOG.old, which change with each start. The write-ahead logs, such
      // as 000003.log, have other stems and are compared.
      if (file.is_regular_file() && file.path().stem() != "LOG") {
        files[file.path()] = ReadFile(file.path());
      }
    }
    return files;
  }

  // Holds what the scan reached: at a damaged block it ends early, without a failure here. An
  // empty prefix reads the whole store.
  Records Read(const std::string& prefix) {
    Records records;
    ScanPrefix(database_.db, prefix, [&](const leveldb::Slice& key, const leveldb::Slice& value) {
      records[key.ToString()] = value.ToString();
      return true;
    });
    return records;
  }

  // Leaves all in one table.
  void CloseCompacted() {
    // Null for both ends means the whole range of keys. File(".ldb") then names the table that
    // holds the records.
    database_.db->CompactRange(nullptr, nullptr);
    database_.Close();
  }

  // CURRENT names the manifest, which lists the live tables. Without it leveldb can't open the
  // store, so this is the way to force a repair while tables and logs are sound. The store is
  // closed first, so that nothing writes to it meanwhile.
  void LoseCurrentFile() {
    database_.Close();
    ASSERT_TRUE(fs::remove(database_.path() + "/CURRENT"));
  }

  SettableClock clock_;
  TestDatabase database_;
  leveldb::Status open_status_;
  leveldb::Status repair_status_;
};

TEST_F(DamagedDiskTest, EditsAfterAFullDiskLast) {
  int confirmed = 0;
  {
    // Leaves about 50000 bytes for the log. The loop ends at the first refused edit, whose number
    // is not counted and is used again.
    const FullDisk full(fs::file_size(File(".log")) + 50000);
    while (Edit(confirmed)) ++confirmed;
  }
  {
    // The user goes on typing before there is room again.
    const FullDisk full(100);
    for (int i = 0; i < 20; ++i) confirmed += Edit(confirmed);
  }
  // Starts at the first number that was not confirmed, so the numbers have no gap. If the record
  // torn by the full disk hid those that follow it in the log, the count below would fall short.
  Edit(confirmed, confirmed + 1000);
  database_.Restart();
  EXPECT_EQ(CountUnsent(), confirmed + 1000);
}

TEST_F(DamagedDiskTest, AStartOnAFullDiskFailsAndLosesNothing) {
  Edit(0, 100);
  database_.Close();
  // The temporary FullDisk lives until the end of the whole expression, so TryOpen runs under the
  // limit, and it is lifted before gtest prints anything.
  EXPECT_FALSE((FullDisk(2000), TryOpen()));
  EXPECT_TRUE(open_status_.IsIOError());
  // A full disk is not damage: the start must give up without trying a repair.
  EXPECT_TRUE(repair_status_.IsNotFound());
  database_.Restart();
  EXPECT_EQ(CountUnsent(), 100);
}

TEST_F(DamagedDiskTest, ARepairIsBegunOnlyWithRoomForAllOfIt) {
  Edit(0, 3000);
  // The restart moves the first 3000 edits from the log to a table. The next 20 stay in the new
  // log, so the repair has both kinds of file to take in.
  database_.Restart();
  Edit(3000, 3020);
  LoseCurrentFile();
  const Records before = Files();
  // Twice the table and the log, and 8 MiB on top. With a table of 1000000 bytes and a log of
  // 10000 that is 2020000 + 8388608 = 10408608.
  const uintmax_t needed =
      2 * (fs::file_size(File(".ldb")) + fs::file_size(File(".log"))) + (8 << 20);
  // From no room at all to one byte too few. The limit holds for the size of a single file, not
  // for the sum of them.
  for (const uintmax_t room : {uintmax_t{0}, needed / 2, needed - 1}) {
    SCOPED_TRACE(room);
    EXPECT_FALSE((FullDisk(room), TryOpen()));
    EXPECT_TRUE(open_status_.IsIOError()) << "so that the host doesn't wipe";
    EXPECT_TRUE(Files() == before);
  }
  EXPECT_TRUE((FullDisk(needed + 100000), TryOpen()));
  // leveldb's repair moves the files it has replaced to this directory; none of it may stay
  // behind.
  EXPECT_FALSE(fs::exists(database_.path() + "/lost"));
  database_.Restart();
  EXPECT_EQ(CountUnsent(), 3020);
}

// Somebody else may take the room that was there when it began.
TEST_F(DamagedDiskTest, ARepairThatRunsOutOfRoomIsUndone) {
  Edit(0, 300);
  database_.Restart();
  Edit(300, 320);
  LoseCurrentFile();
  const uintmax_t table_size = fs::file_size(File(".ldb"));
  // A table with a damaged block has to be copied without it, so the repair writes a second large
  // file after the log's table.
  FlipBit(File(".ldb"), table_size / 2);
  const Records before = Files();

  CheckingEnv env([] {});
  leveldb::Options options;
  options.env = &env;
  // From no room for the log's table to none for the last bytes of the damaged table's copy.
  uintmax_t room = 0;
  // Each round gives 1000 bytes more, so the repair runs out of room at ever later steps. After
  // each failure the files must be the same as before, byte for byte, or the next round would
  // begin from a half repaired store.
  while (!(FullDisk(room), RepairOrLeave(database_.path(), options)).ok()) {
    ASSERT_TRUE(Files() == before) << room;
    room += 1000;
    ASSERT_LT(room, 2 * table_size);
  }
  // Shows that the loop went through failures in the table's copy, and not just in the small table
  // of the log.
  EXPECT_GT(room, table_size / 2);
  // A marker left by a repair that is over must not keep the store from opening. Unlike in the
  // next test, nobody has the store open here.
  WriteFile(database_.path() + "/REPAIRING", "");
  database_.Restart();
  // 320 were written, and the damaged block takes some with it.
  EXPECT_GT(CountUnsent(), 290);
}

TEST_F(DamagedDiskTest, AStoreThatAnotherIsRepairingIsNotCalledCorrupt) {
  // The fixture still has the store open, so TryOpen meets both the marker and a store in use.
  WriteFile(database_.path() + "/REPAIRING", "");
  EXPECT_FALSE(TryOpen());
  EXPECT_TRUE(open_status_.IsIOError());
}

TEST_F(DamagedDiskTest, APassingReadErrorLosesNothing) {
  // What is wrong besides the obstacle: nothing, a lost CURRENT that calls for a repair, or a
  // damaged log before the blocked one.
  enum Damage { kNone, kCurrentFile, kEarlierLog };
  // A link to itself can't be opened or measured. A directory can be opened, but not read.
  enum Obstacle { kLink, kDirectory };
  const std::tuple<Damage, const char*, Obstacle> cases[] = {
      {kNone, ".log", kLink},
      {kNone, ".log", kDirectory},
      {kCurrentFile, ".log", kLink},
      {kCurrentFile, ".log", kDirectory},
      {kCurrentFile, ".ldb", kLink},
      {kEarlierLog, ".log", kLink},
      {kEarlierLog, ".log", kDirectory},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    const auto [damage, extension, obstacle] = test;
    database_.Close();
    fs::remove_all(database_.path());
    database_.Restart();
    Edit(0, 10);
    // Threads 0 to 9 go to a table, and 10 to 19 stay in the log. Each case thus has something to
    // lose in either file.
    database_.Restart();
    Edit(10, 20);
    database_.Close();
    fs::path file = File(extension);
    if (damage == kCurrentFile) LoseCurrentFile();
    if (damage == kEarlierLog) {
      // The store's own log becomes the earlier one and is damaged at its first byte, in the
      // checksum of its first record. Its sound copy gets a higher number and then the obstacle.
      // All 20 can come back only if the copy is still read after the failed start.
      const fs::path earlier = std::exchange(file, database_.path() + "/000100.log");
      fs::copy(earlier, file);
      FlipBit(earlier, 0);
    }
    const fs::path aside = database_.directory.path() + "/aside";
    // The content stays whole and only its name is blocked. Once it is back, a start that has
    // changed or dropped anything because of the error shows up in the count.
    fs::rename(file, aside);
    if (obstacle == kLink) fs::create_symlink(file, file);
    if (obstacle == kDirectory) fs::create_directory(file);
    // The look for room would meet the obstacle first.
    if (damage == kCurrentFile) {
      EXPECT_TRUE(RepairOrLeave(database_.path(), leveldb::Options()).IsIOError());
    }
    EXPECT_FALSE(TryOpen());
    if (damage != kCurrentFile) {
      EXPECT_TRUE(open_status_.IsIOError());
    }

    fs::remove(file);
    fs::rename(aside, file);
    database_.Restart();
    EXPECT_EQ(CountUnsent(), 20);
  }
}

TEST_F(DamagedDiskTest, AStoreWhoseCurrentFileCannotBeSeenIsNotMadeAnew) {
  Edit(0, 10);
  database_.Restart();
  database_.Close();
  const std::string current = database_.path() + "/CURRENT";
  const std::string content = ReadFile(current);
  fs::remove(current);
  // Opening this fails with too many links, not with "no such file". Taken for a missing file, it
  // would let the start create an empty store over the ten edits.
  fs::create_symlink(current, current);
  EXPECT_FALSE(TryOpen());
  fs::remove(current);
  WriteFile(current, content);
  database_.Restart();
  EXPECT_EQ(CountUnsent(), 10);
}

TEST_F(DamagedDiskTest, AStoreWithoutItsCurrentFileIsRepaired) {
  Edit(0, 10);
  // Puts the first ten in a table, so that the repair must gather from a table and a log.
  database_.Restart();
  Edit(10, 20);
  LoseCurrentFile();
  EXPECT_TRUE(TryOpen());
  EXPECT_TRUE(repair_status_.ok());
  EXPECT_TRUE(TryOpen());
  EXPECT_TRUE(repair_status_.IsNotFound()) << "once is enough";
  database_.Restart();
  EXPECT_EQ(CountUnsent(), 20);
}

TEST_F(DamagedDiskTest, ADamagedLogIsNotReplayed) {
  Edit(0, 20);
  database_.Close();
  // The edits lie in the log in the order of their numbers. The threads 0 to 14 come before the
  // damage and are kept; 15 is hit, and 16 to 19 are given up with it, which makes 15.
  FlipBitIn(UnsentThread(15).title(), File(".log"));
  database_.Restart();
  EXPECT_EQ(CountUnsent(), 15);
}

TEST_F(DamagedDiskTest, ALogThatStaysIsNotSalvaged) {
  struct KeepingEnv : leveldb::EnvWrapper {
    using EnvWrapper::EnvWrapper;
    // All else goes to the real files, so the salvage gets as far as removing the log. It must
    // report that this failed and not go on.
    leveldb::Status RemoveFile(const std::string& name) override {
      return leveldb::Status::IOError(name);
    }
  } env(leveldb::Env::Default());
  leveldb::Options options;
  options.env = &env;
  database_.Close();
  EXPECT_TRUE(SalvageLogs(database_.path(), options).IsIOError()) << "a repair would replay it";
}

TEST_F(DamagedDiskTest, ATornLogIsSoundAndOneThatEndsInZerosIsNot) {
  for (const bool zeros : {false, true}) {
    database_.Restart();
    Edit(0, 300);
    database_.Close();
    const fs::path log = File(".log");
    const uintmax_t size = fs::file_size(log);
    // Cuts inside the record of thread 200, as a kill during a write would. The 200 before it, 0
    // to 199, are whole.
    fs::resize_file(log, ReadFile(log).find(UnsentThread(200).title()));
    // Growing the file fills it with zeros up to its old size. Such an end needs a repair, while a
    // merely torn one is the normal trace of a crash and needs none.
    if (zeros) fs::resize_file(log, size);
    EXPECT_TRUE(TryOpen());
    EXPECT_EQ(repair_status_.ok(), zeros);
    EXPECT_TRUE(TryOpen());
    EXPECT_TRUE(open_status_.ok());
    database_.Restart();
    // The second round writes the same ids over the first, so the count is 200 again.
    EXPECT_EQ(CountUnsent(), 200);
  }
}

TEST_F(DamagedDiskTest, AnEditThatOnlyLostItsMarkerGoesUp) {
  Edit(0, 300);
  CloseCompacted();
  FlipBit(File(".ldb"), 100);  // the markers come first
  database_.Open();
  // The unsent threads are found by their markers, and the scan for these ends at the damaged
  // first block. The threads themselves are untouched.
  ASSERT_EQ(CountUnsent(), 0);
  // The count has met the damage, so this start repairs the store and sets the markers anew from
  // the threads.
  database_.Restart();
  EXPECT_EQ(CountUnsent(), 300);
}

TEST_F(DamagedDiskTest, NoFlippedBitGivesAWrongAnswer) {
  Edit(0, 40);
  const Records written = Read("");
  CloseCompacted();
  const fs::path table = File(".ldb");
  const uintmax_t size = fs::file_size(table);
  const TempDirectory copy;
  fs::copy(database_.path(), copy.path());
  // The filter, the index and the footer lie at the end.
  for (uintmax_t back = 1; back < size; back += 5 + back / 5) {
    // The distance from the end takes the values 1, 6, 12, 19, 27, 37, 49 and so on. The steps
    // widen, so the 48 bytes of the footer are hit six times and the data blocks more sparsely.
    SCOPED_TRACE(back);
    database_.Close();
    fs::remove_all(database_.path());
    fs::copy(copy.path(), database_.path());
    FlipBit(table, size - back);
    database_.Open();
    // A compaction must not pass the damage off as sound.
    ASSERT_TRUE(database_.db->Put(leveldb::WriteOptions(), "key", "").ok());
    database_.db->CompactRange(nullptr, nullptr);
    for (const auto& [key, value] : written) {
      std::string read;
      const leveldb::Status status = database_.db->Get(leveldb::ReadOptions(), key, &read);
      // A read may fail, but must not give another value, nor NotFound: that would tell the caller
      // that the record never existed.
      ASSERT_TRUE(status.ok() ? read == value : !status.IsNotFound()) << key;
    }
    database_.Restart();
    EXPECT_TRUE(Edit(100));
    // How many threads survive depends on the block that was hit, so there is no fixed number.
    // Each one that is left must still go up, the new thread 100 among them.
    EXPECT_EQ(CountUnsent(), static_cast<int>(Read(kObjectPrefix).size()));
  }
}

TEST_F(DamagedDiskTest, AScanEndsAtTheDamage) {
  Edit(0, 300);
  const Records threads = Read(kObjectPrefix);
  CloseCompacted();
  FlipBit(File(".ldb"), fs::file_size(File(".ldb")) / 2);
  database_.Open();
  const Records seen = Read(kObjectPrefix);
  EXPECT_LT(seen.size(), threads.size());
  // What was seen is the unbroken beginning of the full list: the scan may stop, but not skip a
  // block and go on behind it.
  EXPECT_TRUE(std::equal(seen.begin(), seen.end(), threads.begin()));
}

TEST_F(DamagedDiskTest, OnlyASuspectStoreIsChecked) {
  Edit(0, 300);
  CloseCompacted();
  const fs::path table = File(".ldb");
  const uintmax_t middle = fs::file_size(table) / 2;
  FlipBit(table, middle);
  // Opening doesn't read the middle of the table, so the damage goes unnoticed and the store is
  // not suspect.
  EXPECT_TRUE(TryOpen());
  EXPECT_TRUE(open_status_.ok()) << "nothing has read it yet";

  // A read fails, but the disk gives the right bytes the next time.
  database_.Open();
  // Reads the damaged block, which makes the store suspect for the next start.
  EXPECT_FALSE(database_->VerifyChecksums(nullptr, ""));
  database_.Close();
  // The second flip undoes the first. The next start checks the whole store, finds it sound and
  // drops the suspicion, so the third flip goes unnoticed again.
  FlipBit(table, middle);
  EXPECT_TRUE(TryOpen());
  EXPECT_TRUE(open_status_.ok());
  FlipBit(table, middle);
  EXPECT_TRUE(TryOpen());
  EXPECT_TRUE(open_status_.ok()) << "it was found sound";
}

TEST_F(DamagedDiskTest, ARepairWorksOutWhatIsDerived) {
  const std::string thread = TestId(proto::id::THREAD, 1);
  const std::string row = TestId(proto::id::SECTION, 1);
  // Writes straight to leveldb, past the code that keeps lists, markers and sums in step with the
  // records.
  const auto put = [&](const std::string& key, const std::string& value) {
    ASSERT_TRUE(database_.db->Put(leveldb::WriteOptions(), key, value).ok());
  };
  database_.Store(FromText<syncer::Message>("id: '" + TestId(proto::id::MESSAGE, 1) +
                                            "' sequence: 2 part_checksum: 2 root_id: '" + thread +
                                            "'"));
  database_.Store(
      FromText<Thread>("id: '" + thread + "' sequence: 1 part_checksum: 1 is_guest: true"));
  Edit(0, 2);
  Changes changes(Changes::kLocalStep);
  ASSERT_TRUE(database_->storage()->SaveLocalDocumentSnapshot("document", {}, "", &changes));
  // Lists and markers as the normal writes made them; the repair must arrive at the same ones.
  const Records lists = Read(kIndexPrefix);
  const Records markers = Read(kDirtyPrefix);

  leveldb::WriteBatch batch;
  for (const char* const lost :
       {kIndexPrefix, kDirtyPrefix, kPreferencePrefix, "checksum/group/"}) {
    ASSERT_TRUE(DeleteRecords(database_.db, lost, &batch).ok());
  }
  ASSERT_TRUE(database_.db->Write(leveldb::WriteOptions(), &batch).ok());
  // A chunk with a dirty cell but without its marker, which the repair has to add.
  put(ChunkKey(thread, row),
      FromText<CellChunk>("thread_id: '" + thread + "' rows { row_id: '" + row +
                          "' cells { cell_section { id: 's:" + row +
                          ";COLUMN' sequence: 1 part_checksum: 4 dirty: 7 } } }")
          .SerializeAsString());
  // The copy from before its first upload is back.
  put(ObjectKey(UnsentThread(9).id()), UnsentThread(9).SerializeAsString());
  put(DirtyKey(UnsentThread(9).id()), "");
  // Ties the temporary id to a real one, which shows that the copy is outdated. Its marker must
  // go, or the thread would be uploaded a second time.
  put(TempIdKey(UnsentThread(9).id()), thread);
  // So are those of a row, from before it and from before its thread had a real id.
  const std::string temp_row = "temp:Crow0000";
  put(TempIdKey(temp_row), row);
  // Two stale copies of the chunk: one under the row's temporary id, one under the thread's. With
  // the real one there are three chunks, and one may be left.
  for (const auto& [thread_id, row_id] :
       {std::pair(thread, temp_row), std::pair(UnsentThread(9).id(), row)}) {
    put(ChunkKey(thread_id, row_id), *database_.Get(ChunkKey(thread, row)));
    put(DirtyChunkKey(thread_id, row_id), "");
  }
  LoseCurrentFile();

  database_.Open();
  EXPECT_EQ(Read(kChunkPrefix).size(), 1u);
  EXPECT_EQ(Read(kDirtyChunkPrefix).size(), 1u);
  EXPECT_TRUE(database_->VerifyChecksums(nullptr, ""));
  EXPECT_EQ(Read(kIndexPrefix), lists);
  EXPECT_EQ(Read(kDirtyPrefix), markers);
  EXPECT_TRUE(database_.Get(DirtyChunkKey(thread, row)));
  ASSERT_TRUE(database_.Start());
  // The local snapshot must outlive both the repair and the start.
  EXPECT_EQ(Read(kSnapshotPrefix).size(), 1u);
}

TEST_F(DamagedDiskTest, ARepairedStoreGivesTheNewestValue) {
  const auto put = [&](const std::string& value) {
    ASSERT_TRUE(database_->preferences()->Set("name", value));
    // The restart moves the value from the log to a table of its own, so that old and new end up
    // in two tables.
    database_.Restart();
  };
  database_.db->CompactRange(nullptr, nullptr);
  put("old");
  const auto newest = [&] {
    fs::path found;
    for (const auto& file : fs::directory_iterator(database_.path())) {
      // The names are numbers padded with zeros, so the greatest path is the table with the
      // highest number.
      if (file.path().extension() == ".ldb") found = std::max(found, file.path());
    }
    return found;
  };
  const fs::path old_table = newest();
  put("new");
  LoseCurrentFile();
  // As if a compaction had written it last.
  fs::rename(old_table, database_.path() + "/000999.ldb");
  database_.Open();
  EXPECT_EQ(database_->preferences()->Get("name"), "new");
}

TEST(DamagedTableTest, TheServiceBringsBackWhatWent) {
  const std::function<void(const fs::path&, uintmax_t)> damages[] = {
      [](const fs::path& table, uintmax_t size) { FlipBit(table, size / 10); },
      [](const fs::path& table, uintmax_t size) { FlipBit(table, size * 3 / 4); },
      [](const fs::path& table, uintmax_t size) { fs::resize_file(table, size / 2); },
      [](const fs::path& table, uintmax_t) { fs::resize_file(table, 0); },
      [](const fs::path& table, uintmax_t) { fs::remove(table); },
  };
  SettableClock clock;
  LoopbackService service;
  const auto account = service.Put(SampleAccount(600, Origin::kService));
  for (const auto& damage : damages) {
    SCOPED_TRACE(&damage - damages);
    TestEngine engine(&service);
    TestDatabase& database = engine.database;
    const auto describe = [&] {
      Records records;
      ScanPrefix(database.db, "", [&](const leveldb::Slice& key, const leveldb::Slice& value) {
        if (key.starts_with(kObjectPrefix) || key.starts_with(kIndexPrefix)) {
          records[key.ToString()] = value.ToString();
        }
        return true;
      });
      return records;
    };
    ASSERT_TRUE(engine.application->UpdateFromNetwork(account, Source::PARTIAL));
    const Records synced = describe();
    database.db->CompactRange(nullptr, nullptr);
    // The application goes before the database that it works on.
    engine.application.reset();
    database.Close();
    for (const auto& file : fs::directory_iterator(database.path())) {
      if (file.path().extension() == ".ldb") damage(file.path(), file.file_size());
    }

    engine.Restart();
    // Reads all objects and lists, so that damage in their blocks is noticed and the restart that
    // follows repairs the store. One pass of the checksum loop then has to fetch what the repair
    // could not keep.
    describe();  // meets the damage, where the start didn't
    engine.Restart();
    RunChecksumLoop(&engine);
    EXPECT_TRUE(describe() == synced);
    EXPECT_EQ(database->CombinedRootChecksum(), account.compound_recipe3_checksum());
    EXPECT_TRUE(database->VerifyChecksums(nullptr, ""));
  }
}

class RepairedReplicaTest : public ::testing::Test, public SignedInUser {
 protected:
  // Letters that no compression shortens, so that they can be found in a table.
  std::string NewText() {
    // random_ has its default seed, so each run of a test sees the same texts.
    std::string text(100, ' ');
    for (char& c : text) c = static_cast<char>((random_() % 2 ? 'a' : 'A') + random_() % 26);
    return text;
  }
  static std::string Content(const std::string& text) {
    return " content { text { text: '" + text + "' } } ";
  }

  void Type(const std::string& name, const std::string& text) {
    ASSERT_TRUE(Call<calls::UpdateFromEditor>(
        "thread_id: $thread document_id: $document document_data { sections { id: $" + name +
        " sequence: 1" + Content(text) + "} }"));
  }

  // The text of each section and cell that the service has.
  Records ServiceTexts() const {
    Records texts;
    const Payload all = service.Contents();
    for (const Section& section : all.sections()) {
      texts[section.id()] = section.content().text().text();
    }
    for (const auto& group : all.document_cell_sections()) {
      for (const Section& cell : group.cell_sections()) {
        texts[cell.id()] = cell.content().text().text();
      }
    }
    return texts;
  }

  void ExpectTheTextsOfTheService() {
    for (const auto& [id, text] : ServiceTexts()) {
      Section section;
      // Cells, whose ids begin with "s:", are loaded by another call than the other sections.
      EXPECT_TRUE(id.starts_with("s:") ? engine.database->LoadCellSection(id, &section)
                                       : engine.database->LoadObject(id, &section, false));
      EXPECT_EQ(section.content().text().text(), text) << id;
    }
    EXPECT_FALSE(engine.database->ChecksumsDiffer());
    EXPECT_TRUE(engine.database->VerifyChecksums(nullptr, ""));
  }

  void Close() {
    engine.application.reset();
    engine.database.Close();
  }

  SettableClock clock_;
  std::mt19937 random_;
};

TEST_F(RepairedReplicaTest, AnOldKeystrokeDoesNotReplaceAColleaguesText) {
  ids["row"] = TestId(proto::id::SECTION, 1, "Doc");
  ids["other_row"] = TestId(proto::id::SECTION, 2, "Doc");
  ids["column"] = TestId(proto::id::SECTION, 3, "Doc");
  ids["cell"] = "s:" + ids["row"] + ";" + ids["column"];
  ids["unsent_cell"] = "s:" + ids["other_row"] + ";" + ids["column"];
  ids["unsent"] = TestId(proto::id::SECTION, 4, "Doc");
  const std::string place = " thread_id: $thread document_id: $document ";
  const auto section = [&](const std::string& name, const std::string& text) {
    return "sections { id: $" + name + place + Content(text) + "}";
  };
  const auto cell = [&](const std::string& name, const std::string& row, const std::string& text) {
    return "document_cell_sections {" + place + "cell_sections { id: $" + name +
           " parents { ids: $" + row + " ids: $column }" + Content(text) + "} }";
  };
  Push(section("row", "") + section("other_row", "") + section("column", "") +
       section("unsent", "") + cell("cell", "row", "") + cell("unsent_cell", "other_row", ""));

  for (const std::string name : {"section", "cell"}) {
    SCOPED_TRACE(name);
    const std::string unsent = NewText();
    const std::string theirs = NewText();
    engine.Restart();
    // Leaves hundreds of older versions of the text in the store's files, any of which a repair
    // could take for the newest once the colleague's is gone.
    for (int i = 0; i < 300; ++i) Type(name, NewText());
    Upload();
    Push(name == "cell" ? cell(name, "row", theirs) : section(name, theirs));
    engine.Restart();
    Type("unsent", unsent);
    Type("unsent_cell", unsent);
    Close();
    for (const auto& file : fs::directory_iterator(engine.database.path())) {
      if (!file.is_regular_file()) continue;
      // Ten letters from the middle are enough to find the text. Each file that has them is
      // damaged, so that no sound copy of it is left.
      const size_t offset = ReadFile(file.path()).find(theirs.substr(40, 10));
      if (offset != std::string::npos) FlipBit(file.path(), offset);
    }

    engine.Restart();
    ASSERT_FALSE(engine.database->VerifyChecksums(nullptr, "")) << "it meets the damage";
    engine.Restart();
    // Comes before the checksum loop on purpose: an old keystroke that the repair had marked as
    // unsent would now overwrite the colleague's text on the service.
    Upload();
    RunChecksumLoop(&engine);
    Records texts = ServiceTexts();
    EXPECT_EQ(texts[ids[name]], theirs);
    EXPECT_EQ(texts[ids["unsent"]], unsent);
    EXPECT_EQ(texts[ids["unsent_cell"]], unsent);
    ExpectTheTextsOfTheService();
  }
}

TEST_F(RepairedReplicaTest, WhatADamagedLogLostComesBack) {
  int number = 0;
  for (const bool interrupted : {false, true}) {
    SCOPED_TRACE(interrupted);
    // The last block's sums of the document count all of its sections.
    std::vector<std::string> texts;
    for (int i = 0; i < 300; ++i) {
      ids["new"] = TestId(proto::id::SECTION, ++number, "Doc");
      Push("sections { id: $new thread_id: $thread document_id: $document" +
           Content(texts.emplace_back(NewText())) + "}");
    }
    Close();
    const fs::path log = LargestFile(engine.database.path(), ".log");
    // 3 << 15 is 98304 bytes, three of the 32 KiB blocks of a log. Sound blocks thus follow the
    // one that is damaged.
    ASSERT_GT(fs::file_size(log), 3u << 15);
    // If the blocks after the damage were taken in, their sums would count sections that are gone,
    // and the checksum loop would see no difference to fetch.
    FlipBitIn(texts[100], log);
    if (interrupted) {
      // As by a kill: there is room to take in the log, and none for the repair.
      const TestDatabase& database = engine.database;
      // 1 MiB is enough for the table made from the log, but less than the 8 MiB that a repair
      // asks for at the least. The damaged log is then gone, and the next start must still know
      // that a repair is due.
      EXPECT_FALSE((FullDisk(1 << 20), Database().Open(database.user_id, database.directory.path(),
                                                       "", false, true, nullptr, nullptr)));
      EXPECT_FALSE(fs::exists(log));
    }
    engine.Restart();
    RunChecksumLoop(&engine);
    ExpectTheTextsOfTheService();
  }
}

TEST_F(RepairedReplicaTest, WhatHasNoChecksumComesBackWithTheBacklog) {
  const auto run_backlog = [&] {
    BacklogLoop loop(engine.api.get(), engine.database.database.get(), &engine.host);
    loop.Start();
    LoopPeer::RunPass(&loop);
  };
  ids["link"] = TestId(proto::id::FOLDER_WORKGROUP, 1, "FoF");
  service.Put(
      FromText<Payload>(ids.Expand("folder_workgroups { id: $link folder_id: $personal }")));
  run_backlog();
  ASSERT_TRUE(engine.database.Get(ObjectKey(ids["link"])));
  // Deleted straight in leveldb, so nothing above it learns that the link is missing.
  ASSERT_TRUE(engine.database.db->Delete(leveldb::WriteOptions(), ObjectKey(ids["link"])).ok());
  Close();
  fs::remove(engine.database.path() + "/CURRENT");
  engine.Restart();
  // The first pass already fetched the link. It comes back only if the repair makes the backlog
  // begin again.
  run_backlog();
  EXPECT_TRUE(engine.database.Get(ObjectKey(ids["link"])));
}

}  // namespace
}  // namespace syncer::testing
