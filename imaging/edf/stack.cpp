#include "imaging/edf/stack.h"

#include <deque>
#include <future>
#include <numeric>

EdfStack::EdfStack(EdfSource& source, std::atomic<int>& percent, const std::atomic<bool>& cancel)
    : order(static_cast<size_t>(source.count())), cancel(cancel), source_(source), percent_(percent) {
  std::iota(order.begin(), order.end(), 0);
  progress(2, 2, 0, 1);
  for (const int i : order) {
    check();
    ImageShape shape;
    if (!source.shape(i, shape) || shape.width < 1 || shape.height < 1) throw EdfStop{kEdfNotOpened, i};
    if (shape.bits != 24) throw EdfStop{kEdfNot24Bits};
    if (i == 0) shape_ = shape;
    if (shape != shape_) throw EdfStop{kEdfOtherSize, i};
    progress(2, 20, i + 1, count());
  }
}

PackedDib EdfStack::fetch(int index) {
  PackedDib image = source_.fetch(index);
  if (!image) throw EdfStop{kEdfNotOpened, index};
  if (image.raw() || image.bits() != 24) throw EdfStop{kEdfNot24Bits};  // a file may change meanwhile
  if (image.width() != shape_.width || image.height() != shape_.height) throw EdfStop{kEdfOtherSize, index};
  return image;
}

void EdfStack::each(bool last_pass, const std::function<void(int, const PackedDib&)>& f) {
  constexpr size_t kAhead = 3;
  std::deque<std::future<PackedDib>> coming;
  for (size_t next = 0, i = 0; i < order.size(); ++i) {
    for (; next < order.size() && next <= i + kAhead; ++next)
      coming.push_back(std::async([this, index = order[next]] { return cancel ? PackedDib() : fetch(index); }));
    PackedDib image = coming.front().get();
    coming.pop_front();
    check();
    if (order[i] == 0) resolution_ = image.resolution();
    f(static_cast<int>(i), image);
    image = {};
    if (last_pass) source_.done(order[i]);
    check();
  }
}
