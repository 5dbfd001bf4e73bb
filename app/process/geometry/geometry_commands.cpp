#include "app/process/geometry/geometry_commands.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QRadioButton>
#include <cmath>

#include "app/base/setting.h"
#include "app/process/edit/image_command.h"
#include "imaging/bitmap/engine.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/form.h"
#include "ui/modal.h"

namespace {

constexpr Setting<DibInterpolation> kRotateMethod{"Brenlow/Rotate", "Quality", kDibBilinear, kDibBicubic};
constexpr Setting<DibInterpolation> kScaleMethod{"Brenlow/ImageScale", "Method", kDibBicubic, kDibBicubic};

// A form that ends with the choice of the interpolation, which OK stores. OK is disabled until the user has entered
// something.
class GeometryDialog : public ui::Dialog {
 public:
  DibInterpolation interpolation() const { return static_cast<DibInterpolation>(method_->currentIndex()); }

 protected:
  GeometryDialog(QWidget* parent, const Setting<DibInterpolation>& method)
      : Named(parent), rows_(new QFormLayout(this)), stored_(method) {
    rows_->setSizeConstraint(QLayout::SetFixedSize);
  }
  QDialogButtonBox* finish_form() {
    method_ = add<QComboBox>("method");
    method_->addItems({lintavo_string("ids_scale_bilinear"), lintavo_string("ids_scale_bicubic")});
    method_->setCurrentIndex(stored_.read());
    rows_->addRow(label(method_), method_);
    QDialogButtonBox* const buttons = add_buttons();
    rows_->addRow(buttons);
    ok_button()->setDefault(true);
    ok_button()->setEnabled(false);
    return buttons;
  }
  void enable_ok() { ok_button()->setEnabled(true); }
  void refuse(QLineEdit* edit, const QString& message) {
    edit->setFocus();
    edit->selectAll();
    ui::ask(this, message);
  }
  void accept() override {
    stored_.write(interpolation());
    QDialog::accept();
  }

  QFormLayout* const rows_;
  QComboBox* method_ = nullptr;

 private:
  const Setting<DibInterpolation> stored_;
};

class CRotateDlg : public GeometryDialog {
 public:
  explicit CRotateDlg(QWidget* parent)
      : GeometryDialog(parent, kRotateMethod),
        angle_(add<QLineEdit>("angle", "0")),
        clockwise_(add<QRadioButton>("clockwise")) {
    auto* const directions = new QHBoxLayout;
    for (QRadioButton* const button : {clockwise_, add<QRadioButton>("counter_clockwise")}) {
      directions->addWidget(button);
      connect(button, &QRadioButton::clicked, this, &CRotateDlg::enable_ok);
    }
    clockwise_->setChecked(true);
    rows_->addRow(label(angle_), angle_);
    rows_->addRow(QString(), directions);
    finish_form();
    localise("IDD_ROTATE");
    connect(angle_, &QLineEdit::textChanged, this, &CRotateDlg::enable_ok);
  }
  float angle() const { return static_cast<float>(ui::read_float(angle_).value_or(NAN)); }
  bool clockwise() const { return clockwise_->isChecked(); }

 private:
  void accept() override {
    if (!std::isfinite(angle())) return refuse(angle_, lintavo_string("ids_inputv"));
    GeometryDialog::accept();
  }

  QLineEdit* angle_;
  QRadioButton* clockwise_;
};

class CScaleDlg : public GeometryDialog {
 public:
  CScaleDlg(QWidget* parent, QSize present, bool has_scale)
      : GeometryDialog(parent, kScaleMethod),
        present_(present),
        width_(add<QLineEdit>("width")),
        height_(add<QLineEdit>("height")),
        constrain_(add<QCheckBox>("constrain")) {
    for (QLineEdit* const edit : {width_, height_}) {
      rows_->addRow(label(edit), edit);
      connect(edit, &QLineEdit::textEdited, this, [this, edit] { edited(edit); });
    }
    constrain_->setChecked(true);
    rows_->addRow(QString(), constrain_);
    auto* const note = add<QLabel>("note");
    rows_->addRow(note);
    rows_->setRowVisible(note, false);
    auto* const reset = add<QPushButton>("reset");
    finish_form()->addButton(reset, QDialogButtonBox::ResetRole);
    localise("IDD_SCALE");
    show_present();
    connect(reset, &QPushButton::clicked, this, &CScaleDlg::show_present);
    connect(constrain_, &QCheckBox::clicked, this, [=, this](bool on) {
      rows_->setRowVisible(note, has_scale && !on);
      if (on) edited(width_);
    });
  }
  QSize chosen() const { return {ui::read_int(width_).value_or(0), ui::read_int(height_).value_or(0)}; }

 private:
  void show_present() {
    width_->setText(QString::number(present_.width()));
    height_->setText(QString::number(present_.height()));
    ok_button()->setEnabled(false);
  }
  void edited(QLineEdit* edit) {
    const auto side = ui::read_int(edit);
    if (!side) return;
    enable_ok();
    if (!constrain_->isChecked()) return;
    const QSize ratio = edit == width_ ? present_ : present_.transposed();
    (edit == width_ ? height_ : width_)->setText(QString::number(int64_t{*side} * ratio.height() / ratio.width()));
  }
  void accept() override {
    constexpr int kLongest = 65534;
    for (QLineEdit* const edit : {height_, width_}) {
      const int side = ui::read_int(edit).value_or(0);
      if (side < 1 || side > kLongest) return refuse(edit, lintavo_string("ids_pd_invalidheight"));
    }
    GeometryDialog::accept();
  }

  const QSize present_;
  QLineEdit *width_, *height_;
  QCheckBox* constrain_;
};

}  // namespace

void run_rotate_command(CScopeView& view) {
  ImageEdit edit(view);
  if (!edit) return;
  ui::Modal<CRotateDlg> dialog(&view);
  if (dialog.run() != QDialog::Accepted) return;
  const float angle = dialog->angle();
  const bool clockwise = dialog->clockwise();
  const QString name = format_text("%s: %.2f%s", lintavo_string(clockwise ? "ids_pd_rotatecw" : "ids_pd_rotateccw"),
                                   angle, lintavo_string("ids_angle_sym1"));
  const auto turn = [=, method = dialog->interpolation()](PackedDib& image) {
    return dib_rotate(image, clockwise ? angle : -angle, method);
  };
  const QPointF middle = QRectF(QPointF(), view.picture_size()).center();
  if (apply_change(edit, &view, name, turn) != Result::Done) return;
  const QPointF now = QRectF(QPointF(), view.picture_size()).center();
  view.image_moved(
      QTransform().translate(now.x(), now.y()).rotate(clockwise ? angle : -angle).translate(-middle.x(), -middle.y()));
}

void run_scale_command(CScopeView& view) {
  ImageEdit edit(view);
  if (!edit) return;
  const QSize present = view.picture_size();
  ui::Modal<CScaleDlg> dialog(&view, present, view.calibration() > 0);
  if (dialog.run() != QDialog::Accepted) return;
  const QSize size = dialog->chosen();
  const QString name = format_text("%s: %d %s %d", lintavo_string("ids_pd_imagescale"), size.width(),
                                   lintavo_string("ids_mul"), size.height());
  const auto resize = [size, method = dialog->interpolation()](PackedDib& image) {
    return dib_resize(image, static_cast<unsigned>(size.width()), static_cast<unsigned>(size.height()), method);
  };
  if (apply_change(edit, &view, name, resize) == Result::Done) {
    view.image_moved(
        QTransform::fromScale(1.0 * size.width() / present.width(), 1.0 * size.height() / present.height()));
  }
}
