// Dark-field correction: frames taken with the lens covered are averaged into a correction image, which is then taken
// off every picture; its hot pixels take the mean of their neighbours.
//
// Callers of the camera libraries see IDfc; each library keeps an engine, IDfcBaseImpl, for each stream and answers
// IDfc through DfcInterface.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <vector>

#include "camera/unknown.h"

// During a capture, after each frame but the last: (context, frames so far, frames wanted, null, 0, 0).
// At its end, when there is a correction image: (context, width, height, image, width, height).
// Runs on the thread that renders the frames, with the engine's lock held; it may call the engine, on that thread.
using DfcCallback = void (*)(void* context, int a, int b, const uint8_t* image, int width, int height);

constexpr Guid kIidDfc{0xD6A10F20, 0x1587, 0x4C36, {0xA1, 0x46, 0x7F, 0x0F, 0xE6, 0xFD, 0x5E, 0x75}};

// Correction images hold width x height x 3 bytes (blue, green, red) without row padding. Those that change owner come
// from malloc and end with free, on either side. Paths are UTF-16.
// E_UNEXPECTED from IsEnabled on: the camera has no stream prepared.
struct IDfc : IUnknown {
  virtual HRESULT IsEnabled() = 0;  // 1 on, 0 off
  virtual HRESULT HasImage() = 0;   // 1 or 0
  // Averages the next 1..257 frames. 1: started. 0: a running capture was ended with the frames it has, or not started.
  virtual HRESULT Capture(int32_t frames, DfcCallback callback, void* context) = 0;
  virtual HRESULT Enable(int32_t on) = 0;
  virtual HRESULT PutImage(uint8_t* image, int32_t width, int32_t height) = 0;      // takes the block over in any case
  virtual HRESULT TakeImage(uint8_t** image, int32_t* width, int32_t* height) = 0;  // the caller owns it; maybe null
  // After every change of the output size. Another size switches the correction off and drops image and capture.
  virtual HRESULT Reset(int32_t width, int32_t height) = 0;
  virtual HRESULT Export(const char16_t* path) = 0;  // 24-bit BMP; E_UNEXPECTED without an image, E_FAIL
  virtual HRESULT Import(const char16_t* path) = 0;  // E_FAIL: no such file or of another size; the old image stays

 protected:
  ~IDfc() = default;
};

// Any thread.
class IDfcBaseImpl {
 public:
  IDfcBaseImpl() = default;
  IDfcBaseImpl(int32_t width, int32_t height) : width_(width), height_(height) {}
  IDfcBaseImpl(const IDfcBaseImpl&) = delete;
  IDfcBaseImpl& operator=(const IDfcBaseImpl&) = delete;

  bool is_enabled() const { return enabled_; }
  void enable(bool on) { enabled_ = on; }
  bool has_image() const { return has_image_; }
  bool capture(int32_t frames, DfcCallback callback, void* context);
  HRESULT put_image(uint8_t* image, int32_t width, int32_t height);
  void take_image(uint8_t** image, int32_t* width, int32_t* height);
  void reset(int32_t width, int32_t height);
  HRESULT export_image(const char16_t* path);
  HRESULT import_image(const char16_t* path);

  // For whoever renders frames: every finished picture passes here, before it is mirrored or turned. Adds it to a
  // running capture, else corrects it in place. pixel_bytes: 3 (rows padded to 4 bytes) or 4; others do nothing.
  void frame(uint8_t* picture, int pixel_bytes, int32_t width, int32_t height);
  // Whether frame() would do anything with a picture of this kind.
  bool wants(int pixel_bytes, int32_t width, int32_t height) const;

 private:
  struct Free {
    void operator()(void* p) const { free(p); }
  };
  struct HotPixel {
    int32_t x, y;
  };
  void add(const uint8_t* picture, int pixel_bytes);
  void end_capture();
  void adopt(uint8_t* image);
  void correct(uint8_t* picture, int pixel_bytes) const;

  mutable std::recursive_mutex lock_;  // a callback may call back
  std::atomic<bool> enabled_{false}, has_image_{false};
  uint32_t wanted_ = 0, taken_ = 0;
  std::unique_ptr<uint16_t[], Free> sums_;  // there: a capture runs
  std::unique_ptr<uint8_t[], Free> image_;
  std::vector<HotPixel> hot_;
  DfcCallback callback_ = nullptr;
  void* context_ = nullptr;
  int32_t width_ = 0, height_ = 0;
};

// IDfc from IsEnabled on, for an object that knows its engine. QueryInterface, AddRef and Release stay with the object.
class DfcInterface : public IDfc {
 public:
  HRESULT IsEnabled() override;
  HRESULT HasImage() override;
  HRESULT Capture(int32_t frames, DfcCallback callback, void* context) override;
  HRESULT Enable(int32_t on) override;
  HRESULT PutImage(uint8_t* image, int32_t width, int32_t height) override;
  HRESULT TakeImage(uint8_t** image, int32_t* width, int32_t* height) override;
  HRESULT Reset(int32_t width, int32_t height) override;
  HRESULT Export(const char16_t* path) override;
  HRESULT Import(const char16_t* path) override;

 protected:
  ~DfcInterface() = default;
  // Null: no stream prepared. Shared: the stream may end while a call is under way.
  virtual std::shared_ptr<IDfcBaseImpl> dark_field() = 0;
};
