// The look of all windows: the desktop's, with plain buttons in dialogs.
//
// No label, message or tool tip takes its text for markup, whoever made it. Names of files and devices come from
// outside, and markup loads what it names: with <img src='file:///dev/zero'> that never ends.
#pragma once
#include <QProxyStyle>

namespace ui {

class Style : public QProxyStyle {  // for QApplication::setStyle, before the first window
 public:
  using QProxyStyle::polish;
  void polish(QWidget*) override;
  int styleHint(StyleHint, const QStyleOption*, const QWidget*, QStyleHintReturn*) const override;
};

}  // namespace ui
