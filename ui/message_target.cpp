#include "ui/message_target.h"

#include <QBasicTimer>
#include <QCoreApplication>
#include <QEvent>
#include <QPointer>
#include <QTimerEvent>
#include <atomic>

namespace ui {

class MessageTarget::Receiver : public QObject {
 public:
  explicit Receiver(MessageTarget& target) : target_(target) {}

  void wake() {  // may be called from any thread
    if (!signalled_.exchange(true)) QCoreApplication::postEvent(this, new QEvent(QEvent::User));
  }

  bool event(QEvent* event) override {
    if (event->type() == QEvent::User) {
      signalled_ = false;
      // The message isn't handled here, but by a timer. Qt handles posted events before painting and timers, so a
      // sender that keeps posting messages would hold these up for ever.
      if (!timer_.isActive()) timer_.start(0, this);
      return true;
    }
    if (event->type() == QEvent::Timer) {
      turn();
      return true;
    }
    return QObject::event(event);
  }

 private:
  // The timer runs on while a message is handled, since the message may open a dialog with an event loop of its own.
  // The timer stops at the first turn that finds no message.
  void turn() {
    const QPointer<Receiver> alive(this);
    timer_.start(0, this);
    platform::Message message;
    if (platform::next_message(target_.window_id(), message) == 0) {
      timer_.stop();
    } else if (alive && message.number != 0) {  // number 0 stands for a call, which next_message has run already
      target_.on_message(message);
    }
  }

  MessageTarget& target_;
  std::atomic<bool> signalled_{false};
  QBasicTimer timer_;
};

MessageTarget::MessageTarget() : receiver_(std::make_unique<Receiver>(*this)) {
  id_ = platform::add_window([receiver = receiver_.get()] { receiver->wake(); });
}

MessageTarget::~MessageTarget() {
  platform::remove_window(id_);
}

}  // namespace ui
