// One camera's device, buffers and kernel, which turn raw frames into pictures in the caller's texture. Only one thread
// at a time may use an object.
#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "camlib/include/izentrix.h"
#include "camlib/ocl/kernel.h"
#include "camlib/ocl/runtime.h"

struct OclTarget {  // A copy of a ZentrixSharedTexture.
  ZentrixDevice device;
  ZentrixTexture texture;
  bool fits(int width, int height) const;
};

struct OclFormat {  // Size and depth of the raw frames.
  int width, height;
  int depth;  // above 8, samples take 16 bits
  uint32_t fourcc;
};

class OclPipeline {
 public:
  static constexpr size_t kFrameBuffers = 3;

  // Returns null if the texture doesn't have the size of the frames, or if the device is missing or fails. The OclApi
  // must outlive the pipeline.
  static std::unique_ptr<OclPipeline> Open(const OclApi&, const OclTarget&, const OclFormat&);
  ~OclPipeline();  // releases the device
  OclPipeline(const OclPipeline&) = delete;
  OclPipeline& operator=(const OclPipeline&) = delete;

  // These functions return when the device has the data. They return false if the device failed, or if the data doesn't
  // fit into its buffer.
  bool write_frame(size_t buffer, std::span<const uint8_t> samples);
  // If entries is empty, the table leaves all values as they are.
  bool write_table(OclTable first, size_t number, std::span<const uint16_t> entries);
  bool write_matrix(const OclMatrix&);

  // Draws the frame in this buffer into the texture. Returns true once the texture can be read, and false if drawing
  // failed.
  bool Run(size_t buffer, const OclParameters&);
  // These functions return the statistics of the last run that asked for them.
  OclSums sums() const;
  std::span<const uint32_t> counts() const;

 private:
  OclPipeline(const OclApi& cl, const OclTarget& target, const OclFormat& format);
  bool build(cl_platform_id, cl_device_id);
  bool write(cl_mem, size_t offset, const void* data, size_t bytes);
  bool give_texture();
  bool take_texture();
  size_t table_bytes() const { return entries_ * sample_bytes_; }

  const OclApi& cl_;
  const ZentrixTexture texture_;
  const OclFormat format_;
  const size_t entries_, sample_bytes_;
  std::vector<uint32_t> statistics_;
  std::vector<uint8_t> table_;  // the table that is on its way to the device

  cl_context context_ = nullptr;
  cl_command_queue queue_ = nullptr;
  cl_program program_ = nullptr;
  cl_kernel kernel_ = nullptr;
  cl_mem image_ = nullptr, parameter_buffer_ = nullptr, table_buffer_ = nullptr, statistics_buffer_ = nullptr;
  std::array<cl_mem, kFrameBuffers> frames_{};
  void* mapped_ = nullptr;  // the caller's texture, mapped for reading; null while the device draws into it
};
