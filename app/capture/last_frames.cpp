#include "app/capture/last_frames.h"

#include <QFileInfo>
#include <QTimer>
#include <QVBoxLayout>

#include "app/base/shell.h"
#include "dovrin/dovrin.h"
#include "lintavo/lintavo.h"
#include "ui/form.h"
#include "ui/modal.h"

namespace {

// The window that shows how many frames of a recording are still to be written. Closing the window only hides it: the
// frames are written all the same.
class LastFrames : public ui::Dialog {
 public:
  explicit LastFrames(QWidget* parent) : Named(parent), text_(add<QLabel>("text")) {
    text_->setTextFormat(Qt::PlainText);
    text_->setMinimumWidth(360);
    auto* const column = new QVBoxLayout(this);
    column->addWidget(text_);
    column->addWidget(add_button("cut", [this] { dovrin_cut_rest(path_); }), 0, Qt::AlignRight);
    localise("IDD_LASTFRAMES");
    // This window doesn't take the focus. Otherwise a key that is meant for another window could press the button here.
    setAttribute(Qt::WA_ShowWithoutActivating);
    timer_.callOnTimeout([this] { look(); });
    timer_.start(100);
    look();
  }

 private:
  void look() {
    const std::vector<DovrinRest> rests = dovrin_rests();
    if (rests.empty()) return done(Accepted);
    path_ = rests.front().path;
    const auto frames = static_cast<int>(rests.front().frames);
    text_->setText(format_text(lintavo_string("ids_lastframes"), QFileInfo(path_).fileName(), frames));
  }

  QLabel* const text_;
  QString path_;
  QTimer timer_;
};

}  // namespace

void show_last_frames() {
  QTimer::singleShot(300, shell().window(), [] {
    static QPointer<LastFrames> sign;
    if (dovrin_rests().empty() || (sign && sign->isVisible())) return;
    delete sign;
    sign = new LastFrames(shell().window());
    sign->show();
  });
}

void wait_for_last_frames() {
  if (!dovrin_rests().empty()) ui::Modal<LastFrames>(nullptr).run();
}
