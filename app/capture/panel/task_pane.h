// A column of groups that open and close by a click on their title.
#pragma once
#include <QAbstractButton>
#include <QScrollArea>
#include <vector>

class QVBoxLayout;

namespace panel {

class Section final : public QWidget {
  Q_OBJECT
 public:
  Section(const QString& title, const QIcon& icon, QWidget* body);
  QWidget* body() const { return body_; }
  bool collapsed() const { return !header_->isChecked(); }
  void set_collapsed(bool);

 signals:
  void clicked();  // the user opened or closed it

 private:
  QAbstractButton* header_;
  QWidget* body_;
};

class TaskPane : public QScrollArea {
  Q_OBJECT
 public:
  explicit TaskPane(QWidget* parent = nullptr);
  Section* add_section(const QString& title, const char* icon, QWidget* body);
  void remove_section(Section*);  // its body stays: hidden, a child of the pane
  const std::vector<Section*>& sections() const { return sections_; }
  QSize minimumSizeHint() const override;  // no narrower than its groups
  QSize sizeHint() const override;

 protected:
  bool eventFilter(QObject*, QEvent*) override;
  bool focusNextPrevChild(bool next) override;
  void wheelEvent(QWheelEvent*) override;

 private:
  QVBoxLayout* column_;
  std::vector<Section*> sections_;
};

}  // namespace panel
