// An image window: two rulers, the view and a seek bar. CMainFrame puts each CScopeFrame into a sub-window of its MDI
// area. The sub-window has WA_DeleteOnClose, and its caption is the window title of the CScopeFrame. For the main
// thread only.
#pragma once
#include <QWidget>

#include "app/base/shell.h"

class CScopeRuler;
class CScopeView;
class QSlider;

class CScopeFrame : public QWidget {
  Q_OBJECT
 public:
  // Special abilities of live, playback and series windows come from the parts of their views. A new view has no parts:
  // the main frame adds those of all modules (CScopeView::add_parts).
  explicit CScopeFrame(Where kind, QWidget* parent = nullptr);
  ~CScopeFrame() override;

  Where kind() const { return kind_; }
  CScopeView& view() const { return *view_; }

  // Makes the window as large as the picture needs, if there is room, and shows the picture's middle. A maximised
  // window stays maximised and gets this size when the user restores it.
  void fit_window();

  // These functions are for full screen: the first makes the view a separate window, not yet shown, and the second puts
  // the view back. The frame owns the view all the time.
  void let_view_out();
  void take_view_back();

  void view_moved();  // repaints the rulers

  // The seek bar is hidden until it has a range.
  void set_seek_range(int first, int last);  // hides the bar if first >= last
  void set_seek_position(int position);      // emits no signal
  QSlider* seek_bar() const { return seek_; }

  // The close button, the menu and the program's exit call ask_close first.
  bool ask_close();  // asks about unsaved changes; returns false if the window must stay open
  void close_now();  // closes without any question
  // A frame that is closed while one of its handlers or dialogs is still running disappears at once, but is destroyed
  // only when they have returned.

 signals:
  void sought(int position);  // emitted when the user has moved the seek bar
  void closed();              // emitted once, when the window has disappeared for the user

 protected:
  void closeEvent(QCloseEvent*) override;

 private:
  void delete_when_idle();
  Where kind_;
  CScopeView* view_;
  CScopeRuler *top_, *left_;
  QSlider* seek_;
  bool ask_ = true, closed_ = false;
};
