// "Export to Image" writes the picture, with everything that is drawn over it, as a file without layers.
#pragma once
#include <optional>

#include "app/imagewin/export_options.h"
#include "ui/form.h"

class CScopeView;
class QCheckBox;
class QComboBox;
namespace ui {
class CountEdit;
}

// Asks for the size and weight of labels in exports, and whether to save the scale, too. Users can turn this dialog
// off. Exports of measurements and workbooks use it as well.
class CExportOptionsDlg : public ui::Dialog {
 public:
  // If `calibrated` is set, there is a scale to save. `hide_calibration` is for exports that can't hold a scale.
  CExportOptionsDlg(QWidget* parent, bool calibrated, bool hide_calibration = false);
  ExportOptions chosen() const;
  void accept() override;  // stores the choices if the user wants them as the default

  // Returns the options for an export, after showing the dialog if the user wants to be asked. Returns nothing if the
  // user has cancelled.
  static std::optional<ExportOptions> ask(QWidget* parent, bool calibrated, bool hide_calibration = false);

 private:
  bool calibrated_;
  ui::CountEdit* size_;
  QComboBox* weight_;
  QCheckBox *calibration_, *keep_;
};

void export_to_file(CScopeView&);
