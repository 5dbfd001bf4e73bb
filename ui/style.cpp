#include "ui/style.h"

#include <QLabel>
#include <QLineEdit>

namespace ui {

// Labels show plain text, since markup could come from outside, for example with a file's name. Qt looks at a label's
// text only when it asks for the label's size. That is after polish(), so the text format can be set here.
void Style::polish(QWidget* widget) {
  if (auto* const label = qobject_cast<QLabel*>(widget)) label->setTextFormat(Qt::PlainText);
  // A field that can't be edited looks like the window's background.
  if (auto* const edit = qobject_cast<QLineEdit*>(widget); edit && edit->isReadOnly()) {
    QPalette colours = edit->palette();
    colours.setBrush(QPalette::Base, colours.window());
    edit->setPalette(colours);
    edit->setFrame(false);
  }
  QProxyStyle::polish(widget);
}

int Style::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget, QStyleHintReturn* data) const {
  return hint == SH_DialogButtonBox_ButtonsHaveIcons ? 0 : QProxyStyle::styleHint(hint, option, widget, data);
}

}  // namespace ui
