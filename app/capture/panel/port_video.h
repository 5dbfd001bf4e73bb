// The settings of video devices for the camera pane. Most of them are standard controls of the device. Mirrored, grey
// and negative pictures are made by the capture library, not by the device.
#pragma once
#include "app/capture/live_host.h"
#include "app/capture/panel/camera_port.h"

namespace panel {

class VideoPort : public CameraPort {
 public:
  explicit VideoPort(const CameraContext& context) : CameraPort(context.handle), controls_(*context.camera.controls) {}

  Sizes sizes() override;
  void choose_size(int index, bool still) override;

  Info info(P) override;
  bool read(P, V&) override;
  void write(P, V&, int part, bool held) override;
  V reset(P) override;
  void poll() override;

 protected:
  bool can_be_automatic(DeviceControl) const;

  DeviceControls& controls_;
};

}  // namespace panel
