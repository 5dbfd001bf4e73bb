#include <QComboBox>
#include <QFile>
#include <QFileInfo>
#include <QLineEdit>
#include <QListWidget>
#include <QRadioButton>
#include <QSlider>
#include <QSpinBox>
#include <QTemporaryDir>
#include <random>

#include "app/process/composite/composite_dialog.h"
#include "app/process/composite/dye_list_dialog.h"
#include "app/process/composite/module.h"
#include "app/process/composite/select_color_dialog.h"
#include "app/process/edit/testing_commands.h"
#include "lintavo/lintavo.h"
#include "platform/paths.h"
#include "ui/testing_ui.h"

namespace {

using testing_dib::Colour;
using ui::Answer;
using ui::control;

const QByteArray kEnd = "-1\t-1\t-1\t-1\t-1", kFitc = "520\t495\t0\t255\t0\tFITC\r\n",
                 kDapi = "461\t358\t0\t0\t255\tdapi\r\n", kList = "mine\r\n" + kDapi + kFitc + kEnd;

DyeList parse(const QByteArray& file) {
  return parse_dyes({reinterpret_cast<const uint8_t*>(file.constData()), static_cast<size_t>(file.size())});
}
QByteArray read(const QString& path) {
  QFile file(path);
  return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}
void write(const QString& path, const QByteArray& bytes) {
  QFile file(path);
  ASSERT_TRUE(file.open(QIODevice::WriteOnly));
  file.write(bytes);
}
void click(const QWidget& dialog, const char* name) {
  auto* const button = control<QAbstractButton>(dialog, name);
  EXPECT_TRUE(button->isEnabled()) << name;
  button->click();
}
// Gives the next modal dialog to `use`.
void answer(std::function<void(QDialog&)> use) {
  QTimer::singleShot(0, [use] { use(dynamic_cast<QDialog&>(*QApplication::activeModalWidget())); });
}

struct Dyes : CommandTest {
  Dyes() : CommandTest(composite_module()) {
    qputenv("XDG_DATA_HOME", folder.path().toUtf8());
    own = QString::fromStdString(platform::get_user_data_path(".dye"));
    QFile::remove(factory);
  }
  ~Dyes() override { QFile::remove(factory); }

  QTemporaryDir folder;
  QString own, factory = QString::fromStdString(platform::find_exe_side_file(".dye"));
  ui::Answers answers;
};

TEST(DyeFile, BadLinesCostOnlyThemselves) {
  const DyeList list = parse("head\n" + kFitc + "520\t495\t0\t255\t0\t \r\nnonsense\n1 2 -1 4 5 none\n" +
                             "900 200 1 2 3 Gr\xfcn\n500 400 1 2 3 \xc2\xb5 2\n" + kEnd + "\r\n" + kDapi);
  EXPECT_EQ(list.header, "head");
  EXPECT_EQ(list.dyes, (std::vector<DyeRecord>{{"FITC", 495, 520, make_color(0, 255, 0)},
                                               {"Grün", 200, 900, make_color(1, 2, 3)},
                                               {"µ 2", 400, 500, make_color(1, 2, 3)}}));
}

TEST(DyeFile, SurvivesEveryTruncationAndSeededChanges) {
  for (int size = 0; size <= kList.size(); ++size) {
    const QByteArray cut = kList.left(size);
    EXPECT_EQ(parse(cut).dyes.size(), size_t{cut.contains("\td")} + cut.contains("\tF")) << size;
  }
  std::mt19937 random(1);
  for (int i = 0; i < 3000; ++i) {
    QByteArray changed = kList;
    changed[6 + static_cast<int>(random() % 19)] = static_cast<char>(random());  // changes a byte of the first dye
    const std::vector<DyeRecord> dyes = parse(changed).dyes;
    EXPECT_EQ(std::ranges::count(dyes, "FITC", &DyeRecord::name), 1);
  }
}

TEST(DyeFile, BothProgramsHaveTheFactoryList) {
  const QString folder = QFileInfo(QString::fromStdString(platform::executable_path())).path();
  for (const char* name : {"/ortelan.dye", "/ortelan-demo.dye"}) {
    const QByteArray file = read(folder + name);
    const DyeList list = parse(file);
    EXPECT_TRUE(list.complete);
    EXPECT_EQ(std::ssize(list.dyes), file.count('\n') - 1);
    for (const DyeRecord& dye : list.dyes)
      EXPECT_TRUE(300 <= dye.excitation && dye.excitation < dye.emission && dye.emission <= 800)
          << qPrintable(dye.name);
  }
}

TEST_F(Dyes, EditsAreAskedForAndWrittenToTheUsersCopy) {
  CScopeView& view = open(picture_of("1"));
  EXPECT_EQ(state(view, Cmd::EditDyeList), State::Disabled);
  write(factory, "mine\n" + kFitc + kDapi);
  run(view, Cmd::EditDyeList, [&](ui::Dialog& dialog) {
    auto* const name = control<QComboBox>(dialog, "name");
    auto* const emission = control<QSpinBox>(dialog, "emission");
    EXPECT_FALSE(control(dialog, "save")->isEnabled());
    emission->setValue(470);
    answers.boxes = {Answer::Cancel, Answer::No};
    name->setCurrentIndex(1);
    EXPECT_EQ(name->currentText() + emission->cleanText(), "dapi470");
    name->setCurrentIndex(1);
    EXPECT_EQ(name->currentText() + emission->cleanText(), "FITC520");
    emission->setValue(600);
    click(dialog, "reset");
    EXPECT_FALSE(QFile::exists(own));
    control<QSlider>(dialog, "hue")->setValue(30);
    answers.boxes = {Answer::Yes};
    click(dialog, "close");
  });
  EXPECT_EQ(read(own), "mine\r\n" + kDapi + "520\t495\t255\t127\t0\tFITC\r\n" + kEnd);
}

TEST_F(Dyes, NewRefusesBadNamesAndDeleteMovesOn) {
  write(own, kList);
  CDialogDyeList dialog(nullptr);
  const QString longest(200, 'e');
  QStringList typed = {" ", "fitc", longest + "e", longest}, proposed;
  std::function<void(QDialog&)> type = [&](QDialog& question) {
    proposed << control<QLineEdit>(question, "name")->text();
    control<QLineEdit>(question, "name")->setText(typed.takeFirst());
    question.accept();
    if (!typed.isEmpty()) answer(type);
  };
  answer(type);
  click(dialog, "new");
  EXPECT_EQ(answers.asked, (QStringList{lintavo_string("ids_extra_noname"), lintavo_string("ids_extra_dyeexist"),
                                        lintavo_string("ids_extra_nametoolong")}));
  EXPECT_EQ(proposed.removeDuplicates(), 0);
  EXPECT_EQ(read(own), "mine\r\n" + kDapi + "647\t546\t255\t0\t0\t" + longest.toUtf8() + "\r\n" + kFitc + kEnd);
  for (const char* next : {"FITC", "dapi", ""}) {
    answers.boxes = {Answer::Yes};
    click(dialog, "delete");
    EXPECT_EQ(control<QComboBox>(dialog, "name")->currentText(), next);
  }
  write(factory, kList);
  EXPECT_TRUE(read_dyes()->dyes.empty());
}

TEST_F(Dyes, DamagedFilesNeverCostTheUsersList) {
  write(own, kList);
  write(factory, "head\r\nnothing\r\n");
  CDialogDyeList dialog(nullptr);
  answers.boxes = {Answer::Yes};
  click(dialog, "reload");
  EXPECT_EQ(answers.asked.last(), lintavo_string("ids_extra_openfail"));
  EXPECT_EQ(read(own), kList);

  write(factory, "head\r\n900\t200\t1\t2\t3\tfar\r\n");
  answers.boxes = {Answer::Yes};
  click(dialog, "reload");
  EXPECT_EQ(read(own), "head\r\n800\t300\t1\t2\t3\tfar\r\n" + kEnd);

  write(own, "in another form");
  EXPECT_EQ(control<QComboBox>(CDialogDyeList(nullptr), "name")->currentText(), "far");
  EXPECT_EQ(read(own + ".damaged"), "in another form");
}

TEST_F(Dyes, HueAndDyeFollowTheSelectedColour) {
  write(own, "mine\n" + kDapi + kFitc + "519 495 0 255 0 twin\n");
  for (const auto& [colour, hue] :
       {std::pair{make_color(255, 255, 255), 60}, {make_color(255, 2, 0), 0}, {make_color(0, 255, 255), 180}})
    EXPECT_EQ(control<QSlider>(CDialogSelectColor(nullptr, "a", colour), "hue")->value(), hue);

  CDialogSelectColor dialog(nullptr, "a", 0);
  auto* const dye = control<QComboBox>(dialog, "dye");
  click(dialog, "yellow");
  EXPECT_EQ(dye->currentText(), "FITC");
  dye->setCurrentIndex(2);
  emit dye->activated(2);
  EXPECT_EQ(dye->currentText(), "twin");
  EXPECT_EQ(control<QLabel>(dialog, "selected_text")->text(), "Red: 000, Green: 255, Blue: 000");
  control<QSlider>(dialog, "hue")->setValue(240);
  EXPECT_EQ(dye->currentText(), "dapi");
  EXPECT_EQ(dialog.selected(), make_color(0, 0, 255));
}

struct ColorComposite : Dyes {
  void begin(CScopeView& view) {
    run(view, Cmd::ColorComposite);
    for (QDialog* child : shell.area.findChildren<QDialog*>()) dialog = dynamic_cast<CDialogColorComposite*>(child);
    ASSERT_TRUE(dialog);
  }
  void add(const char* colour) {
    answer([=](QDialog& question) {
      click(question, colour);
      question.accept();
    });
    press("add");
  }
  void press(const char* name) { click(*dialog, name); }
  void select(int row) { control<QListWidget>(*dialog, "channels")->setCurrentRow(row); }
  CScopeView& result() { return *shell.views().back(); }
  Colour pixel(int x = 0) { return testing_dib::colour_of(result().image(), x, 0); }

  QPointer<CDialogColorComposite> dialog;
};

TEST_F(ColorComposite, ControlsActOnTheirChannelOrOnAll) {
  CScopeView& first = open(picture_of("15"));
  open(picture_of("123"));
  open(testing_dib::make_indexed(2, 1, 4, [](int, int) { return 1; }));
  PackedDib grey = testing_dib::make_indexed(2, 1, 8, [](int x, int) { return 248 - x; });
  EXPECT_EQ(dib_invert(grey), Result::Done);  // the levels become 7 and 8
  open(grey);
  first.set_calibration(5000);
  CScopeView& other = open(picture_of("12"));
  other.set_calibration(7000);
  begin(other);
  EXPECT_EQ(control<QComboBox>(*dialog, "source")->count(), 3);
  EXPECT_EQ(shell.views().size(), 5u);
  add("red");
  add("green");
  ASSERT_EQ(shell.views().size(), 6u);
  EXPECT_EQ(result().calibration(), 7000);
  EXPECT_EQ(pixel(), (Colour{20, 7, 0}));
  EXPECT_FALSE(control(*dialog, "left")->isEnabled());

  select(0);
  press("left");
  EXPECT_EQ(pixel(), (Colour{100, 7, 0}));
  press("swatch_2");
  EXPECT_EQ(pixel(), (Colour{100, 0, 0}));
  press("swatch_2");
  auto* const brightness = control<QSlider>(*dialog, "brightness");
  brightness->setSliderDown(true);
  brightness->setValue(75);
  EXPECT_EQ(pixel().r, 100);
  brightness->setSliderDown(false);
  EXPECT_EQ(pixel(), (Colour{164, 7, 0}));

  press("all");
  press("right");
  EXPECT_EQ(pixel(1), (Colour{164, 7, 0}));
  // Best fit measures the picture without the tone that is set: its luminances are 6 and 34. To stretch this narrow
  // range, it sets the strongest contrast, which turns all levels below 96 black. A brightness of 85 raises 6 to this
  // limit, so that only 6 becomes black.
  press("best_fit");
  EXPECT_EQ(brightness->value(), 85);
  press("reset");
  press("origin");
  control<QComboBox>(*dialog, "background")->setCurrentIndex(2);
  EXPECT_EQ(pixel(), (Colour{164, 0, 0}));
  press("delete");
  EXPECT_EQ(control<QComboBox>(*dialog, "background")->currentIndex(), 1);
  EXPECT_EQ(pixel(), (Colour{0, 7, 0}));
}

TEST_F(ColorComposite, TakesEightChannelsAndNewBeginsAgain) {
  for (int i = 0; i < 9; ++i) open(picture_of("1"));
  begin(*shell.views()[0]);
  for (int i = 0; i < 8; ++i) add("blue");
  EXPECT_FALSE(control(*dialog, "add")->isEnabled());
  select(7);
  press("delete");
  EXPECT_EQ(pixel(), (Colour{0, 0, 140}));
  add("blue");
  const QPointer<CScopeView> former = &result();
  press("new");
  add("red");
  ASSERT_TRUE(former);  // the finished picture stays open
  EXPECT_FALSE(former->locked());
  EXPECT_EQ(testing_dib::colour_of(former->image(), 0, 0), (Colour{0, 0, 160}));
  EXPECT_EQ(shell.views().size(), 11u);
  EXPECT_EQ(pixel(), (Colour{20, 0, 0}));
  EXPECT_TRUE(answers.asked.isEmpty());
}

TEST_F(ColorComposite, TakesAnExtractedColourAsItsLevels) {
  PackedDib stain = testing_dib::make24(2, 1, [](int x, int) { return Colour{3, 40, 200 * x}; });
  ASSERT_EQ(dib_extract_channel(stain, kDibBlue), Result::Done);
  begin(open(stain));
  add("blue");
  EXPECT_EQ(pixel(0), (Colour{0, 0, 0}));
  EXPECT_EQ(pixel(1), (Colour{0, 0, 200}));
}

TEST_F(ColorComposite, AddsAnImageAsItIsByThen) {
  CScopeView& source = open(picture_of("12"));
  begin(source);
  source.ReplaceImage(picture_of("34"), "range");
  add("white");
  EXPECT_EQ(digits_of(result().image()), "34");
  select(0);
  press("delete");
  // The image has another size now, so the dialog goes on with the image as it was before.
  source.ReplaceImage(picture_of("5"), "crop");
  add("white");
  EXPECT_EQ(digits_of(result().image()), "34");
}

TEST_F(ColorComposite, KeepsTheScaleOfOtherPrograms) {
  PackedDib foreign = picture_of("12");
  foreign.set_resolution({2000000, 2000000});
  open(foreign);
  begin(open(foreign));
  add("red");
  add("green");
  EXPECT_EQ(result().image().resolution().x, 2000000);
}

TEST_F(ColorComposite, WindowsMayBeEditedButNotClosedMeanwhile) {
  write(own, kList);
  CScopeView& source = open(picture_of("123"));
  source.set_calibration(1000);
  begin(source);
  add("white");
  EXPECT_EQ(state(source, Cmd::ColorComposite), State::Disabled);
  EXPECT_EQ(state(source, Cmd::EditDyeList), State::Disabled);
  source.ReplaceImage(picture_of("9"), "crop");
  select(0);
  press("right");
  EXPECT_EQ(digits_of(result().image()), "012");

  result().ReplaceImage(picture_of("987"), "invert");
  undo(result());
  EXPECT_EQ(digits_of(result().image()), "012");
  result().ReplaceImage(picture_of("000000"), "scale");
  result().image_moved(QTransform::fromScale(2, 2));
  press("right");
  EXPECT_EQ(digits_of(result().image()), "001");
  EXPECT_EQ(result().calibration(), 1000);
  press("left");
  EXPECT_EQ(digits_of(result().image()), "012");
  undo(result());
  EXPECT_EQ(digits_of(result().image()), "000000");

  EXPECT_FALSE(source.frame()->close());
  EXPECT_TRUE(result().locked());
  press("close");
  EXPECT_FALSE(source.locked() || result().locked());
  EXPECT_EQ(state(source, Cmd::ColorComposite), State::Enabled);
}

}  // namespace
