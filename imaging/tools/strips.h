// Gives access to the rows of a plane, or to its columns, in strips of kLines neighbours. An Element holds the values
// that these neighbours have at the same position, and fills one cache line of the processor. So a loop along a strip
// works on kLines rows or columns at once.
#pragma once
#include <algorithm>
#include <cstring>
#include <opencv2/core.hpp>

template <class T>
struct Strips {
  static constexpr int kLines = 64 / static_cast<int>(sizeof(T));
  using Element = T[kLines];

  Strips(cv::Mat& plane, bool columns)
      : plane(plane),
        columns(columns),
        length(columns ? plane.rows : plane.cols),
        lines(columns ? plane.cols : plane.rows),
        count((lines + kLines - 1) / kLines) {}

  // Reads a strip. The last one may hold fewer lines; then the rest of each element stays as it is.
  void read(int strip, Element* to) const {
    const int first = strip * kLines, n = std::min(kLines, lines - first);
    if (columns) {
      for (int i = 0; i < length; ++i) memcpy(to[i], plane.ptr<T>(i) + first, static_cast<size_t>(n) * sizeof(T));
    } else {
      for (int l = 0; l < n; ++l) {
        const T* row = plane.ptr<T>(first + l);
        for (int i = 0; i < length; ++i) to[i][l] = row[i];
      }
    }
  }
  void write(int strip, const Element* from) const {
    const int first = strip * kLines, n = std::min(kLines, lines - first);
    if (columns) {
      for (int i = 0; i < length; ++i) memcpy(plane.ptr<T>(i) + first, from[i], static_cast<size_t>(n) * sizeof(T));
    } else {
      for (int l = 0; l < n; ++l) {
        T* row = plane.ptr<T>(first + l);
        for (int i = 0; i < length; ++i) row[i] = from[i][l];
      }
    }
  }

  cv::Mat& plane;
  const bool columns;
  const int length, lines, count;
};
