#include "platform/math.h"

#include <cmath>
#include <limits>

int mul_div(int value, int num, int den) {
  if (den == 0) return -1;
  const int64_t product = static_cast<int64_t>(value) * num;
  const int64_t d = den;
  const uint64_t magnitude = product < 0 ? 0 - static_cast<uint64_t>(product) : static_cast<uint64_t>(product);
  const uint64_t divisor = d < 0 ? 0 - static_cast<uint64_t>(d) : static_cast<uint64_t>(d);
  const uint64_t quotient = (magnitude + divisor / 2) / divisor;
  if (quotient > static_cast<uint64_t>(std::numeric_limits<int>::max())) return -1;
  const int result = static_cast<int>(quotient);
  return (product < 0) != (d < 0) ? -result : result;
}

int round_int(double value) {
  if (std::isnan(value)) return 0;
  value += 0.5;
  if (value >= 2147483647.0) return std::numeric_limits<int>::max();
  if (value <= -2147483648.0) return std::numeric_limits<int>::min();
  return static_cast<int>(value);
}
