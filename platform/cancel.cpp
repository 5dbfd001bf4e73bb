#include "platform/cancel.h"

#include <utility>

namespace platform {
namespace {

thread_local const std::atomic<bool>* t_flag = nullptr;

}  // namespace

CancelScope::CancelScope(const std::atomic<bool>* flag) : outer_(std::exchange(t_flag, flag)) {}
CancelScope::~CancelScope() {
  t_flag = outer_;
}

const std::atomic<bool>* cancel_flag() {
  return t_flag;
}

bool cancelled() {
  return t_flag && *t_flag;
}

}  // namespace platform
