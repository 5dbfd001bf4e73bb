// A dialog with buttons that move a telescope's mount, so that the user can try the guide port of the live window's
// camera. The dialog is modeless, deletes itself, and closes before the camera does. When it closes, it ends a pulse
// that is still running.
#pragma once
#include <array>

#include "app/capture/live_host.h"
#include "ui/form.h"

namespace ui {
class NumberBox;
}

class CSt4Dlg final : public ui::Dialog, CameraListener {
 public:
  explicit CSt4Dlg(QWidget* view);
  static CSt4Dlg* of(const QWidget& view);  // returns the view's open dialog, or null

  void done(int result) override;

 private:
  // Directions of a pulse; the camera uses the same numbers.
  enum class Direction : uint32_t { Up, Down, Right, Left, Stop };
  QPushButton* add_button(const char* name, Direction);
  void guide(Direction);
  void enable_arrows(bool on);
  void Detach() override { reject(); }

  std::array<QPushButton*, 4> arrows_;
  ui::NumberBox* duration_;
  bool closed_ = false;
};
