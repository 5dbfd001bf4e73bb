#include "app/process/plots/his_graph.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

#include "imaging/bitmap/luminance.h"
#include "imaging/bitmap/pixels.h"
#include "platform/mutex.h"
#include "platform/parallel.h"

namespace {

void count_colour(Histograms& counts, const uint8_t* bgr, int64_t times) {
  counts[kChannelAll][static_cast<size_t>(bitmap::luminosity(bgr[0], bgr[1], bgr[2]))] += times;
  counts[kChannelRed][bgr[2]] += times;
  counts[kChannelGreen][bgr[1]] += times;
  counts[kChannelBlue][bgr[0]] += times;
}

}  // namespace

Histograms his_compute(const PackedDib& image) {
  Histograms all{};
  const DibView in = image.view();
  if (bitmap::depth_of(image) == 24) {
    platform::Mutex lock;
    platform::for_rows(in.height, [&](int first, int last) {
      Histograms own{};
      for (int y = first; y < last; ++y) {
        for (const uint8_t *p = in.row(y), *end = p + 3 * static_cast<size_t>(in.width); p < end; p += 3)
          count_colour(own, p, 1);
      }
      const platform::Lock hold(lock);
      for (const Channel c : kChannels) std::ranges::transform(all[c], own[c], all[c].begin(), std::plus());
    });
  } else if (bitmap::depth_of(image) != 0) {
    const bitmap::Counts indexes = bitmap::count_indexes(in);
    for (int i = 0; i < in.table_size(); ++i) count_colour(all, in.table + 4 * i, indexes[static_cast<size_t>(i)]);
  }
  return all;
}

CHisGraph::CHisGraph(QWidget* parent) : QWidget(parent) {
  setMouseTracking(true);
  setCursor(Qt::CrossCursor);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
}

void CHisGraph::show_counts(const LevelCounts& counts, Channel channel) {
  counts_ = counts;
  channel_ = channel;
  update();
}

void CHisGraph::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const QColor background = palette().color(QPalette::Base);
  painter.fillRect(rect(), ink_on(background, 0.4f));
  const QRectF inside = rect().adjusted(1, 1, -1, -1);
  painter.fillRect(inside, background);
  const auto x_of = [&](int level) { return inside.left() + level * inside.width() / 256; };
  const int64_t most = std::ranges::max(counts_);
  if (most == 0) return;
  QPolygonF bars({inside.bottomLeft()});
  for (int level = 0; level < 256; ++level) {
    const double share = static_cast<double>(counts_[static_cast<size_t>(level)]) / static_cast<double>(most);
    const double y = inside.bottom() - share * inside.height();
    bars << QPointF(x_of(level), y) << QPointF(x_of(level + 1), y);
  }
  bars << inside.bottomRight();
  QColor colour = channel_colour(channel_, background);
  colour.setAlphaF(0.75f);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Qt::NoPen);
  painter.setBrush(colour);
  painter.drawPolygon(bars);
  if (!band_) return;
  QColor mark = palette().color(QPalette::Highlight);
  mark.setAlphaF(0.45f);
  painter.fillRect(QRectF(QPointF(x_of(band_->first), inside.top()), QPointF(x_of(band_->last + 1), inside.bottom())),
                   mark);
}

int CHisGraph::level_at(const QMouseEvent& event) const {
  return std::clamp((event.pos().x() - 1) * 256 / std::max(1, width() - 2), 0, 255);
}

void CHisGraph::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  const int level = level_at(*event);
  band_ = {level, level, level};
  update();
  emit band_dragged(level, level);
}

void CHisGraph::mouseMoveEvent(QMouseEvent* event) {
  const int level = level_at(*event);
  if (!band_) return emit level_pointed(level);
  (level < band_->anchor ? band_->first : band_->last) = level;
  update();
  emit band_dragged(band_->first, band_->last);
}

void CHisGraph::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  band_.reset();
  update();
  emit left();
}

void CHisGraph::leaveEvent(QEvent*) {
  if (!band_) emit left();
}
