#include "ui/render.h"

#include <gmock/gmock.h>

#include <QPainter>
#include <QWidget>

using testing::ElementsAre;

// Compares render() with the plain rule: view pixel (x, y) shows image pixel floor((x - origin) * den / num).
TEST(Render, ShowsThePixelUnderEachViewPixel) {
  constexpr int kWidth = 37, kHeight = 23;
  const struct {
    int num, den;
    QPoint origin;
    QRect area;
  } rows[] = {{1, 1, {3, 2}, {0, 0, 60, 50}},    {1, 3, {-2, -1}, {0, 0, 60, 50}},
              {5, 2, {-20, -7}, {4, 5, 30, 20}}, {8, 1, {-100, -60}, {0, 0, 60, 50}},
              {1, 1, {70, 0}, {0, 0, 60, 50}},   {1000, 1, {-36980, -22960}, {0, 0, 60, 50}}};
  for (const int bits : {1, 4, 8, 24}) {
    PackedDib image = PackedDib::create(kWidth, kHeight, bits);
    const DibEdit edit = image.edit();
    uint32_t seed = 1;
    for (size_t i = 0; i < edit.stride * kHeight; ++i)
      edit.rows[i] = static_cast<uint8_t>((seed = seed * 1103515245 + 12345) >> 16);
    const QImage whole = ui::to_qimage(image).convertToFormat(QImage::Format_RGB32);
    ASSERT_EQ(whole.size(), QSize(kWidth, kHeight));
    if (bits == 24) {
      const uint8_t* const top_left = edit.row(kHeight - 1);
      EXPECT_EQ(whole.pixel(0, 0), qRgb(top_left[2], top_left[1], top_left[0]));
    }
    for (const auto& row : rows) {
      for (const int shift : {0, 9}) {  // the painter of a widget may have its origin at another place
        QImage screen(60, 50, QImage::Format_RGB32), want(60, 50, QImage::Format_RGB32);
        screen.fill(Qt::magenta);
        want.fill(Qt::magenta);
        QPainter painter(&screen);
        painter.translate(shift, shift);
        ui::render(painter, image, row.origin, row.num, row.den, row.area);
        painter.end();
        for (int y = row.area.top(); y <= row.area.bottom(); ++y) {
          for (int x = row.area.left(); x <= row.area.right(); ++x) {
            const int px = x - row.origin.x(), py = y - row.origin.y();
            if (px < 0 || py < 0 || px * row.den / row.num >= kWidth || py * row.den / row.num >= kHeight) continue;
            if (x + shift < 60 && y + shift < 50)
              want.setPixel(x + shift, y + shift, whole.pixel(px * row.den / row.num, py * row.den / row.num));
          }
        }
        EXPECT_EQ(screen, want) << bits << " bits, " << row.num << '/' << row.den << ", shift " << shift;
      }
    }
  }
}

TEST(Render, DenseScreen) {
  PackedDib image = PackedDib::create(2, 1, 24);
  const DibEdit edit = image.edit();
  for (int i = 0; i < 6; ++i) edit.rows[i] = i < 3 ? 0 : 255;
  QImage screen(8, 4, QImage::Format_RGB32);
  screen.setDevicePixelRatio(2);
  screen.fill(Qt::red);
  QPainter painter(&screen);
  ui::render(painter, image, {1, 0}, 1, 1, {0, 0, 4, 2});
  painter.end();
  QString row;
  for (int x = 0; x < 8; ++x)
    row += screen.pixelColor(x, 1) == Qt::black ? 'b' : screen.pixelColor(x, 1) == Qt::white ? 'w' : '.';
  EXPECT_EQ(row, "..bbww..");
  EXPECT_EQ(screen.pixelColor(3, 2), QColor(Qt::red));
}

TEST(Render, InsideAWindow) {
  struct Picture : QWidget {
    using QWidget::QWidget;
    PackedDib image = ui::from_qimage([] {
      QImage image(4, 4, QImage::Format_RGB32);
      image.fill(Qt::green);
      return image;
    }());
    void paintEvent(QPaintEvent*) override {
      QPainter painter(this);
      ui::render(painter, image, {0, 0}, 10, 1, rect());
    }
  };
  QWidget window;
  window.resize(500, 40);
  Picture picture(&window);
  picture.setGeometry(450, 10, 20, 20);
  const QImage seen = window.grab().toImage();
  EXPECT_EQ(seen.pixelColor(469, 29), QColor(Qt::green));
  EXPECT_NE(seen.pixelColor(470, 29), QColor(Qt::green));
}

TEST(Render, ToAndFromQt) {
  QImage grey(5, 3, QImage::Format_Grayscale8);
  for (int y = 0; y < 3; ++y)
    for (int x = 0; x < 5; ++x) grey.scanLine(y)[x] = static_cast<uchar>(y * 50 + x);
  const PackedDib dib = ui::from_qimage(grey);
  EXPECT_EQ(dib.bits(), 8);
  EXPECT_EQ(dib.view().row(0)[1], 101);  // the bottom row is stored first
  EXPECT_EQ(ui::to_qimage(dib), grey);

  QImage seen(2, 1, QImage::Format_ARGB32);
  seen.setPixelColor(0, 0, QColor(10, 20, 30));
  seen.setPixelColor(1, 0, QColor(0, 0, 0, 0));
  const PackedDib colour = ui::from_qimage(seen);
  EXPECT_THAT(std::vector<int>(colour.view().rows, colour.view().rows + 8),
              ElementsAre(30, 20, 10, 255, 255, 255, 0, 0));
  EXPECT_FALSE(ui::from_qimage(QImage()));
  EXPECT_TRUE(ui::to_qimage(PackedDib()).isNull());
}
