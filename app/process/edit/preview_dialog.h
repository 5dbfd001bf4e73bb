// Dialogs for commands that change an image. While the user chooses the values, the image window already shows their
// effect.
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
  // OK closes the dialog only when the image window shows the result of the chosen values.
  void accept() override {
    preview_.when_shown([this] { QDialog::accept(); });
  }
  // Adds a bar at the bottom, which moves while a preview takes long. Call this when all other controls exist.
  void add_progress_bar();

 protected:
  LivePreview preview_;

 private:
  void show_progress(LivePreview::Progress);

  QProgressBar* bar_ = nullptr;
  // Controls that are disabled while OK or Apply waits for the picture: all except Cancel.
  std::vector<QPointer<QWidget>> disabled_;
};

// Runs a command that consists of a dialog with a preview. OK keeps the new picture and adds an undo entry. Cancel
// restores the former picture.
template <class D, class... Args>
void run_with_preview(CScopeView& view, const Args&... args) {
  ImageEdit edit(view);
  if (!edit) return;
  ui::Modal<D> dialog(&view, edit, args...);
  dialog->add_progress_bar();
  place_beside_picture(*dialog.get(), view);
  if (dialog.run() == QDialog::Accepted) edit.accept(dialog->undo_name());
}
