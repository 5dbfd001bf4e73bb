#include "ui/page_sheet.h"

#include <gmock/gmock.h>

#include <QCheckBox>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QSpinBox>
#include <QTabBar>
#include <QTest>
#include <QTimer>
#include <functional>

namespace {

using ui::PageSheet;

struct Page : ui::SheetPage {
  Page(std::string& story, char name) : story(story), name(name) {}
  void init() override { note('i'); }
  void activated() override {
    note('a');
    if (buttons) sheet()->set_buttons(buttons);
  }
  bool leave() override { return note(may_leave ? 'l' : 'L'), may_leave; }
  bool apply() override { return note(may_apply ? 'p' : 'P'), may_apply; }
  int next_page() const override { return next; }
  void note(char what) { story += {name, what, ' '}; }

  std::string& story;
  const char name;
  bool may_leave = true, may_apply = true;
  int next = -1, buttons = 0;
};

// Runs the sheet. The steps run inside the sheet's event loop.
int run(PageSheet& sheet, const std::function<void()>& steps, int first = 0) {
  QTimer::singleShot(0, &sheet, [&] {
    steps();
    if (sheet.isVisible()) sheet.reject();  // the steps should have closed the sheet already
  });
  return sheet.run(first);
}

void press(PageSheet& sheet, const char* button) {
  sheet.findChild<QPushButton*>(button)->click();
}

}  // namespace

TEST(PageSheet, TabKeyGoesFromTheListToThePage) {
  std::string story;
  PageSheet sheet("title", PageSheet::List);
  auto* const page = new Page(story, 'a');
  auto* const edit = new QLineEdit(page);
  sheet.add("page", page);
  run(sheet, [&] {
    auto* const list = sheet.findChild<QListWidget*>();
    list->setFocus();
    QTest::keyClick(list, Qt::Key_Tab);
    EXPECT_EQ(sheet.focusWidget(), edit);
    EXPECT_TRUE(sheet.findChild<QPushButton*>("ok")->isVisible());
  });
}

TEST(PageSheet, OnlyShownPagesApplyAndAnyMayRefuse) {
  for (const auto look : {PageSheet::Tabs, PageSheet::List}) {
    std::string story;
    PageSheet sheet("title", look);
    Page *a = new Page(story, 'a'), *b = new Page(story, 'b'), *c = new Page(story, 'c');
    for (Page* page : {a, b, c}) sheet.add("page", page);
    auto* const box = new QCheckBox(a);
    auto* const number = new QSpinBox(a);
    sheet.add_apply();
    auto* const apply = sheet.findChild<QPushButton*>("apply");
    const auto choose = [&](int row) {
      if (auto* tabs = sheet.findChild<QTabBar*>()) return tabs->setCurrentIndex(row);
      auto* const list = sheet.findChild<QListWidget*>();
      QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, list->visualItemRect(list->item(row)).center());
      QCoreApplication::processEvents();
    };
    const auto chosen = [&] {
      if (auto* tabs = sheet.findChild<QTabBar*>()) return tabs->currentIndex();
      const auto* const list = sheet.findChild<QListWidget*>();
      return list->item(list->currentRow())->isSelected() ? list->currentRow() : -1;
    };
    const int result = run(
        sheet,
        [&] {
          EXPECT_EQ(story, "bi ba ");
          story.clear();
          b->may_leave = false;
          choose(0);
          EXPECT_EQ(story, "bL ");
          EXPECT_EQ(chosen(), 1);
          b->may_leave = true;
          choose(0);
          EXPECT_EQ(story, "bL bl ai aa ");
          story.clear();

          EXPECT_FALSE(apply->isEnabled());
          number->stepUp();
          EXPECT_TRUE(apply->isEnabled());
          box->click();
          b->may_apply = false;  // page b will refuse Apply, and so must come to the front
          apply->click();
          EXPECT_EQ(story, "al ap bP ba ");
          EXPECT_EQ(chosen(), 1);
          EXPECT_TRUE(apply->isEnabled());
          press(sheet, "ok");
          EXPECT_TRUE(sheet.isVisible());
          b->may_apply = true;
          story.clear();
          press(sheet, "ok");
          EXPECT_EQ(story, "bl ap bp ");
          EXPECT_FALSE(sheet.isVisible());
        },
        1);
    EXPECT_EQ(result, QDialog::Accepted);
  }
}

TEST(PageSheet, WizardFollowsItsPages) {
  std::string story;
  PageSheet sheet("title", PageSheet::Wizard);
  Page *a = new Page(story, 'a'), *b = new Page(story, 'b'), *c = new Page(story, 'c');
  for (Page* page : {a, b, c}) sheet.add("page", page);
  a->next = 2;  // Next leads from page a to page c
  a->buttons = 0;
  const auto enabled = [&] {
    std::string out;
    for (const char* id : {"back", "next", "finish"}) out += sheet.findChild<QPushButton*>(id)->isEnabled() ? '1' : '0';
    return out;
  };
  const int result = run(sheet, [&] {
    EXPECT_EQ(enabled(), "010");
    sheet.set_buttons(0);  // as if the user had chosen too few images
    EXPECT_EQ(enabled(), "000");
    // Back stays disabled, since there is no page before the first one.
    sheet.set_buttons(PageSheet::Back | PageSheet::Next);
    EXPECT_EQ(enabled(), "010");
    sheet.findChild<QPushButton*>("next")->setFocus();
    press(sheet, "next");
    EXPECT_EQ(sheet.current(), 2);
    EXPECT_EQ(enabled(), "101");
    EXPECT_EQ(sheet.focusWidget(), sheet.findChild<QPushButton*>("finish"));  // Enter presses Finish, and not Cancel
    press(sheet, "back");
    EXPECT_EQ(sheet.current(), 0);
    press(sheet, "next");
    c->may_leave = false;
    press(sheet, "finish");
    EXPECT_TRUE(sheet.isVisible());
    c->may_leave = true;
    press(sheet, "finish");
  });
  EXPECT_EQ(result, PageSheet::kFinished);
  EXPECT_EQ(story, "ai aa al ci ca cl aa al ca cL cl ap cp ");
}
