#include "app/process/filters/kernel_list.h"

#include <QByteArray>
#include <filesystem>
#include <random>

#include "app/base/user_file.h"
#include "app/process/filters/testing_filters.h"
#include "platform/file.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes hex(const std::string& digits) {
  const QByteArray bytes = QByteArray::fromHex(digits.c_str());
  return {bytes.begin(), bytes.end()};
}

const std::string kOnePoint = "01000000 01000000 00000000 00000000 01000000 00000000  00000000 00000000 ";
const std::string kA = kOnePoint + "01000000 4100 05000000 ", kB = kOnePoint + "01000000 6200 05000000 ";
const std::string kOne = "FFFFFFFF 01000000 ", kTwo = "FFFFFFFF 02000000 ";

struct KernelFile : FiltersTest {
  void load(const Bytes& file) {
    std::filesystem::remove(path + ".damaged");
    platform::write_file(path, file, nullptr, false);
    list.load();
  }
  Bytes on_disk(const char* suffix = "") const { return platform::read_file(path + suffix).value_or(Bytes()); }

  const std::string path = user_file_path("conkernel.dat");
  KernelList list{KernelKind::Convolution};
};

TEST_F(KernelFile, IsWrittenInThePresentForm) {
  EXPECT_TRUE(path.ends_with("/conkernel.dat"));
  const std::pair<std::string, std::string> cases[] = {
      {kOne + kA, kOne + kA},
      {"FFFFFFFF 00000000", "FFFFFFFF 00000000"},
      {kTwo + kB + kA, kTwo + kA + kB},
      // The older form of the file, in which a weight of 0 stands for 1.
      {"01000000" + kOnePoint + "02000000 41E4 00000000", kOne + kOnePoint + "02000000 4100E400 01000000"},
      // The anchor (5, -1) is moved into the grid of 2 x 2, and the point stays in its cell (0, 1).
      {kOne + "02000000 02000000 05000000 FFFFFFFF 01000000 07000000 FBFFFFFF FEFFFFFF 00000000 02000000",
       kOne + "02000000 02000000 01000000 00000000 01000000 07000000 FFFFFFFF FFFFFFFF 00000000 02000000"},
  };
  for (const auto& [read, written] : cases) {
    load(hex(read));
    list.save();
    EXPECT_EQ(on_disk(), hex(written)) << read;
  }
  expect_told({});
}

TEST_F(KernelFile, DamageCostsOnlyWhatCannotBeRead) {
  const Bytes whole = hex(kTwo + kA + kB), first = hex(kOne + kA);
  for (size_t length = 0; length < whole.size(); ++length) {
    const Bytes cut(whole.begin(), whole.begin() + static_cast<ptrdiff_t>(length));
    load(cut);
    EXPECT_EQ(on_disk(".damaged"), cut);
    list.load();  // the damaged file was replaced, so there is no second message
    EXPECT_EQ(list.kernels().size(), length < first.size() ? 25u : 1u) << length;
    EXPECT_EQ(std::exchange(answers.asked, {}).size(), 1) << length;
  }
  Bytes outside = whole;
  outside[32] = 1;  // moves a point of the first record out of the kernel's grid, so the record isn't read
  load(outside);
  EXPECT_EQ(on_disk(), hex(kOne + kB));

  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    Bytes changed = whole;
    for (int n = 0; n < 3; ++n)
      changed[random() % changed.size()] = random() % 2 ? 0xFF : static_cast<uint8_t>(random());
    load(changed);
    for (const DibKernel& kernel : list.kernels()) ASSERT_TRUE(dib_kernel_valid(kernel));
  }
}

TEST_F(KernelFile, StartingAnewKeepsTheFormerFileAndAFailedSaveIsTold) {
  load(hex(kOne + kA));
  list.start_anew();
  list.start_anew();
  EXPECT_EQ(on_disk(".old"), hex(kOne + kA));
  list.load();
  EXPECT_EQ(list.kernels().size(), 25u);
  expect_told({});
  std::filesystem::remove(path);
  std::filesystem::create_directory(path);
  list.save();
  EXPECT_EQ(answers.asked.size(), 1);
}

}  // namespace
