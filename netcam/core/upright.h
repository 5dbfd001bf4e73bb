// Turns a film's pictures upright and gives them square pixels, as the marks in the film's file say. If the resolution
// changes within the film, the pictures keep their first size.
#pragma once
#include "media/bgr_converter.h"
#include "platform/types.h"

namespace quorlan {

class Upright {
 public:
  void learn(AVStream& film);
  Point32 size(int width, int height) const;  // returns the size at which a picture of this size is shown
  // Returns the turned picture, which is valid until the next call. Returns null if the format can't be converted, or
  // if memory is short.
  const AVFrame* show(const AVFrame& picture);

 private:
  bool draw(const AVFrame& picture);  // draws into square_

  // The steps in the stored picture to the next pixel on the right, and to the next one below.
  Point32 right_{1, 0}, down_{0, 1};
  double pixel_ = 1;  // width of a pixel divided by its height
  Point32 film_;      // size of the stored pictures, or 0 for a stream that is no film
  media::BgrConverter to_bgr_{media::BgrConverter::kFast};
  media::Owned<AVFrame> square_, turned_;
};

}  // namespace quorlan
