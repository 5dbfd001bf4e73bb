// Lets another thread cancel work by setting a flag. As long as a CancelScope exists, its own thread looks at the flag,
// and so do the threads on which for_rows runs for it.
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
bool cancelled();                        // long loops call this about once a row

}  // namespace platform
