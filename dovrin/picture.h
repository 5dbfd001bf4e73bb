// The live picture as a window shows it: scaled on a thread of its own, so that painting is a plain copy.
#pragma once
#include <QImage>
#include <QRect>
#include <atomic>
#include <thread>

#include "dovrin/frame.h"
#include "platform/message.h"
#include "platform/mutex.h"

class QPainter;

namespace dovrin {

class Picture {
 public:
  explicit Picture(platform::WindowId window) : window_(window) {}
  ~Picture() { stop(); }
  void start();
  void stop();

  // Any thread. The newest one counts; none is scaled that nobody would see.
  void put(FramePtr frame);
  struct Stack {
    PackedDib image;  // 24 bits
    DovrinFacts facts;
  };
  void put(Stack stack);

  // Main thread: see dovrin_draw. Never waits. Returns the time when the picture that it has drawn was taken.
  std::chrono::system_clock::time_point draw(QPainter& painter, QPoint origin, int num, int den, const QRect& area);
  QSize size() const;   // of the newest picture
  Stack stack() const;  // the newest picture; null: it is a frame

  // The sharpness of the picture, measured a few times a second while that is asked for.
  void put_measure(bool on);
  std::atomic<double> clarity = 0;

 private:
  struct Newest {  // one of the two
    FramePtr frame;
    Stack stack;
    DibView view() const { return frame ? frame->view() : stack.image ? stack.image.view() : DibView{}; }
  };
  struct View {  // in pixels of the screen; part: of the picture at that zoom
    int num = 0, den = 0;
    QRect part;
    bool operator==(const View&) const = default;
  };
  struct Scaled {
    QImage pixels;
    View view;
    QRect covers;  // part, as far as there is a picture
    std::chrono::system_clock::time_point taken;
  };
  void take(Newest picture);
  void run();
  static void scale(const DibView& from, const View& view, Scaled& to);
  void measure_clarity(const DibView& picture);

  const platform::WindowId window_;
  uint64_t measured_ = 0;  // the thread's
  std::thread thread_;

  mutable platform::Mutex lock_;
  platform::Condition changed_;
  Newest newest_ GUARDED_BY(lock_);
  View view_ GUARDED_BY(lock_);
  bool fresh_ GUARDED_BY(lock_) = false, looked_at_ GUARDED_BY(lock_) = true;
  bool moved_ GUARDED_BY(lock_) = false, stop_ GUARDED_BY(lock_) = false, measure_ GUARDED_BY(lock_) = false;
  Scaled scaled_[3];  // shown, being painted, being written: each belongs to whom these name
  int shown_ GUARDED_BY(lock_) = -1, painting_ GUARDED_BY(lock_) = -1;
};

}  // namespace dovrin
