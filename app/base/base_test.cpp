#include <gmock/gmock.h>

#include <QApplication>
#include <QDialog>
#include <QDir>
#include <QFileInfo>
#include <QLineEdit>
#include <QTemporaryDir>
#include <QTimer>
#include <cmath>

#include "app/base/app_state.h"
#include "app/base/capture_names.h"
#include "app/base/config.h"
#include "app/base/magn.h"
#include "app/base/ruler_steps.h"
#include "app/base/targets.h"
#include "app/base/units.h"
#include "app/base/user_file.h"
#include "platform/clock.h"
#include "platform/md5.h"
#include "ui/ask.h"

namespace {

std::string tail(const std::vector<uint8_t>& file) {
  return platform::hex(std::span(file).last(16));
}

TEST(Config, TakesWhatIsSoundAndNeverHalfOfAFile) {
  QString error;
  const Config full = parse_config(R"(<ortelan company="A/B" application="Scope" mode="astronomy" opencamera="true">
    <library zentrix="../x.so" quorlan="other.so"/>
    <unit><a abbr="mm" ratio="1000"/><b abbr="big" ratio="1e37"/><c abbr="" ratio="1"/><d abbr="fur" ratio="1,5"/></unit>
    <wdmdshow><x pidvid="vid_1&amp;pid_2" fbs="true" nxp="TRUE"/></wdmdshow><new/></ortelan>)",
                                   error);
  EXPECT_EQ(error, "");
  EXPECT_EQ(full.company, "A_B");
  EXPECT_EQ(full.application, "Scope");
  EXPECT_TRUE(full.astronomy && full.open_camera);
  EXPECT_EQ(full.zentrix, "libzentrix.so");  // the configuration named a path, which is refused
  EXPECT_EQ(full.quorlan, "other.so");
  ASSERT_EQ(full.units.size(), 1u);
  EXPECT_EQ(full.units[0].factor, 1000);
  EXPECT_TRUE(full.devices.empty());  // the configuration's device table is for microscope mode only

  std::string many = "<ortelan><unit>";
  for (int i = 0; i < 12; ++i) many += "<u abbr='u" + std::to_string(i) + "' ratio='1'/>";
  EXPECT_EQ(parse_config(many + "</unit></ortelan>", error).units.size(), 11u);
  EXPECT_EQ(error, "");

  const Config broken = parse_config("<ortelan application='X'>\n<unit", error);
  EXPECT_THAT(error.toStdString(), testing::HasSubstr("(2)"));
  EXPECT_EQ(broken.application, "Ortelan");
  error.clear();
  parse_config("<other/>", error);
  EXPECT_NE(error, "");
}

TEST(Setting, ANumberOutsideGivesABound) {
  enum class Choice { A, B, C };
  constexpr Setting<int> as_signed{"Test", "Number", 7, 2, 9}, as_unsigned{"Test", "Number", 7, 2, 9, kAsUnsigned};
  constexpr Setting<Choice> choice{"Test", "Number", Choice::C, Choice::C};
  EXPECT_EQ(as_signed.read(), 7);
  EXPECT_EQ(as_signed.read(8), 8);
  EXPECT_EQ(choice.read(), Choice::C);
  for (const auto& [stored, low, high, mode] : {std::tuple(5, 5, 5, 2), {1, 2, 2, 1}, {10, 9, 9, 2}, {-1, 2, 9, 0}}) {
    as_signed.write(stored);
    EXPECT_EQ(as_signed.read(), low) << stored;
    EXPECT_EQ(as_unsigned.read(), high) << stored;
    EXPECT_EQ(choice.read(), Choice{mode}) << stored;
  }
  // The value must not only be kept in memory, but also be stored.
  EXPECT_EQ(settings_section("Test").dword("Number"), 0xFFFFFFFFu);
}

TEST(Magnifications, FileHasItsDigestAndRefusesNonsense) {
  std::vector<MagnEntry> table;
  int index = -1;
  EXPECT_EQ(tail(magn_write({}, -1)), "94e31ae526506c76c730ad32512a4a16");
  const auto file = magn_write({{"10X", 500000, "mm"}}, 0);
  EXPECT_EQ(tail(file), "7aceac9324459e52fa7cabb64544b80d");
  ASSERT_EQ(file.size(), 106516u);
  EXPECT_TRUE(magn_read(file, table, index));
  EXPECT_EQ(table, (std::vector<MagnEntry>{{"10X", 500000, "mm"}}));
  EXPECT_EQ(index, 0);
  auto changed = file;
  changed[64] ^= 1;
  EXPECT_FALSE(magn_read(changed, table, index));
  EXPECT_FALSE(magn_read(std::span(file).first(file.size() - 1), table, index));
  EXPECT_EQ(table.size(), 1u);
  // Entries without a name, or with an infinite or undefined value, are dropped. The index still belongs to the same
  // entry.
  EXPECT_TRUE(
      magn_read(magn_write({{"nan", NAN, ""}, {"4X", 1, ""}, {"inf", INFINITY, ""}, {"", 5, ""}, {"20X", 2, ""}}, 4),
                table, index));
  EXPECT_EQ(table.size(), 2u);
  EXPECT_EQ(index, 1);
}

TEST(Magnifications, EachCameraHasItsOwn) {
  Magnifications& all = magnifications();
  const MagnEntry ten{"10X", 500, "mm"}, twenty{"20X", 1000, "mm"}, other_ten{"10X", 300, "mm"};
  const auto in_use = [&](const char* camera) {
    all.put_source(camera);
    return all.current() ? all.current()->name.toStdString() : "none";
  };
  all.put({ten, twenty}, 1);
  EXPECT_EQ(in_use("Colour"), "none");
  all.choose(1);
  EXPECT_EQ(in_use("Mono"), "none");
  all.choose(0);
  EXPECT_EQ(in_use(""), "none");  // the empty name stands for a film, which starts without a magnification
  all.choose(0);
  EXPECT_EQ(in_use("Colour"), "20X");
  all.choose(-1);
  EXPECT_EQ(in_use(""), "none");
  all.put({other_ten, twenty}, -1);
  EXPECT_EQ(in_use("Colour"), "none");
  EXPECT_EQ(in_use("Mono"), "none") << "the name means another scale now";
  all.put({}, -1);
}

TEST(Targets, FileIsCheckedToTheLastByte) {
  EXPECT_EQ(platform::hex(tgt_write({"M31"})), "5447543101000000030000004d0033003100322b7cd50cce365d8f2f4efe2e3c9eca");
  EXPECT_EQ(platform::hex(tgt_write({})), "544754310000000033512fa81a32a3fb69d9ac743cf23340");
  const auto file = tgt_write({"M31", "C/2022 E3"});
  QStringList list;
  EXPECT_TRUE(tgt_read(file, list));
  EXPECT_EQ(list, (QStringList{"M31", "C/2022 E3"}));
  for (size_t cut = 0; cut < file.size(); ++cut) EXPECT_FALSE(tgt_read(std::span(file).first(cut), list));
  // These files have a correct digest, but a wrong count or length. They must be refused.
  for (const auto& [at, value] : {std::pair{4, 0xFF}, {7, 0x7F}, {8, 0}, {11, 0x80}}) {
    std::vector<uint8_t> forged(file.begin(), file.end() - 16);
    forged[static_cast<size_t>(at)] = static_cast<uint8_t>(value);
    const auto digest = platform::md5(forged);
    forged.insert(forged.end(), digest.begin(), digest.end());
    EXPECT_FALSE(tgt_read(forged, list)) << at;
  }
}

TEST(Units, OwnUnitsFollowTheBuiltInOnes) {
  load_unit_file({});
  EXPECT_EQ(unit_count(), 6);
  UnitTable own = units().table();
  own[6] = {false, true, 4.97e-3, "Furlong", "fur", "fur"};
  const auto file = write_units(own, kMultiplesOfPi, 6);
  EXPECT_EQ(file.size(), 2682u);
  UnitTable table = own;
  table[6] = {};
  AngleUnit angle = kDegrees;
  int current = 0;
  EXPECT_TRUE(read_units(file, table, angle, current));
  EXPECT_EQ(table, own);
  EXPECT_EQ(angle, kMultiplesOfPi);
  EXPECT_EQ(current, 6);
  auto changed = file;
  changed[100] ^= 1;
  EXPECT_FALSE(read_units(changed, table, angle, current));
  EXPECT_EQ(unit_count(table), 6);
  EXPECT_EQ(current, 0);
  QString text = "5 ";
  units().choose(4);
  append_area_unit_symbol(text, true);
  EXPECT_EQ(text, "5 um²");
  units().choose(0);
}

TEST(Rulers, StepsEndForEveryNumber) {
  const auto step = [](double factor, double calibration, double a, double b, int c) {
    const RulerStep s = ruler_tick_step(factor, calibration, a, b, c);
    return std::pair(s.step, s.exponent);
  };
  EXPECT_EQ(step(1e6, 1e6, 1, 1, 1), std::pair(1.0, 2));
  EXPECT_EQ(step(1e6, 1e6, 1, 2, 1), std::pair(2.0, 2));
  EXPECT_EQ(step(1e6, 1e6, 1, 1, 20), std::pair(20.0, 2));
  for (const double bad : {0.0, -1.0, double(INFINITY), double(NAN)})
    EXPECT_EQ(step(1, bad, 1, 1, 1), std::pair(1.0, 0));
  const std::vector<std::array<int, 3>> pixels{{1, 1, 10}, {2, 1, 5},     {1, 4, 50},    {1, 100, 500},
                                               {16, 1, 1}, {3, 100, 200}, {1, 200, 1000}};
  for (const auto& [num, den, expected] : pixels) EXPECT_EQ(ruler_pixel_step(num, den), expected);
}

// A file that can't be read must stay as it is, since it isn't necessarily damaged: the disk may fail, or a right may
// be missing. Here the file can't be read at first because it is larger than the limit.
TEST(UserFile, OnlyADamagedOneIsSetAside) {
  const QTemporaryDir data;
  const QByteArray former = qgetenv("XDG_DATA_HOME");
  qputenv("XDG_DATA_HOME", data.path().toUtf8());
  ui::Answers answers;
  const std::vector<uint8_t> five(5);
  const QString path = QString::fromStdString(user_file_path("my.dat"));
  ASSERT_TRUE(write_user_file("my.dat", five));
  read_user_file("my.dat", 4, [](auto) { return true; });  // fails: the file is too large, but must not be overwritten
  EXPECT_FALSE(write_user_file("my.dat", {}));
  EXPECT_EQ(QFileInfo(path).size(), 5);
  EXPECT_EQ(answers.asked.size(), 2);
  for (const char* aside : {".damaged", ".damaged2"}) {
    read_user_file("my.dat", 5, [](auto) { return false; });
    EXPECT_TRUE(QFileInfo::exists(path + aside));
    EXPECT_TRUE(write_user_file("my.dat", five));
  }
  qputenv("XDG_DATA_HOME", former);
}

class Names : public testing::Test {
 protected:
  void SetUp() override {
    forget_settings();
    app().image_counter = app().record_counter = 0;
    g_astro_mode = false;
  }
  void TearDown() override { g_astro_mode = false; }
  QTemporaryDir folder;
  const QDateTime time{{2024, 3, 5}, {6, 7, 8}};
  void touch(const QString& path) {
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
  }
};

TEST_F(Names, ImagesOfAllPatternsAreUnique) {
  kExtension.write("png");
  const QString base = folder.path();
  EXPECT_EQ(MakeCaptureFileName(base, {time}), base + "/0001.png");
  EXPECT_EQ(MakeCaptureFileName(base, {time}), base + "/0002.png");
  kPrefix.write("5%2C/../b");
  kAutoSubdir.write(SubFolder::Days);
  kNameFormat.write(NameFormat::DashedTime);
  const QString named = base + "/2024/03/05/5%2C_.._b-2024-03-05-06-07-08";
  EXPECT_EQ(MakeCaptureFileName(base, {time}), named + ".png");
  touch(named + ".png");
  EXPECT_EQ(MakeCaptureFileName(base, {time}), named + "(2).png");
  EXPECT_EQ(MakeCaptureFileName(base, {.time = time, .raw = true}), named + ".dng");
  kExtension.write("jpg");
  EXPECT_EQ(MakeCaptureFileName(base, {time, {70000, 10}}), named + "(2).png");  // a JPEG file can't have this size
  EXPECT_FALSE(MakeCaptureFileName("", {time}));
}

TEST_F(Names, ATakenNumberGetsAnotherBehindIt) {
  kExtension.write("png");
  // These files are left from an earlier day. No new file may get the name of one of them.
  for (const char* const name : {"0001.png", "0002.png", "0002(2).png"}) touch(folder.filePath(name));
  const int window = next_image_number();
  EXPECT_EQ(MakeCaptureFileName(folder.path(), {time}), folder.filePath("0002(3).png"));
  EXPECT_EQ(MakeCaptureFileName(folder.path(), {time}), folder.filePath("0003.png"));
  EXPECT_EQ(MakeCaptureFileName(folder.path(), {.time = time, .number = window}), folder.filePath("0001(2).png"));
  files_to_come() = {folder.filePath("0004.png")};  // this file doesn't exist yet, but its name is taken
  EXPECT_EQ(MakeCaptureFileName(folder.path(), {time}), folder.filePath("0004(2).png"));
  files_to_come().clear();
}

TEST_F(Names, EachImageGoesToTheFolderOfItsDay) {
  kAutoSubdir.write(SubFolder::Date);
  kNameFormat.write(NameFormat::Time);
  for (const char* const day : {"20240305", "20240306"})
    EXPECT_EQ(MakeCaptureFileName(folder.path(), {QDateTime::fromString(day, "yyyyMMdd")}),
              folder.filePath(QString(day) + '/' + day + "000000.jpg"));
}

TEST_F(Names, SubFoldersOfTheAstronomyMode) {
  const std::vector<std::pair<QString, QString>> with_and_without{{"", ""},
                                                                  {"/M31", ""},
                                                                  {"/20240305", "/20240305"},
                                                                  {"/2024/03/05", "/2024/03/05"},
                                                                  {"/M31/20240305", "/20240305"},
                                                                  {"/M31/2024/03/05", "/2024/03/05"},
                                                                  {"/20240305/M31", "/20240305"},
                                                                  {"/2024/03/05/M31", "/2024/03/05"},
                                                                  {"", ""}};
  for (int scheme = 0; scheme < 9; ++scheme) {
    app().targets = {"M31", "C/../x"};
    set_target("M31");
    EXPECT_EQ(AppendCaptureSubfolder("b", SubFolder{scheme}, time),
              "b" + with_and_without[static_cast<size_t>(scheme)].first);
    set_target({});
    EXPECT_EQ(AppendCaptureSubfolder("b", SubFolder{scheme}, time),
              "b" + with_and_without[static_cast<size_t>(scheme)].second);
  }
  set_target("C/../x");
  EXPECT_EQ(AppendCaptureSubfolder("b", SubFolder::Target, time), "b/C_.._x");
}

TEST_F(Names, AnExposureKeepsItsTargetAndTypeWhenTheNextIsChosen) {
  app().targets = {"M31", "M42"};
  set_target("M31");
  platform::pause_ms(50);
  const QDateTime began = QDateTime::currentDateTime();
  platform::pause_ms(50);
  set_target("M42");
  set_image_type("Dark Frame");
  EXPECT_EQ(aim_at(began).target + aim_at(began).image_type, "M31Light Frame");
  EXPECT_EQ(present_aim().target + present_aim().image_type, "M42Dark Frame");
  platform::pause_ms(50);
  setenv("TZ", "UTC+5", 1);  // a journey to another time zone must change nothing
  EXPECT_EQ(aim_at(QDateTime::currentDateTime()).target, "M42");
  unsetenv("TZ");
}

TEST_F(Names, RecordingsPassOverTakenNumbers) {
  g_astro_mode = true;
  kRecordFolder.write(folder.path());
  kRecordSubdir.write(SubFolder::None);
  kLimitFrame.write(5);
  kLimitFrameOn.write(true);
  for (const char* const name : {"0001.ser", "0002.ser", "0004.avi"}) touch(folder.filePath(name));
  auto path = make_record_path(true, nullptr);
  ASSERT_TRUE(path);
  EXPECT_EQ(path->path, folder.filePath("0003.ser"));
  EXPECT_EQ(path->frame_limit, 5);
  EXPECT_EQ(path->time_limit, 0);
  EXPECT_EQ(make_record_path(true, nullptr)->path, folder.filePath("0004.ser"));

  kRecordRename.write(true);
  const std::pair<const char*, const char*> names[] = {{"Io/Europa 1.5", "Io_Europa 1.5.ser"},
                                                       {"Io.SER", "Io.ser"},
                                                       {"0001", "0001(1).ser"},
                                                       {"Sun.raw", "Sun.raw.ser"},
                                                       {".avi", ".avi.ser"}};
  for (const auto& [typed, name] : names) {
    QTimer::singleShot(0, [typed] {
      auto& dialog = dynamic_cast<QDialog&>(*QApplication::activeModalWidget());
      dialog.findChild<QLineEdit*>()->setText(typed);
      dialog.accept();
    });
    EXPECT_EQ(make_record_path(true, nullptr)->path, folder.filePath(name));
  }
}

TEST_F(Names, ATypeThatTheModeDoesntWriteGivesItsUsualOne) {
  const struct {
    const char *stored, *microscope, *astronomy;
  } cases[] = {{"", "jpg", "png"}, {" TIF (Tagged)", "tif", "tif"}, {"fit", "jpg", "fit"}, {"dng", "jpg", "png"}};
  for (const auto& c : cases) {
    kExtension.write(c.stored);
    g_astro_mode = false;
    EXPECT_EQ(capture_extension(), c.microscope) << c.stored;
    g_astro_mode = true;
    EXPECT_EQ(capture_extension(), c.astronomy) << c.stored;
  }
}

}  // namespace
