// The overlay of a picture: marker, watermark, texts with a scale bar. Painted in pixels of the picture, so that a
// capture looks like the window.
#pragma once
#include <QImage>
#include <QRect>
#include <QSize>
#include <optional>

#include "dovrin/dovrin.h"

class QPainter;

namespace dovrin {

// Values out of range become the nearest.
MarkerGeo limited(MarkerGeo record);
MarkerTxt limited(MarkerTxt record);

// Where the live picture lies in a still, which may show more of the scene, at another size.
struct LiveInStill {
  QSize live;
  QRectF place;  // in the still
};

double clarity_of(const DibView& picture);  // its sharpness; 24 bits

struct Overlay {
  using Moment = std::chrono::system_clock::time_point;
  MarkerGeo geo;
  MarkerTxt txt;
  DovrinScale scale;
  double tick = 0;  // of a graduated marker, in pixels of the live picture
  QImage water;     // null: none
  int water_percent = 0;
  Point32 water_offset;    // of its middle from the picture's, pixels
  int water_rotation = 0;  // thousandths of a degree, clockwise

  bool empty() const;
  // painter: in pixels of a picture of this size. inside: the part that is seen, in whose corners the texts stand.
  // taken: the date that is shown, unless it isn't known.
  void paint(QPainter& painter, QSize picture, const QRect& inside, Moment taken, double clarity,
             const std::optional<LiveInStill>& still = {}) const;
  // Into a copy of `part` of a picture: 24 bits.
  void burn(const DibEdit& pixels, const DibView& picture, const QRect& part, Moment taken,
            const std::optional<LiveInStill>& still = {}) const;

 private:
  void paint_marker(QPainter& painter, QSize picture) const;
  void paint_water(QPainter& painter, QSize picture) const;
  void paint_texts(QPainter& painter, const QRect& inside, Moment taken, double clarity, bool still) const;

  // The watermark at the painter's scale: a large one would be averaged anew in every painting. One thread for each
  // Overlay.
  mutable QImage small_water_;
  mutable qint64 small_water_of_ = 0;
};

}  // namespace dovrin
