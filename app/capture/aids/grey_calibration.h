// The rectangle of the grey calibration over a live picture. It is visible, and can be dragged, while its dialog is
// open.
#pragma once
#include <QPointer>

#include "app/capture/aids/grey_calibration_dlg.h"
#include "app/capture/live_host.h"
#include "app/imagewin/rect_tracker.h"
#include "app/imagewin/view_part.h"

class CScopeView;

class GreyCalibration final : public ViewPart, CameraListener {
 public:
  explicit GreyCalibration(CScopeView& view) : view_(view) {}
  bool open() const { return dialog_ && dialog_->isVisible(); }
  void toggle();

  void paint(QPainter&, const ViewMap&) override;
  bool mouse(const ViewMouse&) override;
  void cancel() override { tracker_.end(); }

 private:
  void close();
  QRect pixels() const;
  void Detach() override { close(); }
  void OnNotice(Notice) override;

  CScopeView& view_;
  QPointer<CGreycalibrationDlg> dialog_;
  QRectF rect_;  // the rectangle in pixels of the live picture
  RectTracker tracker_;
};
