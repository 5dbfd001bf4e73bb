#include "ui/numbered.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QGroupBox>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <climits>

#include "lintavo/lintavo.h"
#include "platform/text.h"

namespace ui::detail {

void name_control(QWidget* control, int id) {
  control->setObjectName(QStringLiteral("id%1").arg(id));
}

QWidget* find_control(const QWidget* form, const Controls& all, int id) {
  QWidget* const control = all.controls.value(id);
  if (!control) qFatal("%s has no control %d", form->metaObject()->className(), id);
  return control;
}

void localise(QWidget* form, const Controls& all, std::string_view key) {
  for (const auto& [id, text] : lintavo_dialog(key)) {
    if (id == 0) {
      form->setWindowTitle(text);
      continue;
    }
    QWidget* const control = all.controls.value(id);
    if (QLabel* const label = all.labels.value(id)) {
      label->setText(text);
      if (control) label->setBuddy(control);
    } else if (auto* button = qobject_cast<QAbstractButton*>(control)) {
      button->setText(text);
    } else if (auto* own_label = qobject_cast<QLabel*>(control)) {
      own_label->setText(text);
    } else if (auto* group = qobject_cast<QGroupBox*>(control)) {
      group->setTitle(text);
    } else if (control) {
      control->setAccessibleName(QString(text).remove('&'));
    }
  }
}

QString text_of(const QWidget* control) {
  if (auto* edit = qobject_cast<const QLineEdit*>(control)) return edit->text();
  // These write their text only when they show first.
  if (auto* spin = qobject_cast<const QSpinBox*>(control)) return QString::number(spin->value());
  if (auto* spin = qobject_cast<const QDoubleSpinBox*>(control)) return QString::number(spin->value(), 'g', 17);
  if (auto* box = qobject_cast<const QComboBox*>(control)) return box->currentText();
  if (auto* label = qobject_cast<const QLabel*>(control)) return label->text();
  return {};
}

std::optional<int> to_int(const QString& text) {
  const auto number = platform::parse_integer(text.toStdString());
  if (!number || *number < INT_MIN || *number > INT_MAX) return {};
  return static_cast<int>(*number);
}

std::optional<double> to_float(const QString& text) {
  return platform::parse_number(text.toStdString());
}

QDialogButtonBox* make_buttons(QDialog* dialog, QDialogButtonBox::StandardButtons which) {
  auto* box = new QDialogButtonBox(which, dialog);
  const struct {
    QDialogButtonBox::StandardButton button;
    int id;
    const char* text;
  } known[] = {{QDialogButtonBox::Ok, 1, "ids_ok"},
               {QDialogButtonBox::Cancel, 2, "ids_cancel"},
               {QDialogButtonBox::Close, 2, "ids_close"}};
  for (const auto& row : known) {
    if (QPushButton* const button = box->button(row.button)) {
      name_control(button, row.id);
      button->setText(lintavo_string(row.text));
    }
  }
  QObject::connect(box, &QDialogButtonBox::accepted, dialog, &QDialog::accept);
  QObject::connect(box, &QDialogButtonBox::rejected, dialog, &QDialog::reject);
  return box;
}

}  // namespace ui::detail
