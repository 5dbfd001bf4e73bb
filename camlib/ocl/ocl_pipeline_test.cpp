// Tests OclPipeline with an OpenCL runtime that only records the calls.
#include "camlib/ocl/ocl_pipeline.h"

#include <gmock/gmock.h>

#include <cstring>
#include <set>
#include <string>

namespace {

struct Device {
  std::string language;
  cl_uint vendor;
  std::string extensions{};
  cl_device_type type = CL_DEVICE_TYPE_GPU;
};

struct Books {
  std::vector<std::vector<Device>> platforms{{{"OpenCL C 1.2", 1}}};
  int failing = -1;  // number of calls that work before one fails, or -1 if none fails
  std::string options;
  const Device* chosen = nullptr;
  std::set<uintptr_t> alive;
  uintptr_t made = 0;
  int mapped = 0, statistics_calls = 0;
} books;

cl_int result() {
  return books.failing-- == 0 ? CL_OUT_OF_RESOURCES : CL_SUCCESS;
}
template <class... A>
cl_int work(A...) {
  return result();
}
template <class... A>
cl_int work_on_statistics(A...) {
  return books.statistics_calls++, result();
}
template <class T, class... A>
T make(A...) {
  return result() == CL_SUCCESS ? reinterpret_cast<T>(*books.alive.insert(++books.made).first) : nullptr;
}
template <class T>
cl_int release(T object) {
  EXPECT_EQ(books.alive.erase(reinterpret_cast<uintptr_t>(object)), 1u);
  return CL_SUCCESS;
}

OclApi fake_api() {
  OclApi cl;
  cl.clGetPlatformIDs = [](cl_uint, cl_platform_id* list, cl_uint* count) {
    *count = 0;
    for (auto& platform : books.platforms) list[(*count)++] = reinterpret_cast<cl_platform_id>(&platform);
    return result();
  };
  cl.clGetDeviceIDs = [](cl_platform_id platform, cl_device_type types, cl_uint, cl_device_id* list, cl_uint* count) {
    *count = 0;
    for (Device& d : *reinterpret_cast<std::vector<Device>*>(platform))
      if (d.type & types) list[(*count)++] = reinterpret_cast<cl_device_id>(&d);
    return *count ? result() : CL_DEVICE_NOT_FOUND;
  };
  cl.clGetDeviceInfo = [](cl_device_id device, cl_device_info what, size_t, void* value, size_t* size) {
    const Device& d = *reinterpret_cast<Device*>(device);
    const std::string& text = what == CL_DEVICE_EXTENSIONS ? d.extensions : d.language;
    if (what == CL_DEVICE_VENDOR_ID)
      memcpy(value, &d.vendor, sizeof d.vendor);
    else if (value)
      strcpy(static_cast<char*>(value), text.c_str());
    if (size) *size = text.size() + 1;
    return CL_SUCCESS;
  };
  cl.clBuildProgram = [](cl_program, cl_uint, const cl_device_id* device, const char* options, auto, void*) {
    books.chosen = reinterpret_cast<Device*>(*device);
    books.options = options;
    return result();
  };
  cl.clEnqueueMapImage = [](auto...) -> void* { return result() == CL_SUCCESS ? &++books.mapped : nullptr; };
  cl.clEnqueueUnmapMemObject = [](auto...) { return result() == CL_SUCCESS ? (books.mapped--, CL_SUCCESS) : -1; };
  cl.clCreateContext = make, cl.clCreateCommandQueue = make, cl.clCreateImage = make, cl.clCreateBuffer = make;
  cl.clCreateProgramWithSource = make, cl.clCreateKernel = make;
  cl.clReleaseContext = release, cl.clReleaseCommandQueue = release, cl.clReleaseMemObject = release;
  cl.clReleaseProgram = release, cl.clReleaseKernel = release;
  cl.clSetKernelArg = work, cl.clEnqueueWriteBuffer = work, cl.clEnqueueNDRangeKernel = work, cl.clFinish = work;
  cl.clEnqueueFillBuffer = work_on_statistics, cl.clEnqueueReadBuffer = work_on_statistics;
  return cl;
}

std::unique_ptr<OclPipeline> open(uint32_t vendor = ZENTRIX_VENDOR_ANY) {
  static const OclApi cl = fake_api();
  static uint8_t pixels[16 * 16 * 4];
  return OclPipeline::Open(cl, {{vendor, ZENTRIX_DEVICE_GPU}, {16, 16, 64, pixels}},
                           {16, 16, 12, make_fourcc('B', 'G', 'G', 'R')});
}

TEST(OclHost, ChoosesTheVendorsDeviceAndBuildsForIt) {
  const std::string usual = "-DBIT_DEPTH=12 -DT_MAX=4095", atomics = " -DCL_KHR_INT64_BASE_ATOMICS";
  const struct {
    // The vendor that is asked for, and the vendor of the chosen device, or 0 if there is none.
    uint32_t vendor, chosen;
    std::string options{};
  } cases[] = {
      {ZENTRIX_VENDOR_ANY, 3, usual + " -DBAYER_BGGR"},
      {0, 0},
      {1, 0},  // this device is a CPU
      {2, 0},  // these devices have no OpenCL C 1.2
      {4, 4, usual + " -cl-std=CL2.0 -DBAYER_BGGR" + atomics},
      {0x10DE, 0x10DE, usual + " -DBAYER_BGGR" + atomics},
      {5, 0},
  };
  for (const auto& c : cases) {
    books = {.platforms = {{{"OpenCL C 2.0", 1, "", CL_DEVICE_TYPE_CPU}},
                           {{"OpenCL C 1.1", 2}, {"other", 2}, {"OpenCL C 1.2 x", 3}},
                           {{"OpenCL C 2.0", 4, "a cl_khr_int64_base_atomics b"}, {"OpenCL C 1.2", 0x10DE}}}};
    EXPECT_EQ(open(c.vendor) != nullptr, c.chosen != 0) << c.vendor;
    EXPECT_EQ(books.chosen ? books.chosen->vendor : 0, c.chosen);
    EXPECT_EQ(books.options, c.options);
  }
}

TEST(OclHost, EveryFailureIsToldAndLeavesNothingBehind) {
  const OclParameters counted{.frame = {0, 0, 16, 16}, .count = 1};
  for (int failing = 0;; failing++) {
    SCOPED_TRACE(failing);
    books = {.failing = failing};
    auto device = open();
    const bool drawn = device && device->Run(0, counted), has_failed = books.failing < 0;
    EXPECT_NE(drawn, has_failed);
    books.failing = -1;
    if (device) {
      books.statistics_calls = 0;
      EXPECT_TRUE(device->Run(1, {.frame = counted.frame})) << "the next frame";
      EXPECT_EQ(books.statistics_calls, 0);
      EXPECT_EQ(books.mapped, 1) << "the texture is the caller's";
      EXPECT_FALSE(device->Run(1, {.frame = {0, 0, 18, 16}})) << "more than the buffers hold";
    }
    device.reset();
    EXPECT_EQ(books.mapped, 0);
    EXPECT_THAT(books.alive, testing::IsEmpty());
    if (!has_failed) break;
  }
}

}  // namespace
