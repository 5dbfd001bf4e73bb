// The user's options for exports.
#pragma once

enum class LabelWeight { Normal, Bold, Heavy };  // the values are stored in the settings

struct ExportOptions {
  int fontsize = 20;  // size of labels in points, 8 to 72
  LabelWeight fontweight = LabelWeight::Bold;
  bool SaveCalibration = false;  // whether the scale is saved with the picture
  bool ShowDlg = true;           // whether to ask before each export
};
ExportOptions export_options();  // returns the user's defaults
void save_export_options(const ExportOptions&);
