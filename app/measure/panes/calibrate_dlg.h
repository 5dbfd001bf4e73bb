// The known length of the calibration line gives a magnification: image pixels per metre.
#pragma once
#include <QPointF>

#include "app/base/magn.h"
#include "ui/ask.h"
#include "ui/form.h"

class QComboBox;
class QLineEdit;

namespace measure {

bool ends_with_lines();  // are the ends of the calibration line marked by lines across, else by handles?

// Modeless; the image window keeps the line and tells where it lies.
class CCalibrateDlg final : public ui::Dialog {
  Q_OBJECT
 public:
  explicit CCalibrateDlg(QWidget* parent);

  void SetLine(QPointF from, QPointF to);  // in image pixels
  QString GetLineLabel() const;
  // Pixels per metre, or -1 while something is missing or out of range; the dialog shows which.
  double Compute(QString* symbol = nullptr);
  QString GetMagnificationName() const;    // "10" and "10x" are "10X"
  bool asking() const { return asking_; }  // with a message box of its own: it must not be closed now
  void accept() override;

 signals:
  void line_changed();              // its label or its ends look different
  void measured(const MagnEntry&);  // with OK

 private:
  void refuse(const QString& text);
  double length_ = 0;  // of the line, in pixels
  bool asking_ = false;
  QComboBox* const magnification_;
  QLineEdit* const actual_length_;
  QComboBox* const unit_;
  QLineEdit* const pixels_;
  QLineEdit* const result_;
};

}  // namespace measure
