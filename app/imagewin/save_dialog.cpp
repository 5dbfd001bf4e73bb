#include "app/imagewin/save_dialog.h"

#include "app/base/image_files.h"
#include "app/imagewin/format_options.h"
#include "ui/ask.h"

CSaveDlg::CSaveDlg(QWidget* parent, QString proposed, const SaveOptions& options, QList<FormatId> types, QString title)
    : parent_(parent),
      path_(std::move(proposed)),
      options_(options),
      types_(types.isEmpty() ? picture_formats() : std::move(types)),
      title_(std::move(title)) {}

bool CSaveDlg::exec() {
  QString filter;
  for (const FormatId type : types_) filter += format_filter(type);
  const int first = std::max(0, static_cast<int>(types_.indexOf(format_of(path_))));
  FormatOptions choices(types_, options_);
  // The dialog has room for the options of all types. Otherwise the buttons would move when the user chooses another
  // type.
  choices.setFixedHeight(choices.sizeHint().height());
  choices.show_type(first);
  const ui::FileAnswer answer = ui::choose_file(parent_, {.kind = ui::FileQuestion::Save,
                                                          .filter = filter + '|',
                                                          .filter_index = first,
                                                          .start = path_,
                                                          .title = title_,
                                                          .options = &choices});
  if (!answer) return false;
  path_ = answer.path();
  options_ = choices.options();
  return true;
}
