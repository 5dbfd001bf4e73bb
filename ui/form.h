// Forms and dialogs whose controls have names. Code holds pointers; texts and tests (ui/testing.h) go by name.
//
//   class Gamma : public ui::Dialog {
//    public:
//     explicit Gamma(QWidget* parent) : Named(parent) {
//       auto* rows = new QFormLayout(this);
//       gamma_ = add<QSlider>("gamma", Qt::Horizontal);
//       rows->addRow(label(gamma_), gamma_);
//       rows->addRow(add_buttons());
//       localise("IDD_GAMMA");  // texts.en: IDD_GAMMA, IDD_GAMMA.gamma
//       ok_button()->setEnabled(false);
//     }
//   };
//
// A number that is typed is a CountEdit where OK checks it (count_edit.h), else a NumberBox (number_box.h). A QSpinBox
// silently goes back to its former value: a recording would run to a limit that the user believes to have changed. It
// is for values whose effect shows at once.
#pragma once
#include <QDialog>
#include <QDialogButtonBox>
#include <QHash>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QWidget>
#include <concepts>
#include <optional>
#include <string_view>
#include <type_traits>

namespace ui {

// The text of an edit, box or label as a number in full, with a decimal point; nothing for anything else.
std::optional<int> read_int(const QWidget* control);
std::optional<double> read_float(const QWidget* control);

namespace detail {
struct Controls {
  QHash<QString, QPointer<QWidget>> controls;
  QHash<QString, QPointer<QLabel>> labels;
};
void localise(QWidget* form, const Controls&, std::string_view key);
QDialogButtonBox* make_buttons(QDialog* dialog, QDialogButtonBox::StandardButtons);
}  // namespace detail

template <class Base>
class Named : public Base {
 public:
  using Base::Base;

  // Makes a control; the name, in lower case with underscores, becomes its object name. Its parent is this form until a
  // layout takes it into a group.
  template <class W, class... Args>
  W* add(const QString& name, Args&&... args) {
    W* control;
    if constexpr (std::is_constructible_v<W, Args..., QWidget*>) {
      control = new W(std::forward<Args>(args)..., static_cast<QWidget*>(this));
    } else {
      control = new W(std::forward<Args>(args)...);
      control->setParent(this);
    }
    control->setObjectName(name);
    controls_.controls.insert(name, control);
    return control;
  }

  // The label beside a control that shows no text of its own (slider, box, list); its text is that of the control.
  QLabel* label(const QWidget* control) {
    QPointer<QLabel>& made = controls_.labels[control->objectName()];
    if (!made) made = new QLabel(this);
    return made;
  }

  // "ok" and "cancel", or others, at the bottom of a dialog; connected to accept and reject.
  QDialogButtonBox* add_buttons(QDialogButtonBox::StandardButtons which = QDialogButtonBox::Ok |
                                                                          QDialogButtonBox::Cancel) {
    QDialogButtonBox* const box = detail::make_buttons(this, which);
    if (auto* ok = box->button(QDialogButtonBox::Ok)) controls_.controls.insert("ok", ok);
    if (auto* cancel = box->button(QDialogButtonBox::Cancel)) controls_.controls.insert("cancel", cancel);
    return box;
  }
  QPushButton* ok_button() const { return static_cast<QPushButton*>(controls_.controls.value("ok").data()); }

  // Sets the caption and the texts of all controls from the texts of a key such as "IDD_GAMMA". Call it when the
  // controls exist and before own values are written into them.
  void localise(std::string_view key) { detail::localise(this, controls_, key); }

 private:
  detail::Controls controls_;
};

using Form = Named<QWidget>;  // a panel group or a sheet page
using Dialog = Named<QDialog>;

}  // namespace ui
