// Runs loops on all processors. Only parallel.cpp includes oneTBB. A result never depends on the number of threads.
// Threads that wait take no processor time.
#pragma once
#include <memory>
#include <type_traits>

namespace platform {

namespace detail {
using BandCall = void (*)(void* f, int first, int last);
void for_bands(int rows, int smallest, BandCall call, void* f);
}  // namespace detail

// Calls f(first, last) for bands of rows that together cover 0 to rows - 1 once; `last` is not part of the band.
// Returns when all bands are done, and throws if f has thrown. f may call for_rows itself.
template <class F>
void for_rows(int rows, F&& f) {
  using Body = std::remove_reference_t<F>;
  detail::for_bands(
      rows, 1, [](void* p, int first, int last) { (*static_cast<Body*>(p))(first, last); },
      const_cast<std::remove_const_t<Body>*>(&f));
}

// Does the same as for_rows above, but with bands of at least `smallest` rows, for loops that do some extra work in
// each band.
template <class F>
void for_rows(int rows, int smallest, F&& f) {
  using Body = std::remove_reference_t<F>;
  detail::for_bands(
      rows, smallest, [](void* p, int first, int last) { (*static_cast<Body*>(p))(first, last); },
      const_cast<std::remove_const_t<Body>*>(&f));
}

int processor_count();

// Runs functions whose for_rows loops use at most `threads` threads. With low_priority, these threads get processors
// only when no other loop wants them.
class Workers {
 public:
  explicit Workers(int threads, bool low_priority = false);
  ~Workers();
  Workers(const Workers&) = delete;
  Workers& operator=(const Workers&) = delete;
  template <class F>
  void run(F&& f) {
    using Body = std::remove_reference_t<F>;
    execute([](void* p) { (*static_cast<Body*>(p))(); }, const_cast<std::remove_const_t<Body>*>(&f));
  }

 private:
  void execute(void (*call)(void*), void* f);
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace platform
