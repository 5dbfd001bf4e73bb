// Tests the overlays of the live picture and of its captures: scale bars, markers, watermarks, grids and rulers.
#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QSpinBox>

#include "app/capture/live_overlay.h"
#include "app/capture/marker_geo_page.h"
#include "app/capture/marker_txt_page.h"
#include "app/capture/testing_live.h"
#include "app/capture/watermark_dlg.h"
#include "app/imagewin/grid_part.h"
#include "lintavo/lintavo.h"
#include "ui/render.h"

namespace capture {
namespace {

TEST_F(LiveWindow, RulersOfASizeThatIsCutOutAreThoseOfTheLargest) {
  g_astro_mode = false;
  load_unit_file({});
  units().choose(4);  // chooses micrometers
  camera.cuts_out = true;
  LiveRun& live = open();
  magnifications().put({{"10X", 500000, "mm"}}, 0);
  const auto ruler = [&] {
    frame();
    const TickScale scale = view().part<GridPart>()->ticks({1, 1});
    return std::pair(scale.label(10).toStdString(), scale.position(10));
  };
  const auto largest = ruler();
  live.set_resolution(1, false);
  ASSERT_TRUE(eventually([&] { return view().picture_size().width() == kWidth / 2; }));
  EXPECT_EQ(ruler(), largest);
  units().choose(0);
}

// A live window whose camera takes stills in its largest size. The live picture has half that size.
struct OverlaidWindow : LiveWindow {
  OverlaidWindow()
      : LiveWindow({.sizes = {{kWidth * 2, kHeight * 2}, {kWidth, kHeight}}, .stills = {{kWidth * 2, kHeight * 2}}}) {
    g_astro_mode = false;
    load_unit_file({});
    units().choose(4);  // chooses micrometers
    camera.put_eSize(1);
    open();
    magnifications().put({{"10X", 500000, "mm"}}, 0);
    frame();
  }
  ~OverlaidWindow() override {
    marker_fini();
    units().choose(0);
  }
  const CScopeView& snap(bool still) {
    pane.still = still;
    const size_t before = images().size();
    run()->snaps().CaptureImage();
    EXPECT_TRUE(eventually([&] { return images().size() > before; }));
    return *images().back();
  }
  // Returns the length of the longest row of pixels of this colour. The camera's own pattern has no row longer than one
  // pixel, so a longer one belongs to an overlay.
  static int longest_run(const CScopeView& view, QRgb colour) {
    const QImage image = ui::to_qimage(view.image());
    int longest = 0;
    for (int y = 0; y < image.height(); ++y) {
      for (int x = 0, run = 0; x < image.width(); ++x) {
        run = image.pixel(x, y) == colour ? run + 1 : 0;
        longest = std::max(longest, run);
      }
    }
    return longest;
  }
};

TEST(ScaleBar, LengthsAndLabels) {
  const struct {
    double factor, calibration;
    int height;
    double length;
    const char* label;
  } cases[] = {{1e6, 5e5, 1536, 250, "500u"},
               {1e6, 2.5e5, 1536, 250, "1000u"},
               {1e6, 5e5, 1535, 100, "200u"},
               {1e3, 3e6, 768, 150, "5/100(u)"}};
  for (const auto& c : cases) {
    const auto bars = scale_bars({.factor = c.factor, .symbol = "u"}, c.calibration, c.height);
    ASSERT_FALSE(bars.empty());
    EXPECT_NEAR(bars[0].length, c.length, 1e-6);
    EXPECT_EQ(bars[0].label.toStdString(), c.label);
  }
  for (const double none : {0.0, double(INFINITY), double(NAN)})
    EXPECT_TRUE(scale_bars({.factor = 1e6}, none, 768).empty());
}

TEST_F(OverlaidWindow, AScaleBarHasTheLengthOfItsLabelInEveryCapture) {
  CMarkerTxtPage page;
  control<QCheckBox>(page, "scale")->click();
  page.apply();
  EXPECT_FALSE(control<QLabel>(page, "about")->isHidden()) << "captures have none of it yet";
  g_astro_mode = true;
  EXPECT_FALSE(control<QLabel>(CMarkerTxtPage(), "live_only")->isHidden()) << "captures never have it";
  g_astro_mode = false;
  marker_set_captureafter(true);
  const struct {
    bool still;
    int selected;  // width of the selection in pixels, or 0 if the whole picture is taken
    double micrometres;
  } cases[] = {{false, 0, 500},  {true, 0, 200},    {false, 300, 500},
               {true, 300, 200}, {false, 100, 200}, {true, 45, 100}};
  for (const auto& c : cases) {
    view().set_selection(c.selected ? std::optional(QRectF(200, 20, c.selected, 100)) : std::nullopt);
    const CScopeView& taken = snap(c.still);
    EXPECT_NEAR(longest_run(taken, qRgb(255, 255, 0)), c.micrometres * 1e-6 * taken.calibration(), 1)
        << c.still << ' ' << c.selected;
  }
}

TEST_F(OverlaidWindow, AStillIsTheWholeSensorAtItsOwnSize) {
  EXPECT_EQ(snap(false).info().binning, 2);
  run()->show_rect(CameraRect::Roi, true);
  drag(*view().part<CameraRects>(), {0, 0}, {60, 40});
  run()->ApplyRoi(true);
  run()->SetBinning(2);
  frame();
  view().set_selection(QRectF(10, 5, 50, 50));
  const CScopeView& cut = snap(true);
  EXPECT_EQ(cut.info().binning, 1);
  ASSERT_EQ(cut.picture_size(), QSize(200, 200));
  const QRgb corner = ui::to_qimage(cut.image()).pixel(0, 0);
  EXPECT_EQ(QPoint(qBlue(corner), qGreen(corner)), QPoint(160, 100));

  view().set_selection({});
  kGridMode.write(GridMode::Manual);
  kGridColour.write(0xFFFFFF);
  GridPart& grid = *view().part<GridPart>();
  grid.drag_line(grid.add_line(Qt::Horizontal), view().map().to_view(QPointF(0, 200.5)));
  Setting<int>{"Settings", "CaptureWithGrid"}.write(1);
  const CScopeView& whole = snap(true);
  EXPECT_EQ(longest_run(whole, qRgb(255, 255, 255)), kWidth * 2);
  EXPECT_EQ(ui::to_qimage(whole.image()).pixel(0, 880), qRgb(255, 255, 255));
}

TEST_F(OverlaidWindow, AMarkerStoresTheFieldsOfItsFigure) {
  CMarkerGeoPage page;
  control<QComboBox>(page, "type")->setCurrentIndex(MarkerGeo::kCross);
  for (const char* name : {"size1", "size2", "x", "rotation"}) control<QSpinBox>(page, name)->setValue(45);
  control<QComboBox>(page, "type")->setCurrentIndex(MarkerGeo::kCircle);
  EXPECT_TRUE(control(page, "rotation")->isHidden());
  page.apply();
  EXPECT_EQ(marker_get_markergeo(), (MarkerGeo{.type = MarkerGeo::kCircle, .size1 = 45, .x = 45, .rotation = 45000}));
  EXPECT_EQ(shell.status[StatusPane::Position].toStdString(), "Marker 45, 0; Watermark 0, 0, 0.0°");
  EXPECT_EQ(control<QSpinBox>(CMarkerGeoPage(), "rotation")->value(), 45);
}

TEST_F(OverlaidWindow, AWatermarkIsCheckedAndFollowsTheKeys) {
  const DovrinHandle handle = run()->handle();
  for (const int bits : {8, 24})
    ASSERT_TRUE(ui::to_qimage(PackedDib::create(16, 16, bits)).save(place.filePath(QString("%1.bmp").arg(bits))));
  ASSERT_TRUE(QFile::copy(place.filePath("24.bmp"), place.filePath("cut.bmp")) &&
              QFile::resize(place.filePath("cut.bmp"), 30));
  const auto choose = [&](const QString& file, const char* percent) {
    CWatermarkDlg dialog(&view(), handle);
    control<QLineEdit>(dialog, "file")->setText(file.isEmpty() ? file : place.filePath(file));
    control(dialog, "transparency")->findChild<QLineEdit*>()->setText(percent);
    answers.asked.clear();
    dialog.accept();
  };
  const struct {
    const char *file, *percent, *message;
  } wrong[] = {{"24.bmp", "101", "ids_watermarkdlg_transpant"},
               {"8.bmp", "0", "ids_watermarkdlg_24bit"},
               {"cut.bmp", "0", "ids_err_openfile"},
               {"none.bmp", "0", "ids_err_openfile"}};
  for (const auto& c : wrong) {
    choose(c.file, c.percent);
    EXPECT_TRUE(answers.asked.value(0).startsWith(lintavo_string(c.message))) << c.file;
    EXPECT_FALSE(dovrin_water_can(handle));
  }
  EXPECT_EQ(Setting<int>("Water", "Transparnet", 50).read(), 50);

  QLineEdit in_the_pane(view().window());
  in_the_pane.show();
  in_the_pane.setFocus();
  choose("24.bmp", "100");
  EXPECT_EQ(view().window()->focusWidget(), &view());
  EXPECT_EQ(control<QLineEdit>(CWatermarkDlg(nullptr, handle), "file")->text(), place.filePath("24.bmp"));
  for (const auto& [key, held] : {std::pair<int, Qt::KeyboardModifiers>(Qt::Key_Up, Qt::ShiftModifier),
                                  {Qt::Key_Right, Qt::ShiftModifier},
                                  {Qt::Key_Right, Qt::NoModifier},
                                  {Qt::Key_Left, Qt::ShiftModifier | Qt::ControlModifier}}) {
    QKeyEvent press(QEvent::KeyPress, key, held);
    QApplication::sendEvent(&view(), &press);
  }
  EXPECT_EQ(shell.status[StatusPane::Position].toStdString(), "Marker 0, 0; Watermark 1, -1, -1.0°");
  choose("", "0");
  EXPECT_FALSE(dovrin_water_can(handle));
}

}  // namespace
}  // namespace capture
