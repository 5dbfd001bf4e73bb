#include "app/process/edit/image_command.h"

#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/wait_cursor.h"

State image_command_state(const Context& c, bool condition) {
  return c.view && c.view->may_edit() && condition ? State::Enabled : State::Disabled;
}

int apply_change(ImageEdit& edit, const QString& undo_name, const std::function<int(PackedDib&)>& change) {
  const ui::WaitCursor wait;
  const int result = edit.preview(change);
  if (result > 0) edit.accept(undo_name);
  return result;
}

void report_filter_status(QWidget* parent, ToolStatus status) {
  if (status != kToolDone)
    ui::ask(parent, lintavo_string(status == kToolNoMemory ? "ids_memory" : "ids_action_failed"));
}

int run_image_command(CScopeView& view, const QString& undo_name, const std::function<int(PackedDib&)>& change) {
  ImageEdit edit(view);
  return edit ? apply_change(edit, undo_name, change) : 0;
}
