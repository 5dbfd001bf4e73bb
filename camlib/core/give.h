// For getters whose caller may leave out some of the results.
#pragma once

template <class T>
void give(T* out, T value) {
  if (out) *out = value;
}
