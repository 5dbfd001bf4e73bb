#include <gmock/gmock.h>
#include <linux/capability.h>
#include <sqlite3.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <numeric>
#include <thread>

#include "platform/bytes.h"
#include "platform/bzip2.h"
#include "platform/event.h"
#include "platform/file.h"
#include "platform/math.h"
#include "platform/md5.h"
#include "platform/message.h"
#include "platform/packed_dib.h"
#include "platform/parallel.h"
#include "platform/paths.h"
#include "platform/settings.h"
#include "platform/text.h"

namespace platform {
namespace {

TEST(Math, RoundsHalvesAwayFromZeroAndSaturates) {
  EXPECT_EQ(mul_div(5, 1, 2), 3);
  EXPECT_EQ(mul_div(-5, 1, 2), -3);
  EXPECT_EQ(mul_div(5, 1, -2), -3);
  EXPECT_EQ(mul_div(INT32_MAX, INT32_MAX, INT32_MAX), INT32_MAX);
  EXPECT_EQ(mul_div(INT32_MAX, 2, 1), -1);
  EXPECT_EQ(mul_div(1, 1, 0), -1);
  EXPECT_EQ(round_int(2.5), 3);
  EXPECT_EQ(round_int(-2.4), -1);  // -2.4 + 0.5 is truncated towards zero
  EXPECT_EQ(round_int(1e300), INT32_MAX);
  EXPECT_EQ(round_int(-1e300), INT32_MIN);
  EXPECT_EQ(round_int(NAN), 0);
}

TEST(Messages, KeepOrderReplaceFramesAndFreeWhatNobodyTakes) {
  int wakes = 0;
  const WindowId window = add_window([&] { ++wakes; });
  auto held = std::make_shared<int>(7);
  std::weak_ptr<int> watch = held;
  std::string order;
  EXPECT_TRUE(post_message(window, 1));
  EXPECT_TRUE(post_latest(window, 2, 10));
  EXPECT_TRUE(post_call(window, [&] { order += "call "; }));
  EXPECT_TRUE(post_latest(window, 2, 11));  // this message replaces the earlier one with the number 2
  EXPECT_TRUE(post_message(window, 3, 0, 0, std::move(held)));
  EXPECT_EQ(wakes, 4);
  Message m;
  for (size_t left = 4; left > 1; --left) {
    EXPECT_EQ(next_message(window, m), left);
    order += std::to_string(m.number) + ":" + std::to_string(m.w) + " ";
  }
  EXPECT_EQ(order, "1:0 2:11 call 0:0 ");
  EXPECT_FALSE(watch.expired());
  post_message(window, 4);
  drop_messages(window, 3);
  EXPECT_TRUE(watch.expired());
  EXPECT_EQ(next_message(window, m), 1u);
  EXPECT_EQ(m.number, 4u);
  post_message(window, 3, 0, 0, std::make_shared<int>(8));
  remove_window(window);
  EXPECT_TRUE(watch.expired());
  EXPECT_FALSE(post_message(window, 1));
  EXPECT_NE(add_window([] {}), window);
}

TEST(Messages, ManyThreadsWhileTheWindowGoes) {
  for (int round = 0; round < 50; ++round) {
    std::atomic<int> wakes = 0;
    const WindowId window = add_window([&] { ++wakes; });
    std::vector<std::jthread> threads;
    for (int t = 0; t < 3; ++t) {
      threads.emplace_back([&] {
        while (post_message(window, 1)) {
        }
      });
    }
    Message m;
    for (int i = 0; i < 20; ++i) next_message(window, m);
    remove_window(window);
    const int now = wakes;
    threads.clear();
    EXPECT_EQ(wakes, now);  // no wake runs after the window is gone
  }
}

TEST(Settings, KeepTypesAndIgnoreCase) {
  SettingsKey key("Software\\Test\\App");
  EXPECT_FALSE(key.dword("Number"));
  key.put_dword("Number", 0xFFFFFFFF);
  key.put_text("Text", "with \"quotes\"; -- and ö");
  key.put_binary("Blob", std::vector<uint8_t>{0, 1, 2});
  EXPECT_EQ(SettingsKey("software/test/APP").dword("NUMBER"), 0xFFFFFFFF);
  EXPECT_EQ(key.text("text"), "with \"quotes\"; -- and ö");
  EXPECT_EQ(key.binary("blob"), (std::vector<uint8_t>{0, 1, 2}));
  EXPECT_FALSE(key.text("Number"));
  EXPECT_FALSE(key.dword("Text"));
  key.put_text("Number", "12");  // a value may change its type
  EXPECT_FALSE(key.dword("Number"));
  key.remove("Blob");
  EXPECT_FALSE(key.binary("Blob"));
}

// Runs in a process of its own, since the settings file is opened only once.
TEST(Settings, AFileThatCannotBeMadeKeepsItsNameAndReportsEveryWrite) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto holds = [] {
    constexpr const char* kFile = "/dev/null/settings.db";
    setenv("PLATFORM_SETTINGS", kFile, 1);
    SettingsKey key("Software/Test");
    return !key.put_dword("Number", 7) && key.dword("Number") == 7u && settings_file() == kFile &&
           !settings_error().empty();
  };
  EXPECT_EXIT(_Exit(holds() ? 0 : 1), testing::ExitedWithCode(0), "");
}

// A program that starts while the disk is full must not lose the settings.
TEST(Settings, AStartOnAFullDiskKeepsThem) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto keeps = [] {
    std::string folder = std::filesystem::temp_directory_path() / "settingsXXXXXX";
    const std::string file = mkdtemp(folder.data()) + std::string("/settings.db");
    setenv("PLATFORM_SETTINGS", file.c_str(), 1);
    const auto rows = [&](const std::string& sql) {
      sqlite3* db = nullptr;
      int count = 0;
      sqlite3_open(file.c_str(), &db);
      const auto add = [](void* sum, int, char**, char**) { return ++*static_cast<int*>(sum), 0; };
      sqlite3_exec(db, sql.c_str(), add, &count, nullptr);
      return count;
    };
    if (fork() == 0) {  // the child process plays a program that ends without closing the file
      rows(
          "CREATE TABLE settings(path TEXT COLLATE NOCASE, name TEXT COLLATE NOCASE, value,"
          " PRIMARY KEY(path, name)) WITHOUT ROWID; INSERT INTO settings VALUES('Software/Test', 'Number', 7)");
      _exit(0);
    }
    wait(nullptr);
    signal(SIGXFSZ, SIG_IGN);
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit none{0, usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &none);
    SettingsKey key("Software/Test");
    const bool read = key.dword("Number") == 7u, refused = !key.put_dword("Number", 8);
    setrlimit(RLIMIT_FSIZE, &usual);
    const bool kept = rows("SELECT 1 FROM settings WHERE value=7") == 1 && !std::filesystem::exists(file + ".damaged");
    std::filesystem::remove_all(folder);
    return !read ? 1 : !refused ? 2 : !kept ? 3 : 0;
  };
  EXPECT_EXIT(_exit(keeps()), testing::ExitedWithCode(0), "");
}

TEST(Settings, WithoutMemoryAWriteFailsAndTheOldValueStays) {
  SettingsKey key("Software/Test");
  key.put_text("Long", "old");
  const uint64_t failures = settings_failures();
  {
    const SettingsBatch batch;
    sqlite3_hard_heap_limit64(sqlite3_memory_used() + 10000);
    EXPECT_FALSE(key.put_text("Long", std::string(100000, 'n')));
    EXPECT_FALSE(key.put_binary("Long", std::vector<uint8_t>(100000)));
    sqlite3_hard_heap_limit64(0);
  }
  EXPECT_GT(settings_failures(), failures);
  EXPECT_EQ(key.text("Long"), "old");
}

TEST(Settings, ADamagedFileIsSetAsideBesideEarlierOnesAndThoseOfTheStartBeforeHold) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto holds = [](bool sound_copy) {
    std::string folder = std::filesystem::temp_directory_path() / "settingsXXXXXX";
    const std::string file = mkdtemp(folder.data()) + std::string("/settings.db");
    setenv("PLATFORM_SETTINGS", file.c_str(), 1);
    const std::vector<uint8_t> now(5000, 'n'), before(5000, 'b');
    write_file(file, now);
    write_file(file + ".damaged", before);
    sqlite3* last = nullptr;
    sqlite3_open((file + ".last").c_str(), &last);
    sqlite3_exec(last,
                 "CREATE TABLE settings(path TEXT COLLATE NOCASE, name TEXT COLLATE NOCASE, value,"
                 " PRIMARY KEY(path, name)) WITHOUT ROWID; INSERT INTO settings VALUES('Software/Test', 'Last', 5)",
                 nullptr, nullptr, nullptr);
    sqlite3_close(last);
    if (!sound_copy) write_file(file + ".last", before);
    SettingsKey key("Software/Test");
    const bool sound = key.put_dword("Number", 7) && key.dword("Last").has_value() == sound_copy &&
                       !settings_forgotten() && settings_error() == file + ".damaged2" &&
                       read_file(file + ".damaged") == before && read_file(file + ".damaged2") == now;
    std::filesystem::remove_all(folder);
    return sound;
  };
  EXPECT_EXIT(_exit(holds(true) ? 0 : 1), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(_exit(holds(false) ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(Bytes, StopAtTheEndAndKeepTheOrder) {
  ByteWriter out(true);
  out.u16(0x1234);
  out.f64(-2.5);
  out.text16(u"abc", 2);
  EXPECT_EQ(hex(out.data()), "1234c00400000000000000610062");
  ByteReader in(out.data(), true);
  EXPECT_EQ(in.u16(), 0x1234);
  EXPECT_EQ(in.f64(), -2.5);
  EXPECT_EQ(in.text16(SIZE_MAX), u"");
  EXPECT_FALSE(in.ok());
  EXPECT_EQ(in.u8(), 0);  // ByteReader returns only zeros after an error, though bytes are left
}

TEST(Text, ConvertsAndParses) {
  const std::string all = "aö€😀";
  EXPECT_EQ(to_utf8(to_utf16(all)), all);
  EXPECT_EQ(to_utf16("\xC0\xAF|\xED\xA0\x80|\xF0\x9F"), u"\uFFFD\uFFFD|\uFFFD|\uFFFD");
  EXPECT_EQ(parse_number(" +1.5 "), 1.5);
  for (const char* bad : {"", "1,5", "1.5x", "inf", "nan", "+-1", "0x10"}) EXPECT_FALSE(parse_number(bad)) << bad;
  EXPECT_EQ(parse_integer("-12"), -12);
  EXPECT_FALSE(parse_integer("12.0"));
}

TEST(Files, AreReplacedWholeOrNotAtAll) {
  namespace fs = std::filesystem;
  const fs::path folder = fs::temp_directory_path() / ("platform_test." + std::to_string(getpid()));
  fs::create_directories(folder);
  const std::string file = (folder / "a").string();
  EXPECT_TRUE(write_file(file, as_bytes("old")));
  fs::create_symlink(file, folder / "link");
  EXPECT_TRUE(write_file((folder / "link").string(), as_bytes("new")));
  EXPECT_TRUE(fs::is_symlink(folder / "link"));
  EXPECT_EQ(read_file(file).value(), std::vector<uint8_t>({'n', 'e', 'w'}));
  std::string error;
  EXPECT_FALSE(read_file(file, 2, &error));
  EXPECT_FALSE(error.empty());
  EXPECT_FALSE(write_file(folder.string(), as_bytes("x"), &error));
  EXPECT_FALSE(write_file((folder / "none" / "a").string(), as_bytes("x"), &error));
  EXPECT_FALSE(read_file("/dev/zero", 100, &error));
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2);  // no temporary file is left in the folder
  fs::remove_all(folder);
  EXPECT_EQ(safe_file_name("../a\\b\n"), ".._a_b_");
  EXPECT_EQ(safe_file_name(".."), "__");
  EXPECT_EQ(portable_file_name("Zelle: a?/\"b\""), "Zelle_ a___b_");
}

// As long as this object lives, even the superuser can't write where the file permissions forbid it.
struct WithoutOverride {
  WithoutOverride() { change(0); }
  ~WithoutOverride() { change(1u << CAP_DAC_OVERRIDE); }
  static void change(uint32_t on) {
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct data[2] = {};
    syscall(SYS_capget, &header, data);
    data[0].effective = (data[0].effective & ~(1u << CAP_DAC_OVERRIDE)) | (on & data[0].permitted);
    syscall(SYS_capset, &header, data);
  }
};

// The test takes away the right to write to the folder. So no new file can be made there, as in a folder of somebody
// else.
TEST(Files, AFileThatMayBeWrittenStaysTheSameWhereItsFolderIsClosed) {
  const std::string folder = testing::TempDir() + "platform_closed." + std::to_string(getpid()), file = folder + "/a";
  mkdir(folder.c_str(), 0700);
  ASSERT_TRUE(write_file(file, as_bytes("a longer text")));
  struct stat before, after;
  stat(file.c_str(), &before);
  chmod(folder.c_str(), 0500);
  for (const char* text : {"short", "the longest text of all"}) {
    const WithoutOverride plain;
    std::string error;
    EXPECT_TRUE(write_file(file, as_bytes(text), &error)) << error;
    EXPECT_TRUE(std::ranges::equal(read_file(file).value(), as_bytes(text)));
  }
  stat(file.c_str(), &after);
  EXPECT_EQ(before.st_ino, after.st_ino);
  chmod(folder.c_str(), 0700);
  std::filesystem::remove_all(folder);
}

TEST(Files, NewOnesFollowTheMaskAlsoFromSeveralThreads) {
  const std::string name = testing::TempDir() + "platform_mask." + std::to_string(getpid());
  const mode_t before = umask(027);
  const auto write = [](const std::string& path) {
    for (int i = 0; i < 2000; ++i) {
      struct stat info;
      ASSERT_TRUE(write_file(path, as_bytes("x"), nullptr, false) && stat(path.c_str(), &info) == 0);
      unlink(path.c_str());
      ASSERT_EQ(info.st_mode & 0777, 0640u);
    }
  };
  std::thread other(write, name + "a");
  write(name + "b");
  other.join();
  EXPECT_EQ(umask(before), 027u);
}

TEST(Md5, KnownDigests) {
  EXPECT_EQ(hex(md5({})), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(hex(md5(as_bytes("message digest"))), "f96b697d7cb7938d525a2f31aaf161d0");
  const std::string digits = "12345678901234567890123456789012345678901234567890123456789012345678901234567890";
  Md5 pieces;
  for (const char c : digits) pieces.update(as_bytes({&c, 1}));
  EXPECT_EQ(hex(pieces.final()), "57edf4a22be3c955ac49da2e2107b67a");
}

TEST(Bzip2, ExactLengthsOnly) {
  std::vector<uint8_t> data(100000);
  std::iota(data.begin(), data.end(), uint8_t{0});
  const auto packed = pack_bzip2(data);
  EXPECT_TRUE(unpack_bzip2_into(pack_bzip2({}), {}));
  std::vector<uint8_t> out(data.size());
  EXPECT_TRUE(unpack_bzip2_into(packed, out));
  EXPECT_EQ(out, data);
  EXPECT_FALSE(unpack_bzip2_into(packed, std::span(out).first(99999)));
  out.push_back(0);
  EXPECT_FALSE(unpack_bzip2_into(packed, out));
  out.pop_back();
  for (size_t cut = 0; cut < packed.size(); ++cut) {
    EXPECT_FALSE(unpack_bzip2_into(std::span(packed).first(cut), out));
  }
  auto longer = packed;
  longer.push_back(0);
  EXPECT_FALSE(unpack_bzip2_into(longer, out));
}

TEST(Events, OneWaiterTakesAnAutomaticOne) {
  Event manual(true), automatic(false);
  Event* both[] = {&manual, &automatic};
  EXPECT_EQ(wait_any(both, 0), -1);
  automatic.set();
  automatic.set();
  EXPECT_EQ(wait_any(both), 1);
  EXPECT_EQ(wait_any(both, 1), -1);
  manual.set();
  EXPECT_EQ(wait_any(both), 0);
  EXPECT_EQ(wait_any(both), 0);
  std::atomic<int> taken = 0;
  {
    std::vector<std::jthread> threads;
    for (int t = 0; t < 4; ++t) threads.emplace_back([&] { taken += automatic.wait(200); });
    automatic.set();
  }
  EXPECT_EQ(taken, 1);
}

TEST(Parallel, AThreadMayStillWorkWhenTheProcessEnds) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [] {
    std::atomic<bool> works = false;
    std::thread([&works, workers = std::make_shared<Workers>(4)] {
      for (works = true;;) workers->run([] { for_rows(1000, [](int, int) {}); });
    }).detach();
    while (!works) std::this_thread::yield();
    exit(7);
  };
  for (int i = 0; i < 5; ++i) EXPECT_EXIT(run(), testing::ExitedWithCode(7), "");
}

TEST(Parallel, CoversEveryRowOnce) {
  for (const int rows : {0, 1, 7, 1000}) {
    std::vector<int> seen(static_cast<size_t>(rows));
    for_rows(rows, [&](int first, int last) {
      for (int y = first; y < last; ++y) {
        for_rows(3, [&](int a, int b) { EXPECT_LT(a, b); });
        ++seen[static_cast<size_t>(y)];
      }
    });
    EXPECT_THAT(seen, testing::Each(1));
  }
  EXPECT_THROW(for_rows(100, [](int, int) { throw std::runtime_error("x"); }), std::runtime_error);
  Workers one(1);
  one.run([] {
    const auto self = std::this_thread::get_id();
    for_rows(100, [&](int, int) { EXPECT_EQ(std::this_thread::get_id(), self); });
  });
}

TEST(PackedDib, IsAValue) {
  PackedDib a = PackedDib::create(5, 3, 4);
  ASSERT_TRUE(a);
  EXPECT_EQ(a.view().stride, 4u);
  EXPECT_EQ(a.view().table[4 * 15], 255);
  EXPECT_EQ(a.block().size(), 40u + 64 + 12);
  a.edit().row(2)[0] = 0x12;
  const uint8_t* const place = a.view().rows;
  PackedDib b = a;
  EXPECT_TRUE(a.shares_with(b));
  b.edit().row(2)[0] = 0x34;
  EXPECT_EQ(a.view().rows, place);
  EXPECT_EQ(a.view().row(2)[0], 0x12);
  EXPECT_EQ(b.view().row(2)[0], 0x34);
  b = PackedDib();
  a.set_resolution({100, 200});
  EXPECT_EQ(a.view().rows, place);  // no other image uses the memory of `a`, so set_resolution() hasn't copied it
  EXPECT_EQ(a.resolution(), (Point32{100, 200}));
  for (const auto& [w, h, bits] : {std::tuple{0, 1, 8}, {1, -1, 8}, {1, 1, 16}, {INT32_MAX, INT32_MAX, 24}}) {
    EXPECT_FALSE(PackedDib::create(w, h, bits));
  }
  const PackedDib raw = PackedDib::create_raw(3, 2, 12, make_fourcc('G', 'B', 'R', 'G'));
  EXPECT_EQ(raw.view().stride, 8u);
  EXPECT_EQ(raw.bits(), 12);
}

TEST(PackedDib, ImportsForeignBlocks) {
  ByteWriter top_down;  // 2 x 2 pixels of 32 bits, top row first
  top_down.bytes({});
  for (const int v : {40, 2, -2}) top_down.i32(v);
  top_down.u16(1), top_down.u16(32);
  for (const int v : {0, 0, 5, 6, 0, 0}) top_down.i32(v);
  for (const uint32_t pixel : {0x00010203u, 0xFF040506u, 0x00070809u, 0x000A0B0Cu}) top_down.u32(pixel);
  const PackedDib image = PackedDib::import(top_down.data());
  ASSERT_TRUE(image);
  EXPECT_EQ(image.bits(), 24);
  EXPECT_EQ(hex({image.view().row(0), 6}), "0908070c0b0a");
  EXPECT_EQ(hex({image.view().row(1), 6}), "030201060504");
  EXPECT_EQ(image.resolution(), (Point32{5, 6}));

  const PackedDib own = PackedDib::create(5, 3, 1);
  std::vector<uint8_t> block(own.block().begin(), own.block().end());
  EXPECT_TRUE(PackedDib::import(block));
  for (size_t cut = 0; cut < block.size(); ++cut) EXPECT_FALSE(PackedDib::import(std::span(block).first(cut)));
  uint32_t seed = 1;
  for (int i = 0; i < 20000; ++i) {
    auto changed = block;
    for (int n = 0; n < 3; ++n) {
      seed = seed * 1664525 + 1013904223;
      changed[(seed >> 8) % 48] = static_cast<uint8_t>(seed >> 24);
    }
    // The result may be null or some image. This test only looks for wrong accesses to memory, which the address
    // sanitizer reports.
    PackedDib::import(changed);
  }
}

}  // namespace
}  // namespace platform
