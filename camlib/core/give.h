// Writes a result to the pointer that the caller of a getter gave, unless it is null.
#pragma once

template <class T>
void give(T* out, T value) {
  if (out) *out = value;
}
