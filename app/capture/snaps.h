// Single pictures of a live window: snaps and stills, each into an image window or, when it is raw, into a file that
// the user names.
#pragma once
#include <any>
#include <vector>

#include "app/base/new_image.h"
#include "app/capture/live_source.h"

class Snaps {
 public:
  Snaps(const LiveSource& source, platform::WindowId messages) : source_(source), messages_(messages) {}

  bool CanCaptureImage() const;
  void CaptureImage();                           // F8
  void take(bool still, DovrinFormat);           // the frame that is shown, or the still that has come
  void still_came();                             // UM_STILL_READY
  void net_still_came(const std::any& payload);  // UM_NET_SNAPSHOT
  void keep_stack();  // the live stack opens in a window, unless one has it; in full screen when that ends
  void open_kept();

 private:
  DovrinFormat format() const;
  bool takes_still() const;
  void no_still();
  void open(TakenPicture, bool still);
  static void save_raw(const ImageFile&);

  const LiveSource& source_;
  const platform::WindowId messages_;
  std::vector<ImageFile> kept_;  // stacks that wait for the end of full screen
};
