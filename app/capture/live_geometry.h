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

// All sizes are those before rotation and binning, unless a comment says otherwise. Unknown sizes are empty.
struct LiveGeometry {
  QSize capture{0, 0};  // size of the largest picture that the source can send
  QSize video{0, 0};    // present size of the source's picture, before it is cut to the region of interest
  float pixel = 0;      // how many micrometers on the sensor a pixel of the video covers, or 0 if that isn't known
  QRect roi;            // region of interest in pixels of the video, or null if there is none
  bool roi_supported = false;  // whether the camera has regions of interest
  int binning = 1;             // how many pixels are combined in each direction: 1 to 15
  int rotation = 0;            // rotation of the picture: 0, 90, 180 or 270 degrees, clockwise
  Flips flips;                 // the frame is mirrored first, and then turned

  bool quarter_turn() const { return rotation == 90 || rotation == 270; }
  QSize frame() const { return roi.isNull() ? video : roi.size(); }
  QSize turned(QSize size) const { return quarter_turn() ? size.transposed() : size; }
  // Returns the size of the picture that the window shows: after rotation and binning, and with even sides.
  QSize live_image() const;

  // Converts a rectangle from the picture (mirrored and turned, but not binned) to the camera's frame, or back. Picture
  // and frame show only the region of interest, if there is one, and (0, 0) is the top-left corner of each.
  QRectF MapSensorRect(const QRectF&, bool to_sensor) const;
  // `dragged` is a rectangle that the user has dragged over the picture. Returns the region of the whole video that
  // lies under it, enlarged to even numbers, or nothing if the region is smaller than 32 x 32 pixels.
  std::optional<QRect> GetRoiForSensor(const QRectF& dragged) const;
  // Returns the transform from points of the live picture to points of the whole video.
  QTransform to_sensor() const;
  // Returns the place of the region's top-left corner in the whole picture, in pixels of the live picture.
  QPoint roi_place() const;

  bool operator==(const LiveGeometry&) const = default;
};

// Returns the transform between two pictures of the same scene, which have the sizes `from` and `to`. It maps a point
// of the first picture to the point of the second one that shows the same thing. A camera makes a smaller picture
// either by scaling or by cutting out the sensor's middle. `from_pixel` and `to_pixel`, the sizes of the pixels on the
// sensor, show which of the two it does; 0 means that they aren't known.
QTransform resized(QSizeF from, double from_pixel, QSizeF to, double to_pixel);
// Returns the same transform for the pictures whose sizes are `from.video` and `to.video`.
QTransform resized(const LiveGeometry& from, const LiveGeometry& to);

// Returns the middle part of a region of interest. The camera's rectangles for white balance, black balance and
// exposure are moved there if they aren't wholly inside the region.
QRectF middle_of_roi(const QRect& roi);
