/*
 * Opens, damages, copies and closes real database directories and checks what the next open makes
 * of them. Most scenarios write through one handle, then close it or copy its directory while it
 * is still open, which stands for a crash; some then change files or the MANIFEST before they open
 * again. open() reports an error as a test failure, while refusal() turns the outcome into text to
 * compare. A handle holds the directory's lock until it is closed, so a writer's scope has to end
 * before the same path is opened again. The closing tests check what is flushed, what is refused
 * afterwards and what stays readable.
 */
#include <filesystem>
#include <fstream>
#include <iostream>
#include <set>
#include <thread>

#include <gtest/gtest.h>

#include "base/log.h"
#include "base/testing/temp_dir.h"
#include "peladb/db.h"
#include "peladb/family/column_family.h"
#include "peladb/manifest.h"
#include "peladb/testing/disk_calls.h"

namespace peladb {
namespace {

using korvel::base::TempDir;
namespace fs = std::filesystem;

// Returns nullptr after a failure, which is recorded without ending the calling test: ASSERT_TRUE
// would need a function that returns void.
std::shared_ptr<Db> open(Options options) {
  auto opened = Db::open(std::move(options));
  EXPECT_TRUE(opened) << opened.error().to_string();
  return opened ? std::move(*opened) : nullptr;
}

// The error's text, or "opened" when there is none. A database that does open is closed again on
// return, so the caller can use the same path for its next case.
std::string refusal(Options options) {
  const auto opened = Db::open(std::move(options));
  return opened ? "opened" : opened.error().to_string();
}

// Creates a batch of one and hands out its only family; nullptr, with the failure recorded, when
// the batch is refused.
ColumnFamilyRef create(Db& db, const std::string& name, ColumnFamilyConfig config = {}) {
  auto created = db.create_column_families({{name, std::move(config)}});
  EXPECT_TRUE(created) << created.error().to_string();
  return created ? created->front() : nullptr;
}

TEST(DbOpen, RefusesWhatItCannotDo) {
  TempDir dir;
  // Starts from fresh options for each case, so that a setting refused in one can't cause the
  // refusal in the next.
  const auto with = [&](auto&& change) {
    Options options(dir.path());
    change(options);
    return refusal(std::move(options));
  };
  EXPECT_EQ(refusal(Options("")), "invalid arguments: empty path");
  EXPECT_EQ(with([](Options& options) { options.migrate_to_unified = true; }),
            "invalid arguments: migrate_to_unified requires unified_memtable");
  // The check for unified_memtable comes first, so it has to be set here, or the answer would be
  // that of the case before.
  EXPECT_EQ(with([](Options& options) {
              options.migrate_to_unified = options.unified_memtable = options.read_only = true;
            }),
            "invalid arguments: cannot migrate WAL layout in read-only mode");
  // The name and the prefix pass check_tiers(), which resolves only local prefixes as paths. The
  // refusal comes from opening the storage with default settings.
  EXPECT_EQ(with([](Options& options) {
              options.tiers = {{.name = "far", .prefix = "x", .backend = S3TierSettings()}};
            }),
            "io error: s3 bucket: the endpoint is not a plain http or https URL");
  // 0xE4 announces a UTF-8 sequence of three bytes, and "l" can't continue it. The message shows
  // U+FFFD in its place.
  EXPECT_EQ(with([](Options& options) {
              options.tiers = {{.name = "k\xE4lte", .prefix = "x", .backend = LocalTier()}};
            }),
            "invalid arguments: tier name \"k\uFFFDlte\" is not UTF-8");
}

// Covers both kinds of data that find_folder_with_data() looks for: the closed copy has a table,
// the killed one only a log that is not empty.
TEST(DbOpen, RefusesTablesAndLogsWithoutAManifest) {
  TempDir parent;
  const std::string closed = parent.file("closed");
  const std::string killed = parent.file("killed");
  {
    const auto db = open(Options(closed));
    ASSERT_TRUE(db->put(create(*db, "docs"), "k", "kept"));
    // The database is still open, so nothing has flushed the commit and the copy has it in the log
    // alone. The lock belongs to the original's file and does not extend to the copy.
    fs::copy(closed, killed, fs::copy_options::recursive);
  }
  for (const std::string& path : {closed, killed}) {
    fs::rename(path + "/MANIFEST", parent.file("elsewhere"));
    EXPECT_EQ(refusal(Options(path)),
              "corruption: " + path + "/cf-docs holds data, but there is no MANIFEST in " + path);
    // With the MANIFEST back the data must still be there: a refused open may take the lock, but
    // must not sweep or replace anything.
    fs::rename(parent.file("elsewhere"), path + "/MANIFEST");
    const auto db = open(Options(path));
    EXPECT_EQ(db->get(db->cf_handle("docs"), "k"), "kept");
  }
}

// Three commits of 14 bytes each are in the log when its process ends. Opens what is left with one
// byte changed twice, and prints the keys and the second names of the log.
void open_log_damaged_at(std::streamoff offset) {
  // The caller matches what the process writes to stderr, so warnings have to reach it along with
  // the keys printed below.
  korvel::base::start_logging(korvel::base::LogFilter::parse("warn"));
  TempDir dir;
  const auto writer = open(Options(dir.file("live")));
  ColumnFamilyConfig config;
  config.sync_mode = SyncMode::Full;
  const ColumnFamilyRef family = create(*writer, "docs", config);
  for (const char* key : {"a", "b", "c"}) ASSERT_TRUE(writer->put(family, key, key));
  // Copied while the writer is open: a close would flush the three commits to a table, and the
  // damaged log would no longer matter.
  fs::copy(dir.file("live"), dir.file("db"), fs::copy_options::recursive);
  // Opened for reading and writing, because writing alone would truncate the log. The temporary
  // stream is closed at the end of the statement, so the byte is in the file before the open.
  std::fstream(dir.file("db/cf-docs/wal-0.log"), std::ios::in | std::ios::out)
      .seekp(offset)
      .put('!');

  // The second open shows that the first one settled the damage: it must find the same keys and
  // not warn again.
  for (int i = 0; i < 2; ++i) {
    const auto db = open(Options(dir.file("db")));
    for (const char* key : {"a", "b", "c"})
      std::cerr << db->get(db->cf_handle("docs"), key).value_or("-");
  }
  for (const auto& file : fs::directory_iterator(dir.file("db/cf-docs"))) {
    // Leaves out tables and logs with other numbers. At most one name is expected, so the
    // unspecified order of the directory does not matter.
    if (file.path().filename().string().starts_with("wal-0"))
      std::cerr << ' ' << file.path().filename().string();
  }
}

// Damage with a whole frame behind it is no torn end of a log: the open warns, keeps the commits
// before it and sets the file aside. Damage in the last frame only loses that commit, without a
// warning.
TEST(DbOpenDeathTest, KeepsALogWithWholeFramesBehindItsDamage) {
  // Runs the child as a fresh start of the test program instead of a bare fork, which would be
  // unsafe once the process has threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The pattern is anchored at both ends and allows one line of warning before the keys, so a
  // second warning from either open would not match.
  const auto warned = [](std::string offset, std::string keys) {
    return "^[^\n]*wal-0.log is damaged at offset " + offset + ":[^\n]*\n" + keys +
           " wal-0.log.damaged$";
  };
  // The frames take bytes 0 to 13, 14 to 27 and 28 to 41. Offset 13 is the end of the first, so no
  // key survives; 14 starts the second, so only "a" does; 41 ends the third, so "a" and "b" do.
  // Each key appears twice, once for each open.
  const std::pair<std::streamoff, std::string> cases[] = {
      {13, warned("0", "------")},
      {14, warned("14", "a--a--")},  // the length of the second frame
      {41, "^ab-ab-$"},
  };
  for (const auto& [offset, printed] : cases) {
    // The exit ends the child before it goes on with the test. A crash in the function fails the
    // case too, as the code would not be 0.
    EXPECT_EXIT((open_log_damaged_at(offset), std::exit(0)), testing::ExitedWithCode(0), printed);
  }
}

// Tiers in one place would sweep each other's tables.
TEST(DbOpen, RefusesTiersThatShareADirectory) {
  TempDir dir;
  TempDir tier;
  const auto with = [&](const std::string& first, const std::string& second) {
    Options options(dir.path());
    options.tiers = {{.name = "one", .prefix = first, .backend = LocalTier()},
                     {.name = "two", .prefix = second, .backend = LocalTier()}};
    return refusal(std::move(options));
  };
  // Neither directory has to exist yet: canonical_path() resolves the part that does and
  // normalizes the rest.
  const std::string one = tier.file("one");
  // Both prefixes come down to the same path after the ".." and the trailing slash are gone. The
  // message still quotes the prefix as it was given.
  EXPECT_EQ(with(one, one + "/../one/"), "invalid arguments: duplicate tier prefix \"" + one +
                                             "/../one/\" (tiers \"one\" and \"two\")");
  EXPECT_EQ(with(one, dir.path() + "/."), "invalid arguments: tier \"two\": prefix \"" +
                                              dir.path() + "/.\" is the database directory");
  EXPECT_EQ(with(one, tier.file("two")), "opened");
}

// A writer takes the lock exclusively, readers share it. The refusals come from the same process,
// as the lock belongs to each open of the file and not to the process.
TEST(DbOpen, OneWriterOrSeveralReadersHoldADirectory) {
  TempDir dir;
  Options reading(dir.path());
  reading.read_only = true;
  const std::string locked =
      "locked: database at " + dir.path() + " is locked by another process or handle";
  auto writer = open(Options(dir.path()));
  EXPECT_EQ(refusal(Options(dir.path())), locked);
  EXPECT_EQ(refusal(reading), locked);
  // Gives up the exclusive lock; the read-only opens below would be refused without it.
  writer.reset();
  const auto first = open(reading);
  const auto second = open(reading);
  EXPECT_EQ(refusal(Options(dir.path())), locked);
}

TEST(DbOpen, AReadOnlyDatabaseReadsTheLogsAndChangesNothing) {
  TempDir dir;
  // Collects names only, so it notices files that are created, removed or renamed, but not changed
  // contents.
  const auto files = [&] {
    std::set<std::string> names;
    for (const auto& entry : fs::recursive_directory_iterator(dir.path()))
      names.insert(entry.path());
    return names;
  };
  {
    TempDir source;
    const auto db = open(Options(source.path()));
    const ColumnFamilyRef docs = create(*db, "docs");
    ASSERT_TRUE(db->put(docs, "k", "logged"));
    // As a crash would leave it.
    fs::copy(source.path(), dir.path(),
             fs::copy_options::recursive | fs::copy_options::overwrite_existing);
  }
  // The copy already contains the LOCK file, so opening it, which creates a missing one, adds no
  // name.
  const auto before = files();
  Options options(dir.path());
  options.read_only = true;
  const auto db = open(options);
  const ColumnFamilyRef docs = db->cf_handle("docs");
  ASSERT_NE(docs, nullptr);
  EXPECT_EQ(db->get(docs, "k"), "logged");
  const Status written = db->put(docs, "k", "v");
  ASSERT_FALSE(written);
  EXPECT_TRUE(written.error().is(DbError::Kind::ReadOnly));
  const auto created = db->create_column_families({{"more", {}}});
  ASSERT_FALSE(created);
  EXPECT_EQ(created.error().to_string(), "read-only: database is read-only");
  // Succeeds although the commit is only in the log: a read-only database has nothing to write,
  // and the comparison at the end shows that no table appeared.
  ASSERT_TRUE(db->flush_column_family(docs));
  ASSERT_TRUE(db->close());
  EXPECT_EQ(files(), before);
}

// The directory exists before the open, which therefore can't rely on having made it and must sync
// its parent all the same.
TEST(DbOpen, TheDirectoryIsDurableWhoeverMadeIt) {
  struct Syncs : disk_calls::Observer {
    void created(int) override {}
    void synced(int file) override {
      // The observer gets a descriptor, and the link in /proc tells which path it was opened by.
      paths.insert(fs::read_symlink("/proc/self/fd/" + std::to_string(file)));
    }
    std::set<std::string> paths;
  } syncs;
  TempDir parent;
  fs::create_directory(parent.file("db"));
  disk_calls::observe(&syncs);
  // The trailing slash must not make the database directory pass for its own parent. The handle is
  // dropped at once, so the database is closed before the observer goes.
  open(Options(parent.file("db/")));
  disk_calls::observe(nullptr);
  EXPECT_TRUE(syncs.paths.contains(fs::canonical(parent.path())));
}

// Each batch puts the good family "first" before a bad one, so a creation that stopped halfway
// would leave "first" to be found.
TEST(DbOpen, FamiliesAreCreatedAllOrNone) {
  TempDir dir;
  const auto db = open(Options(dir.path()));
  // 128 bytes is the longest name that is accepted; one more is refused below.
  const std::string longest(128, 'n');
  create(*db, longest);
  ColumnFamilyConfig no_order;
  no_order.comparator = "by colour";
  ColumnFamilyConfig no_blocks;
  no_blocks.data_block_size = 0;
  const std::vector<std::pair<std::pair<std::string, ColumnFamilyConfig>, std::string>> cases = {
      {{"", {}}, "invalid arguments: invalid column family name"},
      {{longest + "n", {}}, "invalid arguments: invalid column family name"},
      {{"caf\xE9", {}}, "invalid arguments: invalid column family name"},
      {{"x", no_order}, "invalid arguments: unknown comparator by colour"},
      {{"x", no_blocks}, "invalid arguments: data_block_size must be non-zero"},
      {{"first", {}}, "already exists: first"},
      {{longest, {}}, "already exists: " + longest},
  };
  for (const auto& [family, message] : cases) {
    const auto created = db->create_column_families({{"first", {}}, family});
    ASSERT_FALSE(created) << message;
    EXPECT_EQ(created.error().to_string(), message);
    EXPECT_EQ(db->cf_handle("first"), nullptr);
  }
  EXPECT_EQ(db->create_column_families({})->size(), 0u);

  // A plain file where the family's directory should go makes the creation fail on disk, after the
  // names and options have passed.
  std::ofstream(dir.file("cf-second")) << "in the way";
  EXPECT_FALSE(db->create_column_families({{"first", {}}, {"second", {}}}));
  EXPECT_EQ(db->cf_handle("first"), nullptr);
  fs::remove(dir.file("cf-second"));
  // The same batch must now succeed, so whatever the failed attempt left of "first" may not stand
  // in its way.
  EXPECT_TRUE(db->create_column_families({{"first", {}}, {"second", {}}}));
}

// What somebody commits to a family before a MANIFEST lists it would be lost in a crash.
TEST(DbOpen, NobodyFindsAFamilyBeforeItIsDurable) {
  TempDir dir;
  const auto db = open(Options(dir.path()));
  // Polls from before the creation starts. A handle given out too early would meet a MANIFEST
  // without the family.
  std::jthread finder([&] {
    while (db->cf_handle("new") == nullptr) std::this_thread::yield();
    const auto stored = manifest::read(dir.file("MANIFEST"));
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->column_families.size(), 1u);
  });
  create(*db, "new");
}

// A crash can leave a MANIFEST whose counters are behind the tables that it lists.
TEST(DbOpen, CountersGoOnAboveEveryTable) {
  TempDir dir;
  {
    const auto db = open(Options(dir.path()));
    const ColumnFamilyRef docs = create(*db, "docs");
    for (int i = 0; i < 3; ++i) {
      ASSERT_TRUE(db->put(docs, "k" + std::to_string(i), "old"));
      ASSERT_TRUE(db->flush_column_family(docs));
    }
  }
  const std::string path = dir.file("MANIFEST");
  auto stored = manifest::read(path);
  ASSERT_TRUE(stored);
  EXPECT_EQ(stored->last_seq, 3u);
  // Both counters go back to zero while the tables stay listed. The open has to find sequence 3
  // and the highest table number in the tables' own entries.
  stored->last_seq = 0;
  stored->next_table_id = 0;
  ASSERT_TRUE(manifest::write(*stored, path));

  const auto db = open(Options(dir.path()));
  const ColumnFamilyRef docs = db->cf_handle("docs");
  // Reads at sequence 3. Had the counter gone on from 0, the old values would lie above the
  // snapshot and not be found.
  Txn txn = db->begin_txn(IsolationLevel::Snapshot);
  EXPECT_EQ(txn.get(docs, "k2"), "old");
  // Gets a sequence above 3, so it hides "old" from new reads but not from the transaction. Its
  // table needs an unused number, or it would take the files of a listed one.
  ASSERT_TRUE(db->put(docs, "k2", "new"));
  ASSERT_TRUE(db->flush_column_family(docs));
  EXPECT_EQ(db->get(docs, "k2"), "new");
  EXPECT_EQ(db->get(docs, "k0"), "old");
  EXPECT_EQ(txn.get(docs, "k2"), "old");
}

TEST(DbOpen, SweepsTablesThatNoManifestNames) {
  TempDir dir;
  TempDir cold;
  TempDir common;
  Options options(dir.path());
  options.tiers = {
      {.name = "cold", .prefix = cold.path(), .backend = LocalTier()},
      {.name = "common", .prefix = common.path(), .backend = LocalTier(), .shared = true}};
  {
    const auto db = open(options);
    const ColumnFamilyRef docs = create(*db, "docs");
    ASSERT_TRUE(db->put(docs, "k", std::string(1000, 'v')));
    ASSERT_TRUE(db->flush_column_family(docs));
  }
  const auto stored = manifest::read(dir.file("MANIFEST"));
  ASSERT_TRUE(stored);
  ASSERT_EQ(stored->column_families.size(), 1u);
  ASSERT_EQ(stored->column_families[0].tables.size(), 1u);
  const std::string listed = std::to_string(stored->column_families[0].tables[0].id);

  // The same files go to all three places, so the differences below come from the tier alone: the
  // directory and "cold" are swept, the shared tier is not.
  for (const TempDir* place : {&dir, &cold, &common}) {
    fs::create_directories(place->file("cf-docs"));
    // Only the first two and the last count as table files. "abc", an empty number and "-99" don't
    // parse, and ".log" is no table's ending. The "+" is skipped, so the last one belongs to the
    // listed table.
    for (const std::string& name :
         {std::string("99.klog"), std::string("99.vlog"), std::string("abc.klog"),
          std::string(".klog"), std::string("99.log"), std::string("-99.klog"),
          "+" + listed + ".klog"}) {
      std::ofstream(place->file("cf-docs/" + name)) << "x";
    }
  }
  const auto kept = [](const TempDir& place) {
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(place.file("cf-docs"))) {
      const std::string name = entry.path().filename();
      // Logs are left out, as an open may replace them.
      if (!name.starts_with("wal-")) names.insert(name);
    }
    return names;
  };
  const auto all = kept(common);
  const auto nonce = stored->instance_nonce;
  const auto db = open(options);
  EXPECT_EQ(kept(dir),
            (std::set<std::string>{listed + ".klog", listed + ".vlog", "abc.klog", ".klog",
                                   "99.log", "-99.klog", "+" + listed + ".klog"}));
  // The listed table lies in the database directory, so here even the "+" file with its number is
  // an orphan.
  EXPECT_EQ(kept(cold), (std::set<std::string>{"abc.klog", ".klog", "99.log", "-99.klog"}));
  EXPECT_EQ(kept(common), all);
  EXPECT_EQ(db->get(db->cf_handle("docs"), "k"), std::string(1000, 'v'));
  // A database with a shared tier names itself once and for all.
  EXPECT_TRUE(nonce);
  EXPECT_EQ(manifest::read(dir.file("MANIFEST"))->instance_nonce, nonce);
}

// A derived scheme: the MANIFEST stores only its id, and an open looks for the object with that id
// among Options::partition_fns.
class FirstByte final : public PartitionFn {
 public:
  std::string debug_string() const override { return "FirstByte"; }
  size_t prefix_len(std::string_view) const override { return 1; }
  // An empty key is allowed and gives an empty name, as substr() accepts a start at the very end.
  std::optional<std::string> partition_name(std::string_view key) const override {
    return std::string(key.substr(0, 1));
  }
  std::optional<std::string> scheme_id() const override { return "first-byte"; }
};

TEST(DbOpen, StoredPartitionSchemesMustBeRegistered) {
  TempDir dir;
  Options options(dir.path());
  options.partition_fns = {std::make_shared<FirstByte>()};
  ColumnFamilyConfig config;
  config.partition_fn = options.partition_fns[0];
  // The temporary handle closes at the end of the statement, which frees the directory for the
  // next open.
  create(*open(options), "docs", config);
  EXPECT_EQ(refusal(Options(dir.path())),
            "invalid arguments: column family docs was written with derived partition scheme "
            "first-byte, which is not registered in Options::partition_fns");
  const auto db = open(options);
  const auto scheme = db->cf_handle("docs")->partition_scheme();
  ASSERT_TRUE(scheme);
  EXPECT_EQ(scheme->partition_name("key"), "k");
}

TEST(DbClose, FlushesEverythingAndLeavesReadersAlone) {
  TempDir dir;
  auto db = open(Options(dir.path()));
  const ColumnFamilyRef docs = create(*db, "docs");
  ASSERT_TRUE(db->put(docs, "k", "v"));
  Txn txn = db->begin_txn(IsolationLevel::Snapshot);
  ASSERT_TRUE(txn.put(docs, "k", "w"));
  // The transaction is a temporary that dies with this statement, so the scan has to keep its
  // snapshot alive by itself.
  DbIterator scan =
      db->begin_txn(IsolationLevel::Snapshot).range(docs, Bound::unbounded(), Bound::unbounded());
  ASSERT_TRUE(db->close());
  // Only the first close does the work; a repeated one must still report success.
  ASSERT_TRUE(db->close());
  const auto late = db->create_column_families({{"late", {}}});
  ASSERT_FALSE(late);
  EXPECT_EQ(late.error().to_string(), "read-only: database is closed");
  db.reset();
  EXPECT_FALSE(txn.commit());
  scan.seek_to_first();
  ASSERT_TRUE(scan.valid());
  EXPECT_EQ(scan.value(), "v");
  const auto stored = manifest::read(dir.file("MANIFEST"));
  ASSERT_TRUE(stored);
  EXPECT_EQ(stored->column_families[0].tables.size(), 1u);
  // The transaction and the scan are still alive, so neither may hold on to the directory's lock.
  db = open(Options(dir.path()));
  // Not "w", as the commit after the close was refused.
  EXPECT_EQ(db->get(db->cf_handle("docs"), "k"), "v");
  EXPECT_EQ(db->table_stats().tables, 1u);
}

// Full memtables come faster than they are flushed, as nobody is held back any more.
TEST(DbClose, EndsWhileOthersGoOnWriting) {
  TempDir dir;
  const auto db = open(Options(dir.path()));
  ColumnFamilyConfig config;
  // Fifty values of 200 bytes fill the buffer at the latest, so four writers keep the flush worker
  // busy.
  config.write_buffer_size = 10'000;
  const ColumnFamilyRef docs = create(*db, "docs", config);
  std::vector<std::jthread> writers;
  for (int i = 0; i < 4; ++i) {
    writers.emplace_back([&] {
      // Ends only when a put is refused, which the close has to bring about; the threads are
      // joined before the database goes.
      while (db->put(docs, "k", std::string(200, 'v'))) {
      }
    });
  }
  while (db->column_family_stats(docs).flushes == 0) std::this_thread::yield();
  EXPECT_TRUE(db->close());
}

// Writers may be waiting for it, and the family's next flush for the writers.
TEST(DbOpen, ACompactionThatIsOwedGoesOn) {
  TempDir dir;
  ColumnFamilyConfig config;
  // The first flush leaves one table, and the close adds the second, which reaches the trigger.
  config.l0_compaction_trigger = 2;
  {
    const auto db = open(Options(dir.path()));
    const ColumnFamilyRef docs = create(*db, "docs", config);
    ASSERT_TRUE(db->put(docs, "k", "old"));
    ASSERT_TRUE(db->flush_column_family(docs));
    ASSERT_TRUE(db->put(docs, "k", "new"));
  }  // the close writes the second table and merges no more
  const auto db = open(Options(dir.path()));
  const ColumnFamilyRef docs = db->cf_handle("docs");
  // Nothing is written after this open, so only the request that the open itself makes can start
  // the compaction.
  while (db->column_family_stats(docs).compactions == 0) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  EXPECT_EQ(db->table_stats().tables, 1u);
  EXPECT_EQ(db->get(docs, "k"), "new");
}

TEST(DbTables, PartitionsAreListedByName) {
  TempDir dir;
  const auto db = open(Options(dir.path()));
  const ColumnFamilyRef docs = create(*db, "docs");
  TableList tables;
  for (const char* partition : {"b", "a", "ab", "b"}) {
    TableMeta meta;
    meta.id = 100 + tables.size();
    meta.partition = partition;
    // The keys fall from 9 to 6 as the tables are added, so neither the order of insertion nor
    // that of the keys agrees with the partitions' names.
    meta.smallest = meta.largest = std::to_string(9 - tables.size());
    tables.push_back(docs->make_table(meta));
  }
  docs->attach_tables(tables);
  std::string listed;
  for (const TableInfo& table : db->list_tables(docs))
    listed += table.partition + table.smallest + " ";
  EXPECT_EQ(listed, "a8 ab7 b6 ");
}

}  // namespace
}  // namespace peladb
