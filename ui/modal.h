// Modal dialogs whose parent may be deleted while they are open.
#pragma once
#include <QDialog>
#include <QPointer>
#include <utility>

namespace ui {

// One modal run of a dialog. The dialog's parent may be closed meanwhile (a lost camera closes its window), which
// deletes the dialog, too: run() then returns Rejected, and get() null. A dialog on the stack would be freed twice.
template <class D>
class Modal {
 public:
  template <class... Args>
  explicit Modal(Args&&... args) : dialog_(new D(std::forward<Args>(args)...)) {}
  ~Modal() { delete dialog_.data(); }
  Modal(const Modal&) = delete;
  Modal& operator=(const Modal&) = delete;

  int run() {
    const int result = dialog_ ? dialog_->exec() : static_cast<int>(QDialog::Rejected);
    return dialog_ ? result : static_cast<int>(QDialog::Rejected);
  }
  D* get() const { return dialog_.data(); }
  D* operator->() const { return get(); }

 private:
  QPointer<D> dialog_;
};

}  // namespace ui
