#include "app/process/edit/choice_dialog.h"

#include <QButtonGroup>
#include <QGroupBox>
#include <QRadioButton>
#include <QVBoxLayout>

#include "imaging/bitmap/engine.h"
#include "ui/form.h"
#include "ui/modal.h"

namespace {

constexpr Choice kQuantise[] = {{"bits_24", 24}, {"bits_8", 8}, {"bits_4", 4}, {"bits_1", 1}};
constexpr Choice kChannels[] = {{"red", kDibRed}, {"green", kDibGreen}, {"blue", kDibBlue}};

class Dialog : public ui::Dialog {
 public:
  Dialog(QWidget* parent, const ChoiceDlg& kind, int present) : Named(parent), value(present) {
    auto* const page = new QVBoxLayout(this);
    auto* const box = add<QGroupBox>("choices");
    auto* const rows = new QVBoxLayout(box);
    page->addWidget(box);
    auto* const group = new QButtonGroup(this);
    for (const Choice& choice : kind.choices) {
      auto* const button = add<QRadioButton>(choice.name);
      button->setChecked(choice.value == present);
      group->addButton(button, choice.value);
      rows->addWidget(button);
    }
    connect(group, &QButtonGroup::idClicked, this, [this](int chosen) { value = chosen; });
    page->addStretch();
    page->addWidget(add_buttons());
    localise(kind.texts);
  }
  int value;
};

}  // namespace

const ChoiceDlg CClrQuantDlg{"IDD_CLRQUANT", kQuantise};
const ChoiceDlg CColorDlg{"IDD_COLORSELECT", kChannels};

std::optional<int> ask_choice(QWidget* parent, const ChoiceDlg& kind, int present) {
  ui::Modal<Dialog> dialog(parent, kind, present);
  if (dialog.run() != QDialog::Accepted) return {};
  return dialog->value;
}
