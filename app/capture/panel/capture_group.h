// The part of the camera pane's first group that is the same for every camera: the buttons Snap and Record, the size of
// the live picture, and the format of snaps.
#pragma once
#include "app/base/setting.h"
#include "app/capture/panel/camera_group.h"

class QComboBox;
class QGridLayout;

namespace panel {

class CaptureGroup : public CCameraBaseDlg {
 public:
  DovrinFormat format() const { return format_; }
  // Returns whether snaps have another size than the live picture.
  virtual bool NeedsStillCapture() const { return false; }

 protected:
  enum Line { kButtons, kLiveLine, kStillLine, kFormatLine, kFreeLine };  // rows of the group's grid
  explicit CaptureGroup(const Setting<int>& format);

  // Adds a list of choices. `choose` is called after a choice, but only once the list has closed: a choice may make the
  // camera restart with another picture size, and meanwhile the list would stay open.
  QComboBox* add_list(const char* name, Line, std::function<void()> choose);
  void choose_size(QComboBox*, bool still);
  static void fill_list(QComboBox*, const std::vector<DovrinCapability>&, int chosen);
  // Fills the lists of sizes; called again after the first frame, since some sources don't know their sizes earlier.
  virtual void fill_sizes();
  void fill_formats();
  void enable_capture();
  virtual void record();

  QGridLayout* const grid_;
  QPushButton *const snap_, *const record_;
  QComboBox *const live_, *const formats_;
  Sizes sizes_;

 private:
  void choose_format();

  const Setting<int> stored_format_;
  DovrinFormat format_ = kFormatRgb;  // format of snaps for the present source
};

}  // namespace panel
