#include "platform/bytes.h"

#include <bit>
#include <cstring>

namespace platform {

const uint8_t* ByteReader::take(size_t n) {
  if (!ok_ || n > left()) {
    ok_ = false;
    return nullptr;
  }
  const uint8_t* p = data_.data() + at_;
  at_ += n;
  return p;
}

namespace {
template <class T>
T load(const uint8_t* p, bool big) {
  if (!p) return 0;
  T value = 0;
  for (size_t i = 0; i < sizeof(T); ++i) {
    value = static_cast<T>(value | static_cast<T>(static_cast<T>(p[i]) << 8 * (big ? sizeof(T) - 1 - i : i)));
  }
  return value;
}
template <class T>
void store(uint8_t* p, T value, bool big) {
  for (size_t i = 0; i < sizeof(T); ++i) p[i] = static_cast<uint8_t>(value >> 8 * (big ? sizeof(T) - 1 - i : i));
}
template <class T>
void append(std::vector<uint8_t>& data, T value, bool big) {
  data.resize(data.size() + sizeof(T));
  store(data.data() + data.size() - sizeof(T), value, big);
}
}  // namespace

uint8_t ByteReader::u8() {
  return load<uint8_t>(take(1), big_);
}
uint16_t ByteReader::u16() {
  return load<uint16_t>(take(2), big_);
}
uint32_t ByteReader::u32() {
  return load<uint32_t>(take(4), big_);
}
uint64_t ByteReader::u64() {
  return load<uint64_t>(take(8), big_);
}
float ByteReader::f32() {
  return std::bit_cast<float>(u32());
}
double ByteReader::f64() {
  return std::bit_cast<double>(u64());
}

std::u16string ByteReader::text16(size_t units) {
  if (units > left() / 2) {
    ok_ = false;
    return {};
  }
  std::u16string text(units, u'\0');
  for (char16_t& c : text) c = u16();
  return text;
}

void ByteReader::skip(size_t n) {
  take(n);
}

std::span<const uint8_t> ByteReader::bytes(size_t n) {
  const uint8_t* p = take(n);
  return p ? std::span<const uint8_t>(p, n) : std::span<const uint8_t>();
}

void ByteWriter::u8(uint8_t v) {
  data_.push_back(v);
}
void ByteWriter::u16(uint16_t v) {
  append(data_, v, big_);
}
void ByteWriter::u32(uint32_t v) {
  append(data_, v, big_);
}
void ByteWriter::u64(uint64_t v) {
  append(data_, v, big_);
}
void ByteWriter::f32(float v) {
  u32(std::bit_cast<uint32_t>(v));
}
void ByteWriter::f64(double v) {
  u64(std::bit_cast<uint64_t>(v));
}

void ByteWriter::text16(std::u16string_view text, size_t units) {
  for (size_t i = 0; i < units; ++i) u16(i < text.size() ? text[i] : 0);
}

void ByteWriter::text8(std::string_view text) {
  data_.insert(data_.end(), text.begin(), text.end());
}
void ByteWriter::zeros(size_t n) {
  data_.resize(data_.size() + n);
}
void ByteWriter::bytes(std::span<const uint8_t> b) {
  data_.insert(data_.end(), b.begin(), b.end());
}

void ByteWriter::put_u32(size_t position, uint32_t v) {
  if (position + 4 <= data_.size()) store(data_.data() + position, v, big_);
}

}  // namespace platform
