// Tries the guide port of the live window's camera by hand. Modeless; deletes itself, and closes before the camera
// does. No pulse outlasts it.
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
  static CSt4Dlg* of(const QWidget& view);  // null: none is open

  void done(int result) override;

 private:
  enum class Direction : uint32_t { Up, Down, Right, Left, Stop };  // as the camera takes them
  QPushButton* add_button(const char* name, Direction);
  void guide(Direction);
  void enable_arrows(bool on);
  void Detach() override { reject(); }

  std::array<QPushButton*, 4> arrows_;
  ui::NumberBox* duration_;
  bool closed_ = false;
};
