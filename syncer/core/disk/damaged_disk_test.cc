// The replica on a disk that is full, or whose files are damaged. Real files throughout: a failure
// that is only pretended leaves no torn record behind.

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "syncer/app/loops/checksum_loop.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/preferences.h"
#include "syncer/core/store/records.h"
#include "testing/from_text.h"
#include "testing/loop_peer.h"
#include "testing/sample_account.h"
#include "testing/settable_clock.h"
#include "testing/test_engine.h"

namespace syncer::testing {
namespace {

namespace fs = std::filesystem;

using Records = std::map<std::string, std::string>;

// While it lives no file of this process grows beyond the size: also not the one that the test's
// output may go to, so expect nothing meanwhile.
class FullDisk {
 public:
  explicit FullDisk(rlim_t size) : handler_(std::signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit limit = {size, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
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

void FlipBit(const fs::path& path, uintmax_t offset) {
  std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
  const int byte = file.seekg(offset).get();
  file.seekp(offset).put(static_cast<char>(byte ^ 4));
}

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

class DamagedDiskTest : public ::testing::Test {
 protected:
  bool Edit(int number) {
    Changes changes(Changes::kServiceAnswer);
    return database_->Write(UnsentThread(number), &changes);
  }
  void Edit(int begin, int end) {
    for (int i = begin; i < end; ++i) ASSERT_TRUE(Edit(i));
  }

  // The threads that would be uploaded; each must be as it was written.
  int CountUnsent() {
    proto::api::SavePayloadsRequest request;
    Changes changes(Changes::kLocalStep);
    database_->FillSavePayloadsRequest(&request, &changes);
    for (const Thread& thread : request.payloads().threads()) {
      EXPECT_EQ(thread.title(), UnsentThread(thread.inbox_position() - 1).title());
    }
    return request.payloads().threads_size();
  }

  // Opens the closed store for a moment.
  bool TryOpen() {
    repair_status_ = leveldb::Status::NotFound("no repair");
    return Database().Open(database_.user_id, database_.directory.path(), "", false, true,
                           &open_status_, &repair_status_);
  }

  // The largest file of a kind.
  fs::path File(const std::string& extension) const {
    fs::path found;
    for (const auto& file : fs::directory_iterator(database_.path())) {
      if (file.path().extension() != extension) continue;
      if (found.empty() || file.file_size() > fs::file_size(found)) found = file.path();
    }
    return found;
  }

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
    database_.db->CompactRange(nullptr, nullptr);
    database_.Close();
  }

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
    const FullDisk full(fs::file_size(File(".log")) + 50000);
    while (Edit(confirmed)) ++confirmed;
  }
  {
    // The user goes on typing before there is room again.
    const FullDisk full(100);
    for (int i = 0; i < 20; ++i) confirmed += Edit(confirmed);
  }
  Edit(confirmed, confirmed + 1000);
  database_.Restart();
  EXPECT_EQ(CountUnsent(), confirmed + 1000);
}

TEST_F(DamagedDiskTest, AStartOnAFullDiskFailsAndLosesNothing) {
  Edit(0, 100);
  database_.Close();
  EXPECT_FALSE((FullDisk(2000), TryOpen()));
  EXPECT_TRUE(open_status_.IsIOError());
  EXPECT_TRUE(repair_status_.IsNotFound());
  database_.Restart();
  EXPECT_EQ(CountUnsent(), 100);
}

TEST_F(DamagedDiskTest, ARepairOnAFullDiskLosesNoMore) {
  Edit(0, 300);
  database_.Restart();
  Edit(300, 320);
  LoseCurrentFile();
  const uintmax_t table_size = fs::file_size(File(".ldb"));
  FlipBit(File(".ldb"), table_size / 2);
  const TempDirectory copy;
  fs::copy(database_.path(), copy.path());
  database_.Restart();
  const int left = CountUnsent();
  ASSERT_GT(left, 290);
  ASSERT_LT(left, 320);

  // From no room for the log's table to none for the last bytes of the damaged table's copy.
  for (uintmax_t room = 0; room < table_size * 1.1;
       room += room < table_size * 0.9 ? 15000 : 1000) {
    SCOPED_TRACE(room);
    database_.Close();
    fs::remove_all(database_.path());
    fs::copy(copy.path(), database_.path());
    const bool opened = (FullDisk(room), TryOpen());
    EXPECT_EQ(opened, repair_status_.ok());
    database_.Restart();
    EXPECT_EQ(CountUnsent(), left);
  }
}

TEST_F(DamagedDiskTest, AStoreWithoutItsCurrentFileIsRepaired) {
  Edit(0, 10);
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
  std::stringstream log;
  log << std::ifstream(File(".log")).rdbuf();
  FlipBit(File(".log"), log.str().find(UnsentThread(15).title()));
  database_.Restart();
  EXPECT_EQ(CountUnsent(), 15);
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
      ASSERT_TRUE(status.ok() ? read == value : !status.IsNotFound()) << key;
    }
    database_.Restart();
    EXPECT_TRUE(Edit(100));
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
  EXPECT_TRUE(std::equal(seen.begin(), seen.end(), threads.begin()));
}

TEST_F(DamagedDiskTest, OnlyASuspectStoreIsChecked) {
  Edit(0, 300);
  CloseCompacted();
  const fs::path table = File(".ldb");
  const uintmax_t middle = fs::file_size(table) / 2;
  FlipBit(table, middle);
  EXPECT_TRUE(TryOpen());
  EXPECT_TRUE(open_status_.ok()) << "nothing has read it yet";

  // A read fails, but the disk gives the right bytes the next time.
  database_.Open();
  EXPECT_FALSE(database_->VerifyChecksums(nullptr, ""));
  database_.Close();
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
  const Records lists = Read(kIndexPrefix);
  const Records markers = Read(kDirtyPrefix);

  leveldb::WriteBatch batch;
  for (const char* const lost :
       {kIndexPrefix, kDirtyPrefix, kPreferencePrefix, "checksum/group/"}) {
    ASSERT_TRUE(DeleteRecords(database_.db, lost, &batch).ok());
  }
  ASSERT_TRUE(database_.db->Write(leveldb::WriteOptions(), &batch).ok());
  put(ChunkKey(thread, row),
      FromText<CellChunk>("thread_id: '" + thread + "' rows { row_id: '" + row +
                          "' cells { cell_section { id: 's:" + row +
                          ";COLUMN' sequence: 1 part_checksum: 4 dirty: 7 } } }")
          .SerializeAsString());
  // The copy from before its first upload is back.
  put(ObjectKey(UnsentThread(9).id()), UnsentThread(9).SerializeAsString());
  put(DirtyKey(UnsentThread(9).id()), "");
  put(TempIdKey(UnsentThread(9).id()), thread);
  LoseCurrentFile();

  database_.Open();
  EXPECT_TRUE(database_->VerifyChecksums(nullptr, ""));
  EXPECT_EQ(Read(kIndexPrefix), lists);
  EXPECT_EQ(Read(kDirtyPrefix), markers);
  EXPECT_TRUE(database_.Get(DirtyChunkKey(thread, row)));
  ASSERT_TRUE(database_.Start());
  EXPECT_EQ(Read(kSnapshotPrefix).size(), 1u);
}

TEST_F(DamagedDiskTest, ARepairedStoreGivesTheNewestValue) {
  const auto put = [&](const std::string& value) {
    ASSERT_TRUE(database_->preferences()->Set("name", value));
    database_.Restart();
  };
  database_.db->CompactRange(nullptr, nullptr);
  put("old");
  const auto newest = [&] {
    fs::path found;
    for (const auto& file : fs::directory_iterator(database_.path())) {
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
    engine.application.reset();
    database.Close();
    for (const auto& file : fs::directory_iterator(database.path())) {
      if (file.path().extension() == ".ldb") damage(file.path(), file.file_size());
    }

    engine.Restart();
    describe();  // meets the damage, where the start didn't
    engine.Restart();
    ChecksumLoop loop(engine.api.get(), database.database.get(), &engine.host,
                      engine.application->metrics());
    loop.Start();
    LoopPeer::RunPass(&loop);
    EXPECT_TRUE(describe() == synced);
    EXPECT_EQ(database->CombinedRootChecksum(), account.compound_recipe3_checksum());
    EXPECT_TRUE(database->VerifyChecksums(nullptr, ""));
  }
}

}  // namespace
}  // namespace syncer::testing
