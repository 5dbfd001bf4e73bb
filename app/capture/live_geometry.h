// Sizes and places of the live picture: the sensor's frame cut to a region of interest, binned, mirrored and turned.
#pragma once
#include <QPoint>
#include <QRect>
#include <QRectF>
#include <QSize>
#include <QTransform>
#include <optional>

struct Flips {
  bool horizontal = false, vertical = false;
  bool operator==(const Flips&) const = default;
};

// Sizes are unrotated and unbinned where nothing else is said; empty: not known.
struct LiveGeometry {
  QSize capture{0, 0};         // the largest one of the source
  QSize video{0, 0};           // as it comes now, without the region of interest
  float pixel = 0;             // of the video, micrometres on the sensor; 0: not known
  QRect roi;                   // region of interest in the video; null: none
  bool roi_supported = false;  // the camera has regions of interest
  int binning = 1;             // 1..15
  int rotation = 0;            // 0, 90, 180 or 270, clockwise
  Flips flips;                 // done before it is turned

  bool quarter_turn() const { return rotation == 90 || rotation == 270; }
  QSize frame() const { return roi.isNull() ? video : roi.size(); }
  QSize turned(QSize size) const { return quarter_turn() ? size.transposed() : size; }
  // The picture as the window shows it: turned, binned, with even sides.
  QSize live_image() const;

  // Between the picture (turned and mirrored, but not binned) and the frame; both begin at the region's corner.
  QRectF MapSensorRect(const QRectF&, bool to_sensor) const;
  // The region that a rectangle dragged over the picture stands for, in the whole video: even numbers; nothing when it
  // is smaller than 32 x 32.
  std::optional<QRect> GetRoiForSensor(const QRectF& dragged) const;
  // From the live picture to the whole video.
  QTransform to_sensor() const;
  // Where the region's top-left corner lies in the whole picture, in pixels of the live picture.
  QPoint roi_place() const;

  bool operator==(const LiveGeometry&) const = default;
};

// Where the points of a picture lie in another size of it. That may be cut out of the sensor's middle: the pixels tell.
QTransform resized(QSizeF from, double from_pixel, QSizeF to, double to_pixel);
QTransform resized(const LiveGeometry& from, const LiveGeometry& to);  // the same, between their videos

// Where a measuring rectangle goes that no longer lies in the region: its middle part.
QRectF middle_of_roi(const QRect& roi);
