// A column of sections, such as the groups of the camera pane, that the user opens and closes with a click on their
// titles.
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
  void clicked();  // emitted when the user has opened or closed the section

 private:
  QAbstractButton* header_;
  QWidget* body_;
};

class TaskPane : public QScrollArea {
  Q_OBJECT
 public:
  explicit TaskPane(QWidget* parent = nullptr);
  Section* add_section(const QString& title, const char* icon, QWidget* body);
  void remove_section(Section*);  // the section's body stays as a hidden child of the pane
  const std::vector<Section*>& sections() const { return sections_; }
  QSize minimumSizeHint() const override;  // the pane is never narrower than its sections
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
