// The dialog for calibrating: the user types the true length of the calibration line. From this length and the line's
// length in pixels the dialog computes a magnification, in image pixels per metre.
#pragma once
#include <QPointF>

#include "app/base/magn.h"
#include "ui/ask.h"
#include "ui/form.h"

class QComboBox;
class QLineEdit;

namespace measure {

bool ends_with_lines();  // returns whether short bars across the calibration line mark its ends, instead of handles

// Asks for the true length of the calibration line. The dialog is modeless, so that the user can move the line
// meanwhile. The image window's CalibrationPart draws the line, and passes the ends of the line to SetLine().
class CCalibrateDlg final : public ui::Dialog {
  Q_OBJECT
 public:
  explicit CCalibrateDlg(QWidget* parent);

  void SetLine(QPointF from, QPointF to);  // takes the ends of the line, in image pixels
  QString GetLineLabel() const;
  // Returns the magnification in pixels per metre, or -1 while a value is missing or out of range. The dialog shows the
  // result, or that a value is too large or too small.
  double Compute(QString* symbol = nullptr);
  QString GetMagnificationName() const;    // returns "10X" for "10" and "10x"
  bool asking() const { return asking_; }  // whether the dialog shows a message box; then it must not be closed
  void accept() override;

 signals:
  void line_changed();  // emitted when the line must be painted again, since its label or its ends have changed
  void measured(const MagnEntry&);  // emitted when the user has pressed OK

 private:
  void refuse(const QString& text);
  double length_ = 0;  // length of the line, in pixels
  bool asking_ = false;
  QComboBox* const magnification_;
  QLineEdit* const actual_length_;
  QComboBox* const unit_;
  QLineEdit* const pixels_;
  QLineEdit* const result_;
};

}  // namespace measure
