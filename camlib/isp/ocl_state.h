// The state of a pipeline that runs on the graphics processor. Only the files of this folder include this header.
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
  std::vector<Frame> waiting;  // has the oldest frame first, and is used under the pipeline's lock

  // The next five fields are the settings from which the tables on the device were made. Each field is empty while its
  // table has yet to be sent.
  std::optional<IspTable> linear;
  std::optional<std::array<int, 3>> tone;  // contrast, brightness and gamma
  std::optional<OclMatrix> matrix;
  std::optional<std::array<std::array<uint8_t, 4>, 2>> levels;  // the low and the high levels
  std::optional<std::array<int64_t, 3>> gains;
  // The table that was given to isp_put_linear, for the frame that is being drawn. It is sent to the device if it
  // differs from `linear`.
  IspTable next_linear;
};
