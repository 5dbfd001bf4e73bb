// Sheets are dialogs with several pages, such as the preferences, the options, the filters and the wizards.
//
//   ui::PageSheet sheet(lintavo_string("ids_measurement"), ui::PageSheet::List, parent);
//   sheet.add("ids_layer_general", new CGeneralPage);
//   if (sheet.run(page) == QDialog::Accepted) ...
#pragma once
#include <QDialog>
#include <vector>

#include "ui/form.h"

class QListWidget;
class QPushButton;
class QStackedWidget;
class QTabBar;

namespace ui {

class PageSheet;

// A page of a sheet. Its constructor must already make all controls, since the sheet gets the size of its largest page.
class SheetPage : public Form {
  Q_OBJECT
 public:
  explicit SheetPage(QWidget* parent = nullptr) : Form(parent) {}

  virtual void init() {}       // called once, before the page is shown first: fills in the values
  virtual void activated() {}  // called each time the page comes to the front
  // Called before another page comes to the front, and at Apply, OK and Finish. Returns false if the page must stay.
  virtual bool leave() { return true; }
  // Called for each page that was shown, at Apply, OK and Finish; returns false if the sheet must stay open.
  virtual bool apply() { return true; }
  // Called before the sheet closes without OK; returns false if the sheet must stay open.
  virtual bool cancel() { return true; }
  // For a wizard: returns the page that Next shows, or -1 for the following page.
  virtual int next_page() const { return -1; }

  PageSheet* sheet() const;
  // Enables the sheet's Apply button. Each change of a control does that by itself.
  void set_modified() { emit modified(); }

 signals:
  void modified();
};

class PageSheet : public QDialog {
  Q_OBJECT
 public:
  enum Kind { Tabs, List, Wizard };
  enum WizardButton { Back = 1, Next = 2, Finish = 4 };
  static constexpr int kFinished = Accepted + 1;  // what run() returns after Finish

  PageSheet(const QString& title, Kind kind, QWidget* parent = nullptr);

  // `title` is a text, or the key of a text in texts.en. Returns the page's index. The sheet owns the page.
  int add(const QString& title, SheetPage* page);
  int run(int first = 0);  // returns Accepted, Rejected or kFinished

  int current() const;  // returns the index of the page in front, or -1 if no page was shown yet
  SheetPage* page(int index) const { return pages_.at(static_cast<size_t>(index)).page; }
  int count() const { return static_cast<int>(pages_.size()); }
  bool show_page(int index);  // returns false if the page in front refuses to be left

  // For a wizard: chooses which of its buttons are enabled. When a page comes to the front, Back is enabled, and either
  // Next or, on the last page, Finish. The page may change that at any time, but on the first page Back always stays
  // disabled.
  void set_buttons(int buttons);

  QPushButton* add_apply();  // adds the button "apply", which set_modified enables
  // Adds a button on the left, which the caller connects.
  QPushButton* add_button(const char* name, const QString& text);

  void accept() override;  // called by OK and Finish
  void reject() override;

 private:
  struct Entry {
    SheetPage* page;
    QString title;
    bool shown = false;
  };
  void select(int index);
  void bring(int index);
  bool apply_pages();
  void watch(SheetPage*);
  void go_next();
  void go_back();

  const Kind kind_;
  std::vector<Entry> pages_;
  std::vector<int> path_;  // the pages to which Back returns, beginning with the first that was shown
  QTabBar* tabs_ = nullptr;
  QListWidget* list_ = nullptr;
  QLabel* heading_ = nullptr;
  QStackedWidget* stack_;
  QDialogButtonBox* buttons_;
  QPushButton *apply_ = nullptr, *back_ = nullptr, *next_ = nullptr, *finish_ = nullptr;
};

}  // namespace ui
