// The OpenCL runtime. It is loaded only on request, so the library also works on computers without it.
#pragma once
#define CL_TARGET_OPENCL_VERSION 120
#include <CL/cl.h>

// clang-format off
#define OCL_FUNCTIONS(F)                                                                                          \
  F(clGetPlatformIDs) F(clGetDeviceIDs) F(clGetDeviceInfo) F(clCreateKernel) F(clReleaseKernel) F(clSetKernelArg) \
  F(clReleaseProgram) F(clBuildProgram) F(clReleaseCommandQueue) F(clEnqueueNDRangeKernel) F(clCreateContext)     \
  F(clReleaseContext) F(clCreateCommandQueue) F(clCreateProgramWithSource) F(clCreateBuffer)                      \
  F(clReleaseMemObject) F(clEnqueueWriteBuffer) F(clEnqueueReadBuffer) F(clFinish) F(clEnqueueFillBuffer)         \
  F(clCreateImage) F(clEnqueueMapImage) F(clEnqueueUnmapMemObject)
// clang-format on

struct OclApi {
#define OCL_MEMBER(name) decltype(&::name) name = nullptr;
  OCL_FUNCTIONS(OCL_MEMBER)
#undef OCL_MEMBER
};

// Loads the runtime. Returns false if there is no such file, or if it lacks one of the functions; the next call tries
// again. Once the runtime is loaded, it stays. Any thread may call this.
bool ocl_load(const char* file = "libOpenCL.so.1");
const OclApi* ocl_api();  // returns null until the runtime is loaded
