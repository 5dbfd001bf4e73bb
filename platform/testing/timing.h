// Functions for benchmarks. They measure how many milliseconds of real time a call takes.
#pragma once
#include <algorithm>
#include <chrono>
#include <vector>

template <class F>
double time_ms(F&& f) {
  const auto start = std::chrono::steady_clock::now();
  f();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

template <class F>
std::vector<double> sorted_times_ms(int runs, F&& f) {
  std::vector<double> times(static_cast<size_t>(runs));
  for (double& time : times) time = time_ms(f);
  std::ranges::sort(times);
  return times;
}

template <class F>
double best_ms(int runs, F&& f) {
  return sorted_times_ms(runs, f).front();
}

template <class F>
double median_ms(int runs, F&& f) {
  return sorted_times_ms(runs, f)[static_cast<size_t>(runs / 2)];
}
