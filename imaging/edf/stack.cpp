#include "imaging/edf/stack.h"

#include <numeric>

EdfStack::EdfStack(EdfSource& source, std::atomic<int>& percent, const std::atomic<bool>& cancel)
    : order(static_cast<size_t>(source.count())), cancel(cancel), source_(source), percent_(percent) {
  std::iota(order.begin(), order.end(), 0);
  progress(2, 2, 0, 1);
  for (const int i : order) {
    check();
    ImageShape shape;
    if (!source.shape(i, shape) || shape.width < 1 || shape.height < 1) throw EdfStop{kEdfNotOpened, i};
    if (shape.bits != 24) throw EdfStop{kEdfNot24Bits, i};
    if (i == 0) shape_ = shape;
    if (shape != shape_) throw EdfStop{kEdfOtherSize, i};
    progress(2, 20, i + 1, count());
  }
}

PackedDib EdfStack::fetch(int index) {
  PackedDib image = source_.fetch(index);
  if (!image) throw EdfStop{kEdfNotOpened, index};
  if (image.bits() != 24) throw EdfStop{kEdfNot24Bits, index};
  if (image.width() != shape_.width || image.height() != shape_.height) throw EdfStop{kEdfOtherSize, index};
  return image;
}

PackedDib EdfStack::Pass::next() {
  constexpr size_t kAhead = 3;
  stack_.check();
  const std::vector<int>& order = stack_.order;
  if (last_ && given_ > 0) stack_.source_.done(order[given_ - 1]);
  if (given_ == order.size()) return {};
  for (; asked_ < order.size() && asked_ <= given_ + kAhead; ++asked_)
    coming_.push_back(std::async(
        [&stack = stack_, index = order[asked_]] { return stack.cancel ? PackedDib() : stack.fetch(index); }));
  PackedDib image = coming_.front().get();
  coming_.pop_front();
  stack_.check();
  if (order[given_++] == 0) stack_.resolution_ = image.resolution();
  return image;
}

void EdfStack::each(bool last_pass, const std::function<void(int, const PackedDib&)>& f) {
  Pass pass(*this, last_pass);
  for (int i = 0; const PackedDib image = pass.next(); ++i) f(i, image);
}
