// Writes frames to a file, or sends them to an address, on a thread of its own.
#pragma once
#include <QString>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "dovrin/frame.h"
#include "dovrin/overlay.h"
#include "morvessa/morvessa.h"

namespace dovrin {

struct RecordPlan {
  enum Kind { kSer, kAvi, kStream } kind = kAvi;
  std::string target;                // path or URL
  uint32_t seconds = 0, frames = 0;  // limits; 0: none
  bool raw = false;                  // SER: the sensor's samples, where a frame has them
  bool grey = false;                 // SER: one byte for each pixel
  double rate = 0;                   // frames per second that come at present; 0: not known
  CaptureInfo info;
};

// Main thread, but for push and end.
class Recorder {
 public:
  // How it ended by itself, or why a stop left a file incomplete or without a frame; the text is for the user, empty at
  // a limit. Called on the recorder's thread.
  using Ended = std::function<void(const QString& failure)>;

  Recorder();
  ~Recorder();  // stops
  bool start(RecordPlan plan, uint64_t most_bytes, Ended ended, QString& error);
  // What was pushed before is written, and the file complete, when it returns. A stream's viewer has a moment for it.
  void stop();
  // Drawn into the frames of videos, from the next one on; null: nothing.
  void put_overlay(std::shared_ptr<const Overlay> overlay);
  void push(const FramePtr&);       // a frame for which there is no time is left out
  void end(const QString& reason);  // no frame will follow
  bool running() const { return running_; }

  const RecordPlan& plan() const { return plan_; }  // of the last start
  uint64_t started() const { return started_; }     // tick_ms
  uint32_t frames() const { return frames_; }
  uint64_t bytes() const { return bytes_; }

 private:
  class Writer;
  void run();

  RecordPlan plan_;
  Ended ended_;
  uint64_t started_ = 0, most_bytes_ = 0;
  std::atomic<bool> running_ = false;
  std::atomic<uint32_t> frames_ = 0;
  std::atomic<uint64_t> bytes_ = 0;
  std::unique_ptr<Writer> writer_;  // the thread's, while it runs
  std::thread thread_;

  std::mutex lock_;  // for all below
  std::condition_variable changed_;
  std::shared_ptr<const Overlay> overlay_;
  std::deque<FramePtr> waiting_;
  uint64_t waiting_bytes_ = 0;
  std::optional<QString> reason_;
  bool stop_ = false;
};

}  // namespace dovrin
