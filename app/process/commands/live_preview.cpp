#include "app/process/commands/live_preview.h"

#include <QDialog>
#include <QScreen>
#include <algorithm>
#include <new>
#include <system_error>
#include <utility>

#include "ui/wait_cursor.h"

namespace {
constexpr uint32_t kRunEnded = 1;
}

LivePreview::~LivePreview() {
  if (thread_.joinable()) thread_.join();
}

void LivePreview::show(Change change) {
  waiting_ = std::move(change);
  if (!thread_.joinable()) start();
}

void LivePreview::start() {
  run_ = {std::exchange(waiting_, nullptr), edit_.before()};
  ++number_;
  const auto work = [this, window = window_id(), number = number_] {
    try {
      run_.result = run_.change(run_.image);
    } catch (const std::bad_alloc&) {
      run_.result = 0;
    }
    platform::post_message(window, kRunEnded, number);
  };
  try {
    thread_ = std::thread(work);
  } catch (const std::system_error&) {  // no thread to be had
    work();
    take();
  }
}

void LivePreview::take() {
  if (thread_.joinable()) thread_.join();
  Run done = std::exchange(run_, {});
  result_ = done.result;
  edit_.preview([&](PackedDib& image) {
    image = std::move(done.image);
    return done.result;
  });
}

void LivePreview::on_message(platform::Message& message) {
  if (!thread_.joinable() || message.w != number_) return;
  take();
  if (waiting_) start();
}

int LivePreview::finish() {
  const ui::WaitCursor wait;
  if (thread_.joinable()) take();
  if (waiting_) {
    start();
    if (thread_.joinable()) take();
  }
  return result_;
}

void place_beside_picture(QDialog& dialog, const CScopeView& view) {
  constexpr int kFrame = 8, kCaption = 32;  // about what the desktop puts around a window
  dialog.adjustSize();
  const QRect room = view.screen()->availableGeometry().intersected(QRect(view.mapToGlobal(QPoint()), view.size()));
  dialog.move(std::max(room.left(), room.right() - dialog.width() - 2 * kFrame),
              std::max(room.top(), room.bottom() - dialog.height() - kFrame - kCaption));
}
