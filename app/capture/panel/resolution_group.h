// Snap and Record, the sizes of live picture and snaps, and the format of snaps.
#pragma once
#include "app/capture/panel/property_group.h"

class QComboBox;

namespace panel {

class CCameraPreviewDlg final : public CCameraBaseDlg {
 public:
  CCameraPreviewDlg();

  void Refresh() override;
  void OnCameraFlags(bool on, uint32_t bit) override;

  DovrinFormat format() const { return format_; }
  bool NeedsStillCapture() const;  // a snap has another size than the live picture

 private:
  void fill();
  void fill_formats();
  void enable();
  void choose_live();
  void choose_still();
  void choose_format();

  QComboBox *live_, *still_, *formats_;
  DovrinFormat format_;      // of the present source
  bool has_stills_ = false;  // the source has still sizes of its own
  // A camera with one still size and several live ones: the first entry takes that still, the others a live frame.
  bool single_still_ = false;
  int chosen_still_ = -1;    // then: the entry that the user chose, kept while the live size changes
  bool live_twice_ = false;  // the model has one live size twice
};

}  // namespace panel
