#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <fstream>

#include "morvessa/testing_files.h"
#include "platform/bytes.h"
#include "platform/file.h"

namespace morvessa {
namespace {

constexpr uint32_t kMono = make_fourcc('Y', 'Y', 'Y', 'Y'), kGbrg = make_fourcc('G', 'B', 'R', 'G');
const auto kStart = std::chrono::system_clock::from_time_t(1709618828);  // 2024-03-05 06:07:08 UTC

// Returns a raw frame that becomes brighter from its top left, where it has the level i of 255, to its bottom right.
PackedDib frame_of(int i, int width = 64, int height = 48, int bits = 12) {
  PackedDib frame = PackedDib::create_raw(width, height, bits, kMono);
  const DibEdit edit = frame.edit();
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const int value = (i + x + height - 1 - y) * ((1 << bits) - 1) / 255;
      edit.row(y)[bits > 8 ? 2 * x : x] = static_cast<uint8_t>(value);
      if (bits > 8) edit.row(y)[2 * x + 1] = static_cast<uint8_t>(value >> 8);
    }
  }
  return frame;
}

void record(const std::string& path, int frames, uint32_t fourcc = kMono) {
  SerWriter writer;
  std::string error;
  ASSERT_TRUE(writer.open(path, 64, 48, 12, fourcc, full_info(), error)) << error;
  for (int i = 0; i < frames; ++i)
    ASSERT_TRUE(writer.write(frame_of(i).view(), kStart + std::chrono::milliseconds(1100 * i)));
  ASSERT_TRUE(writer.close(error)) << error;
}

int top_left(const PackedDib& image) {
  return image ? image.view().row(image.height() - 1)[0] : -1;
}

TEST(Ser, RecordsFramesAndTheirTimes) {
  setenv("TZ", "UTC-2", 1);
  tzset();
  const TestFolder folder;
  record(folder / "a.ser", 5);
  unsetenv("TZ");
  tzset();
  const auto bytes = platform::read_file(folder / "a.ser");
  ASSERT_EQ(bytes->size(), 30938u);
  platform::ByteReader in(*bytes);
  in.skip(38);
  EXPECT_EQ(in.u32(), 5u);
  in.skip(170 - 42);
  EXPECT_EQ(in.i64(), 638452156280000000);
  in.skip(30898 - 178);
  EXPECT_EQ(in.i64(), 638452156280000000);
  EXPECT_EQ(in.i64(), 638452156291000000);

  ImageFile file;
  std::string error;
  ASSERT_TRUE(Morvessa_Open(folder / "a.ser", file, error)) << error;
  EXPECT_EQ(file.info.observer, "Observer");
  EXPECT_EQ(file.info.model, "Model 5");
  EXPECT_EQ(Morvessa_Kind(folder / "a.ser"), kFormatSer);
  EXPECT_TRUE(Morvessa_Thumbnail(folder / "a.ser", 32));
}

// While a recording goes on, the header of its file must already count all frames except those of the last second.
// After a power failure, other programs find only the frames that the header counts.
TEST(Ser, TheHeaderCountsAllButTheLastSecond) {
  const TestFolder folder;
  SerWriter writer;
  std::string error;
  ASSERT_TRUE(writer.open(folder / "a.ser", 64, 48, 12, kMono, {}, error)) << error;
  for (const int tenths : {0, 4, 9, 13, 19}) {
    ASSERT_TRUE(writer.write(frame_of(0).view(), kStart + std::chrono::milliseconds(100 * tenths)));
  }
  const auto bytes = platform::read_file(folder / "a.ser");
  platform::ByteReader in(*bytes);
  in.skip(38);
  EXPECT_EQ(in.u32(), 4u);
  in.skip(170 - 42);
  EXPECT_EQ(in.i64(), 638452156280000000);
  EXPECT_FALSE(writer.write(frame_of(0, 64, 48, 8).view())) << "half as many bytes";
}

TEST(Ser, StepsAndSeeksWithinTheFramesThatAreThere) {
  const TestFolder folder;
  record(folder / "a.ser", 5);
  SerReader reader;
  std::string error;
  ASSERT_TRUE(reader.open(folder / "a.ser", error)) << error;
  const struct {
    int32_t code;
    int shown, index;
  } steps[] = {{-1, 0, 0}, {INT32_MIN, -1, 0}, {1, 1, 1},         {-5, 4, 4},
               {1, -1, 4}, {-6, -1, 4},        {INT32_MIN, 3, 3}, {0, -1, 3}};
  for (const auto& step : steps) {
    EXPECT_EQ(top_left(ser_read_frame(reader, step.code)), step.shown) << step.code;
    EXPECT_EQ(reader.index(), step.index);
    EXPECT_EQ(reader.info().date_original, capture_date(kStart + std::chrono::milliseconds(1100 * step.index)));
  }
}

TEST(Ser, CountsWholeFramesWhateverTheHeaderTells) {
  const TestFolder folder;
  record(folder / "a.ser", 5);
  Bytes bytes = *platform::read_file(folder / "a.ser");
  bytes.resize(178 + 64 * 48 * 2 * 11 / 2);  // the file now ends in the middle of a sixth frame
  SerReader reader;
  std::string error;
  for (const uint32_t count : {0u, 5u, 1000000u}) {
    memcpy(&bytes[38], &count, 4);
    platform::write_file(folder / "b.ser", bytes);
    ASSERT_TRUE(reader.open(folder / "b.ser", error)) << error;
    EXPECT_EQ(reader.frames(), 5);
    EXPECT_TRUE(reader.info().date_original.starts_with("2024-03-05T"));
    EXPECT_TRUE(reader.read_at(1));
    EXPECT_EQ(reader.info().date_original, "") << "its pixels are no time";
  }
  const int32_t side = 65536;
  memcpy(&bytes[26], &side, 4);
  memcpy(&bytes[30], &side, 4);
  platform::write_file(folder / "b.ser", bytes);
  EXPECT_FALSE(reader.open(folder / "b.ser", error));
  EXPECT_EQ(reader.frames(), 0);
}

TEST(Ser, FindsTheByteOrderItselfAndNeverTrustsTheFlag) {
  const TestFolder folder;
  {
    SerWriter writer;
    std::string error;
    ASSERT_TRUE(writer.open(folder / "a.ser", 200, 20, 16, kMono, {}, error));
    ASSERT_TRUE(writer.write(frame_of(1, 200, 20, 16).view()));
  }
  const Bytes little = *platform::read_file(folder / "a.ser");
  for (const bool swapped : {false, true}) {
    for (const uint8_t flag : {0, 1}) {
      Bytes bytes = little;
      bytes[22] = flag;
      for (size_t i = 178; swapped && i < 178 + 200 * 20 * 2; i += 2) std::swap(bytes[i], bytes[i + 1]);
      platform::write_file(folder / "b.ser", bytes);
      SerReader reader;
      std::string error;
      ASSERT_TRUE(reader.open(folder / "b.ser", error)) << error;
      const PackedDib image = reader.read_at(0);
      for (int x = 0; x < 200; ++x) ASSERT_EQ(image.view().row(19)[x], x + 1) << swapped << flag;
    }
  }
  Bytes eight_bits = little;
  for (size_t i = 178; i < 178 + 200 * 20 * 2; i += 2) eight_bits[i] = 0;
  platform::write_file(folder / "c.ser", eight_bits);
  ImageFile file;
  std::string error;
  ASSERT_TRUE(Morvessa_Open(folder / "c.ser", file, error)) << error;
  EXPECT_EQ(file.image.view().row(19)[99], 100);
}

TEST(Ser, PicturesComeBackAsTheyWere) {
  const TestFolder folder;
  for (const int bits : {8, 24}) {
    const PackedDib image = test_image(31, 17, bits);
    SerWriter writer;
    std::string error;
    ASSERT_TRUE(writer.open(folder / "a.ser", 31, 17, bits, 0, {}, error)) << error;
    ASSERT_TRUE(writer.write(image.view()));
    SerReader reader;  // must be able to read the file while it is still being recorded
    ASSERT_TRUE(reader.open(folder / "a.ser", error)) << error;
    EXPECT_TRUE(same_pixels(reader.read_at(0), image));
    EXPECT_FALSE(writer.write(test_image(30, 17, bits).view()));
    EXPECT_FALSE(writer.close(error));
    EXPECT_NE(error, "");
  }
}

TEST(Ser, AFullDiskEndsTheRecordingAndIsTold) {
  SerWriter writer;
  std::string error;
  EXPECT_FALSE(writer.open("/dev/full", 64, 48, 12, kMono, {}, error));
  EXPECT_NE(error, "");
  EXPECT_FALSE(writer.write(frame_of(0).view()));
}

// The disk is full when the sixth frame is written. The times of the frames take the room that was too small for that
// frame. If they need more room, the last frame is dropped.
TEST(Ser, WhatAFullDiskLeavesHasItsTimes) {
  const TestFolder folder;
  const rlim_t whole = 178 + 5 * 64 * 48 * 2;
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  const auto usual = signal(SIGXFSZ, SIG_IGN);
  for (const auto& [rest, frames] : {std::pair(6000, 5), {40, 5}, {39, 4}, {0, 4}}) {
    const rlimit little{whole + static_cast<rlim_t>(rest), before.rlim_max};
    SerWriter writer;
    std::string error;
    ASSERT_TRUE(writer.open(folder / "a.ser", 64, 48, 12, kMono, {}, error)) << error;
    setrlimit(RLIMIT_FSIZE, &little);
    for (int i = 0; i < 6; ++i)
      EXPECT_EQ(writer.write(frame_of(i).view(), kStart + std::chrono::milliseconds(10 * i)), i < 5);
    EXPECT_FALSE(writer.close(error));
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_NE(error, "");
    SerReader reader;
    ASSERT_TRUE(reader.open(folder / "a.ser", error)) << error;
    EXPECT_EQ(reader.frames(), frames) << rest;
    EXPECT_EQ(top_left(reader.read_at(frames - 1)), frames - 1);
    EXPECT_EQ(reader.info().date_original, capture_date(kStart + std::chrono::milliseconds(10 * (frames - 1))));
  }
  signal(SIGXFSZ, usual);
}

TEST(Ser, DamagedFilesAreRefusedOrGiveFrames) {
  const TestFolder folder;
  {
    SerWriter writer;
    std::string error;
    ASSERT_TRUE(writer.open(folder / "a.ser", 12, 9, 12, kGbrg, {}, error));
    for (int i = 0; i < 2; ++i) ASSERT_TRUE(writer.write(frame_of(i, 12, 9).view()));
  }
  const Bytes good = *platform::read_file(folder / "a.ser");
  const auto look = [&](const Bytes& bytes) {
    std::ofstream(folder / "b.ser", std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    SerReader reader;
    std::string error;
    if (!reader.open(folder / "b.ser", error)) return;
    EXPECT_GT(reader.frames(), 0);
    EXPECT_TRUE(reader.read_at(reader.frames() - 1));
  };
  for (size_t size = 0; size < good.size(); ++size)
    look(Bytes(good.begin(), good.begin() + static_cast<ptrdiff_t>(size)));
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    Bytes bytes = good;
    for (int n = 0; n < 3; ++n) bytes[14 + random() % 30] = static_cast<uint8_t>(random() % 2 ? random() : 0);
    look(bytes);
  }
}

}  // namespace
}  // namespace morvessa
