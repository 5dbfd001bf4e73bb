// Work that another thread may call off. The flag holds for the thread that set it, and for the bands of its for_rows.
#pragma once
#include <atomic>

namespace platform {

class CancelScope {
 public:
  explicit CancelScope(const std::atomic<bool>* flag);  // null: work that goes on whatever happens
  ~CancelScope();
  CancelScope(const CancelScope&) = delete;
  CancelScope& operator=(const CancelScope&) = delete;

 private:
  const std::atomic<bool>* outer_;
};

const std::atomic<bool>* cancel_flag();  // of the innermost scope, or null
bool cancelled();                        // for long loops to ask, about once a row

}  // namespace platform
