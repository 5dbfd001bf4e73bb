// Dialogs whose values are shown in the image window while they are chosen.
#pragma once
#include <vector>

#include "app/process/edit/live_preview.h"
#include "ui/form.h"
#include "ui/modal.h"

class QProgressBar;

class PreviewDialog : public ui::Dialog {
 public:
  PreviewDialog(QWidget* parent, ImageEdit& edit);
  virtual QString undo_name() const = 0;
  // OK: closes once the window shows the picture as last asked for.
  void accept() override {
    preview_.when_shown([this] { QDialog::accept(); });
  }
  // At the foot of the finished dialog: moves while a preview takes long.
  void add_progress_bar();

 protected:
  LivePreview preview_;

 private:
  void show_progress(LivePreview::Progress);

  QProgressBar* bar_ = nullptr;
  std::vector<QPointer<QWidget>> resting_;  // off while OK or Apply waits for the picture: all but Cancel
};

// The whole command of such a dialog: OK records the picture, Cancel takes it back.
template <class D, class... Args>
void run_with_preview(CScopeView& view, const Args&... args) {
  ImageEdit edit(view);
  if (!edit) return;
  ui::Modal<D> dialog(&view, edit, args...);
  dialog->add_progress_bar();
  place_beside_picture(*dialog.get(), view);
  if (dialog.run() == QDialog::Accepted) edit.accept(dialog->undo_name());
}
