// Paints a 20-megapixel image that is fitted into 1600 x 1000, and compares the time with a smooth QPainter::drawImage
// of the same picture.
#include <QApplication>
#include <QPainter>
#include <cstdio>

#include "app/imagewin/scope_view.h"
#include "platform/testing/timing.h"
#include "ui/render.h"

int main(int argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  setenv("PLATFORM_SETTINGS", ":memory:", 1);
  QApplication app(argc, argv);

  constexpr int kWidth = 5472, kHeight = 3648, kRuns = 21;
  PackedDib image = PackedDib::create(kWidth, kHeight, 24);
  const DibEdit edit = image.edit();
  uint32_t seed = 1;
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < 3 * kWidth; ++x)
      edit.row(y)[x] = static_cast<uint8_t>((seed = seed * 1664525 + 1013904223) >> 26 | ((x ^ y) & 0xC0));
  }

  CScopeView view(nullptr, Image);
  view.resize(1600, 1000);
  view.SetImage({.image = image});
  view.ZoomStep(CScopeView::kFitPicture);
  QImage screen(1600, 1000, QImage::Format_RGB32);
  const auto paint = [&] { view.viewport()->render(&screen, {}, {}, QWidget::DrawWindowBackground); };
  const QImage picture = ui::to_qimage(image);
  const QRect place = view.GetImageRect();

  const double draw_image = median_ms(kRuns, [&] {
    QPainter painter(&screen);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(place, picture);
  });
  const double first = median_ms(kRuns, [&] {
    view.NotifyImageChanged();
    paint();
  });
  paint();
  const double repaint = median_ms(kRuns, paint);
  std::printf("drawImage %.2f ms, first %.2f ms, repaint %.2f ms\n", draw_image, first, repaint);
  std::printf("ratio: view repaint/drawImage = %.3f\n", repaint / draw_image);
  std::printf("ratio: view first/drawImage = %.3f\n", first / draw_image);
}
