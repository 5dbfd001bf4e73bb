// Gives results to callers of getters, who may leave out some of them.
#pragma once

template <class T>
void give(T* out, T value) {
  if (out) *out = value;
}
