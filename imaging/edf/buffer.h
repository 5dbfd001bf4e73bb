// A buffer for the work on an image. Its memory isn't set to zero and has large pages. Throws std::bad_alloc if there
// is no memory.
#pragma once
#include <new>
#include <type_traits>

#include "platform/memory.h"

template <class T>
class EdfBuffer {
  static_assert(std::is_trivial_v<T>);

 public:
  EdfBuffer() = default;
  explicit EdfBuffer(size_t count) : block_(platform::big_block(count * sizeof(T))) {
    if (!block_) throw std::bad_alloc();
  }
  T* data() const { return reinterpret_cast<T*>(block_.get()); }
  T& operator[](size_t i) const { return data()[i]; }
  explicit operator bool() const { return block_ != nullptr; }

 private:
  platform::BigBlock block_;
};
