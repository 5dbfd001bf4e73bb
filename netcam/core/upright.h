// Turns a film's pictures upright and gives them square pixels, as the file is marked. A film that goes on in another
// resolution keeps its first size.
#pragma once
#include "media/bgr_converter.h"
#include "platform/types.h"

namespace quorlan {

class Upright {
 public:
  void learn(AVStream& film);
  Point32 size(int width, int height) const;  // as it is shown
  // Valid until the next call. Null: a format without a conversion, or no memory.
  const AVFrame* show(const AVFrame& picture);

 private:
  bool draw(const AVFrame& picture);  // into square_

  Point32 right_{1, 0}, down_{0, 1};  // which way to go in the film for the next pixel to the right, and below
  double pixel_ = 1;                  // width over height
  Point32 film_;                      // as it is stored; none: no film
  media::BgrConverter to_bgr_{media::BgrConverter::kFast};
  media::Owned<AVFrame> square_, turned_;
};

}  // namespace quorlan
