// The counted reference to objects of the library that several owners share.
#pragma once
#include <atomic>
#include <cstddef>
#include <utility>

namespace quorlan {

// The base class of all counted objects. It is a virtual base, so that an object with several such bases has only one
// count. The count starts at 0: the first usys_smartptr makes it 1, and the last one to go deletes the object.
class usys_smartptr_mtbase {
 public:
  usys_smartptr_mtbase() = default;
  usys_smartptr_mtbase(const usys_smartptr_mtbase&) = delete;
  usys_smartptr_mtbase& operator=(const usys_smartptr_mtbase&) = delete;
  void add_ref() const { count_.fetch_add(1, std::memory_order_relaxed); }
  // Returns how many references are left.
  int release() const {
    const int left = count_.fetch_sub(1, std::memory_order_acq_rel) - 1;
    if (left == 0) delete this;
    return left;
  }
  int ref_count() const { return count_.load(std::memory_order_acquire); }

 protected:
  virtual ~usys_smartptr_mtbase() = default;

 private:
  mutable std::atomic<int> count_{0};
};

template <class T>
class usys_smartptr {
 public:
  usys_smartptr() = default;
  usys_smartptr(std::nullptr_t) {}
  usys_smartptr(T* object) : object_(object) {
    if (object_) object_->add_ref();
  }
  usys_smartptr(const usys_smartptr& other) : usys_smartptr(other.object_) {}
  usys_smartptr(usys_smartptr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
  usys_smartptr(const usys_smartptr<U>& other) : usys_smartptr(static_cast<T*>(other.get())) {}
  ~usys_smartptr() {
    if (object_) object_->release();
  }
  usys_smartptr& operator=(usys_smartptr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  bool operator==(const usys_smartptr& other) const { return object_ == other.object_; }

 private:
  T* object_ = nullptr;
};

template <class T, class... A>
usys_smartptr<T> make_counted(A&&... arguments) {
  return usys_smartptr<T>(new T(std::forward<A>(arguments)...));
}

}  // namespace quorlan
