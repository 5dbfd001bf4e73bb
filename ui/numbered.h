// Forms and dialogs whose controls have numbers, so that handlers, texts and tests speak of the same one.
//
//   class CAdjustGammaDlg : public ui::Dialog {
//    public:
//     explicit CAdjustGammaDlg(QWidget* parent) : Dialog(parent) {
//       auto* rows = new QFormLayout(this);
//       rows->addRow(label(1217), add<QSlider>(1217, Qt::Horizontal));
//       rows->addRow(add_buttons());
//       localise("IDD_GAMMA");                    // texts.en: IDD_GAMMA, IDD_GAMMA.1217
//     }
//   };
//
// A number with an up-down control is a QSpinBox with the number of its edit; there the range holds by itself.
#pragma once
#include <QDialog>
#include <QDialogButtonBox>
#include <QHash>
#include <QLabel>
#include <QPushButton>
#include <QWidget>
#include <concepts>
#include <optional>
#include <string_view>
#include <type_traits>

namespace ui {

namespace detail {
struct Controls {
  QHash<int, QWidget*> controls;
  QHash<int, QLabel*> labels;
};
void name_control(QWidget* control, int id);  // object name "id1389"
QWidget* find_control(const QWidget* form, const Controls&, int id);
void localise(QWidget* form, const Controls&, std::string_view key);
QString text_of(const QWidget* control);
std::optional<int> to_int(const QString& text);
std::optional<double> to_float(const QString& text);
QDialogButtonBox* make_buttons(QDialog* dialog, QDialogButtonBox::StandardButtons);
}  // namespace detail

template <class Base>
class Numbered : public Base {
 public:
  using Base::Base;

  // Makes control `id`. Its parent is this form until a layout takes it into a group.
  template <class W, class... Args>
  W* add(int id, Args&&... args) {
    W* control;
    if constexpr (std::is_constructible_v<W, Args..., QWidget*>) {
      control = new W(std::forward<Args>(args)..., static_cast<QWidget*>(this));
    } else {
      control = new W(std::forward<Args>(args)...);
      control->setParent(this);
    }
    detail::name_control(control, id);
    controls_.controls.insert(id, control);
    return control;
  }

  // Never null: a number that was not added, or is of another class, is a fault of the program and ends it with a line.
  template <class W = QWidget>
  W* at(int id) const {
    QWidget* const control = detail::find_control(this, controls_, id);
    if constexpr (std::is_same_v<W, QWidget>) {
      return control;
    } else {
      W* const typed = dynamic_cast<W*>(control);
      if (!typed) qFatal("control %d is a %s", id, control->metaObject()->className());
      return typed;
    }
  }
  bool has(int id) const { return controls_.controls.contains(id); }

  // The label beside a control that shows no text of its own (slider, box, list); its text is that of the control.
  QLabel* label(int id) {
    QLabel*& made = controls_.labels[id];
    if (!made) made = new QLabel(this);
    return made;
  }

  // OK (1) and Cancel (2), or others, at the bottom of a dialog; connected to accept and reject.
  QDialogButtonBox* add_buttons(
      QDialogButtonBox::StandardButtons which = QDialogButtonBox::Ok |
                                                QDialogButtonBox::Cancel) requires std::derived_from<Base, QDialog> {
    QDialogButtonBox* const box = detail::make_buttons(this, which);
    if (auto* ok = box->button(QDialogButtonBox::Ok)) controls_.controls.insert(1, ok);
    if (auto* cancel = box->button(QDialogButtonBox::Cancel)) controls_.controls.insert(2, cancel);
    return box;
  }

  // Sets the caption and the texts of all controls from the texts of a key such as "IDD_GAMMA". Call it when the
  // controls exist and before own values are written into them.
  void localise(std::string_view key) { detail::localise(this, controls_, key); }

  // The text of a control as a number in full, with a decimal point; nothing for anything else.
  std::optional<int> read_int(int id) const { return detail::to_int(detail::text_of(at(id))); }
  std::optional<double> read_float(int id) const { return detail::to_float(detail::text_of(at(id))); }

 private:
  detail::Controls controls_;
};

using Form = Numbered<QWidget>;  // a panel group or a sheet page
using Dialog = Numbered<QDialog>;

}  // namespace ui
