// Turns a film's pictures upright and gives them square pixels, as the film's file says. If the resolution changes
// within the film, the shown pictures still have the size of the first one.
#pragma once
#include "media/bgr_converter.h"
#include "platform/types.h"

namespace quorlan {

class Upright {
 public:
  void learn(AVStream& film);
  // Returns the size at which a stored picture of this width and height is shown.
  Point32 size(int width, int height) const;
  // Returns the upright picture, which is valid until the next call. Returns null if the format can't be converted, or
  // if memory is short.
  const AVFrame* show(const AVFrame& picture);

 private:
  bool draw(const AVFrame& picture);  // draws the picture into square_, with square pixels

  // right_ is the step in the stored picture that leads one pixel to the right in the shown picture. down_ is the step
  // that leads one pixel down in the shown picture.
  Point32 right_{1, 0}, down_{0, 1};
  double pixel_ = 1;  // width of a pixel divided by its height
  Point32 film_;      // size of the pictures in the video file, or 0 if the stream doesn't come from a file
  media::BgrConverter to_bgr_{media::BgrConverter::kFast};
  media::Owned<AVFrame> square_, turned_;
};

}  // namespace quorlan
