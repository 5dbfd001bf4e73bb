// Lets another thread cancel work by setting a flag. As long as a CancelScope exists, cancelled() reads the scope's
// flag on the thread that made the scope, and on all threads that help this thread with a for_rows loop.
#pragma once
#include <atomic>

namespace platform {

class CancelScope {
 public:
  explicit CancelScope(const std::atomic<bool>* flag);  // if flag is null, nothing can cancel the work
  ~CancelScope();
  CancelScope(const CancelScope&) = delete;
  CancelScope& operator=(const CancelScope&) = delete;

 private:
  const std::atomic<bool>* outer_;
};

const std::atomic<bool>* cancel_flag();  // returns the flag of the innermost scope, or null
bool cancelled();  // returns whether the work was cancelled; long loops call this about once a row

}  // namespace platform
