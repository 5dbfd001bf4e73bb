#include "app/process/cvtools/opencv_run.h"

#include <new>
#include <opencv2/core.hpp>
#include <utility>

#include "platform/memory.h"

namespace {

thread_local const std::atomic<bool>* t_cancel = nullptr;

// Large matrices come from large pages, as images do. The others are the library's own business.
class Allocator : public cv::MatAllocator {
 public:
  cv::UMatData* allocate(int dims, const int* sizes, int type, void* data, size_t* step, cv::AccessFlag flags,
                         cv::UMatUsageFlags usage) const override {
    constexpr size_t kLarge = size_t{4} << 20;
    stop_if_cancelled();
    size_t total = static_cast<size_t>(CV_ELEM_SIZE(type));
    for (int i = 0; i < dims; ++i) total *= static_cast<size_t>(sizes[i]);
    if (data || total < kLarge)
      return cv::Mat::getStdAllocator()->allocate(dims, sizes, type, data, step, flags, usage);
    platform::BigBlock block = total < platform::memory_available() ? platform::big_block(total) : nullptr;
    if (!block) throw cv::Exception(cv::Error::StsNoMem, "no memory for a matrix", "", "", 0);
    if (step) {
      step[dims - 1] = static_cast<size_t>(CV_ELEM_SIZE(type));
      for (int i = dims - 1; i > 0; --i) step[i - 1] = step[i] * static_cast<size_t>(sizes[i]);
    }
    auto* held = new cv::UMatData(this);
    held->data = held->origdata = block.release();
    held->size = total;
    return held;
  }
  bool allocate(cv::UMatData* held, cv::AccessFlag, cv::UMatUsageFlags) const override { return held != nullptr; }
  void deallocate(cv::UMatData* held) const override {
    if (!held) return;
    platform::BigBlockFree()(held->origdata);
    delete held;
  }
};

}  // namespace

void stop_if_cancelled() {
  if (t_cancel && *t_cancel) throw cv::Exception(cv::Error::StsError, "cancelled", "", "", 0);
}

int run_opencv(const std::function<void()>& f, const std::atomic<bool>* cancel) {
  static Allocator* const allocator = new Allocator;  // outlives every matrix
  static const bool installed = (cv::Mat::setDefaultAllocator(allocator), true);
  static_cast<void>(installed);
  const std::atomic<bool>* const outer = std::exchange(t_cancel, cancel ? cancel : t_cancel);
  int status = 0;
  try {
    stop_if_cancelled();
    f();
  } catch (const cv::Exception& e) {
    status = e.code == cv::Error::StsNoMem ? -2 : -1;
  } catch (const std::bad_alloc&) {
    status = -2;
  } catch (const std::exception&) {
    status = -1;
  }
  t_cancel = outer;
  return status;
}
