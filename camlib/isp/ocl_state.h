// State of a pipeline that draws on the graphics processor. Only for the files of this folder.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "camlib/isp/isp.h"
#include "camlib/isp/tables.h"
#include "camlib/ocl/ocl_pipeline.h"

struct IspOcl {
  std::unique_ptr<OclPipeline> device;

  struct Frame {
    size_t buffer;
    PictureRect rect;
    Taken taken;
  };
  std::vector<Frame> waiting;  // oldest first; under the pipeline's lock

  // Settings that the tables on the device were made from; nothing: they are still to be sent.
  std::optional<IspTable> linear;
  std::optional<std::array<int, 3>> tone;  // contrast, brightness, gamma
  std::optional<OclMatrix> matrix;
  std::optional<std::array<std::array<uint8_t, 4>, 2>> levels;  // low, high
  std::optional<std::array<int64_t, 3>> gains;
  IspTable next_linear;  // the caller's, as it was read for the frame in work
};
