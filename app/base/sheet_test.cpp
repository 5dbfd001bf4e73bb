// Tests the cells of a workbook, and its pictures.
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <zlib.h>

#include <QApplication>
#include <QDialog>
#include <QTemporaryDir>
#include <QThread>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <map>

#include "app/base/sheet_writer.h"
#include "platform/bytes.h"
#include "platform/file.h"
#include "ui/ask.h"

using testing::HasSubstr;

namespace {

// Returns the content of each file inside a zip file, by the file's name. The zip file ends with a list of these files.
std::map<std::string, std::string> unzip(std::span<const uint8_t> zip) {
  std::map<std::string, std::string> files;
  platform::ByteReader end(zip.last(22));
  end.skip(16);
  platform::ByteReader list(zip.subspan(end.u32()));
  while (list.u32() == 0x02014b50) {
    list.skip(16);
    const uint32_t packed = list.u32(), size = list.u32();
    const uint16_t name = list.u16(), extra = list.u16(), comment = list.u16();
    list.skip(8);
    const uint32_t at = list.u32();
    const auto text = list.bytes(name);
    list.skip(extra + comment);
    platform::ByteReader head(zip.subspan(at + 8, 22));
    const bool stored = head.u16() == 0;
    head.skip(16);
    const size_t start = at + 30 + head.u16() + head.u16();
    std::string data(size, '\0');
    if (stored) {
      std::copy_n(zip.begin() + static_cast<ptrdiff_t>(start), size, data.begin());
    } else {
      z_stream z{};
      inflateInit2(&z, -15);
      z.next_in = const_cast<uint8_t*>(zip.data()) + start;
      z.avail_in = packed;
      z.next_out = reinterpret_cast<uint8_t*>(data.data());
      z.avail_out = size;
      EXPECT_EQ(inflate(&z, Z_FINISH), Z_STREAM_END);
      inflateEnd(&z);
    }
    files[{text.begin(), text.end()}] = data;
  }
  return files;
}

PackedDib black(int width, int height) {
  PackedDib image = PackedDib::create(width, height, 24);
  image.set_resolution({500000, 500000});
  const DibEdit edit = image.edit();
  memset(edit.rows, 0, edit.stride * static_cast<size_t>(height));
  return image;
}

}  // namespace

TEST(Sheet, cells_and_pictures) {
  const QTemporaryDir folder;
  const QString path = folder.filePath("a.xlsx");
  const auto picture = [] {
    EXPECT_EQ(QThread::currentThread(), qApp->thread());
    return black(60, 30);
  };
  const Sheet sheet{.titles = {"Name", "Area"},
                    .rows = {{{"007"}, {"12.50", 12.5041}}, {{"=1+1"}, {"1.0, 2.0"}}},
                    .pictures = {picture, picture}};
  ui::Answers answers;
  ASSERT_TRUE(write_sheet(nullptr, path, sheet));
  const auto file = platform::read_file(path.toStdString());
  ASSERT_TRUE(file);
  auto files = unzip(*file);
  const std::string& cells = files["xl/worksheets/sheet1.xml"];
  EXPECT_THAT(cells, HasSubstr("<v>12.5041</v>"));
  EXPECT_THAT(files["xl/styles.xml"], HasSubstr("\"0.00\""));
  EXPECT_THAT(cells, testing::Not(HasSubstr("<f>")));  // the text "=1+1" doesn't become a formula
  for (const char* text : {"<t>007</t>", "<t>=1+1</t>", "<t>1.0, 2.0</t>"})
    EXPECT_THAT(files["xl/sharedStrings.xml"], HasSubstr(text));
  // The pictures are below the table.
  EXPECT_THAT(files["xl/drawings/drawing1.xml"], HasSubstr("<xdr:row>4</xdr:row>"));
  EXPECT_THAT(files["xl/drawings/drawing1.xml"], HasSubstr("<xdr:row>7</xdr:row>"));
  // The picture is 40 points wide, whatever its resolution and the columns' widths.
  EXPECT_THAT(files["xl/drawings/drawing1.xml"], HasSubstr("<xdr:ext cx=\"508000\""));
  EXPECT_THAT(files["xl/drawings/drawing1.xml"], testing::Not(HasSubstr("<xdr:to>")));
  EXPECT_FALSE(write_sheet(nullptr, folder.filePath("none/a.xlsx"), sheet));
  EXPECT_EQ(answers.asked.size(), 1);
}

TEST(Sheet, a_full_disk_is_told) {
  const QTemporaryDir folder;
  const Sheet sheet{.titles = {"Value"}, .rows = std::vector<std::vector<SheetCell>>(5000, {{"1.25", 1.25}})};
  ui::Answers answers;
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // The size limit for files is too small for the unpacked table, which is written first, though the packed workbook
  // would fit. The user must be told.
  const rlimit little{65536, usual.rlim_max};
  const auto old = signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &little);
  EXPECT_FALSE(write_sheet(nullptr, folder.filePath("a.xlsx"), sheet));
  setrlimit(RLIMIT_FSIZE, &usual);
  signal(SIGXFSZ, old);
  ASSERT_EQ(answers.asked.size(), 1);
  EXPECT_TRUE(answers.asked[0].contains(QString::fromStdString(platform::error_text(ENOSPC))));
}

TEST(Sheet, cancel_leaves_no_file) {
  const QTemporaryDir folder;
  const QString path = folder.filePath("a.xlsx");
  ASSERT_TRUE(QFile(path).open(QIODevice::WriteOnly));
  int made = 0;
  const auto picture = [&] {
    if (++made == 2) static_cast<QDialog*>(QApplication::activeModalWidget())->reject();
    return black(60, 30);
  };
  ui::Answers answers;
  EXPECT_FALSE(write_sheet(nullptr, path, {.pictures = {picture, picture, picture}}));
  EXPECT_EQ(made, 2);
  EXPECT_FALSE(QFile::exists(path));
  EXPECT_TRUE(answers.asked.isEmpty());
}
