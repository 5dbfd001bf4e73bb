#include "app/process/edit/image_command.h"

#include "imaging/bitmap/engine.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/wait_cursor.h"

State image_command_state(const Context& c, bool condition) {
  return c.view && c.view->may_edit() && condition ? State::Enabled : State::Disabled;
}

bool may_convert(QWidget* parent, const PackedDib& image) {
  return image.bits() == 24 || !dib_is_color(image) ||
         ui::ask(parent, lintavo_string("ids_pd_convertbit"), ui::Ask::YesNo) == ui::Answer::Yes;
}

void tell_failure(QWidget* parent, Result result) {
  if (result == Result::NoMemory) ui::ask(parent, lintavo_string("ids_memory"));
  if (result == Result::Failed) ui::ask(parent, lintavo_string("ids_action_failed"));
}

bool apply_change(ImageEdit& edit, const QString& undo_name, const Change& change) {
  Result result;
  {
    const ui::WaitCursor wait;
    result = edit.preview(change);
    if (result == Result::Done) edit.accept(undo_name);
  }
  tell_failure(edit.view(), result);
  return result == Result::Done;
}

void run_image_command(CScopeView& view, const QString& undo_name, const Change& change) {
  ImageEdit edit(view);
  if (edit) apply_change(edit, undo_name, change);
}
