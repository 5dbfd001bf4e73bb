// Keeps one processor of a large machine awake while cameras stream, since a sleeping processor answers their transfers
// late. For this a thread spins whenever nobody else wants the processor.
#pragma once

// A stream of a real camera has one of these objects, unless the model has ZENTRIX_FLAG_NO_LOAD_WATCHER. The thread
// runs while there is any such object. If the process may use fewer than 8 processors, there is no thread.
class LoadWatcher {
 public:
  LoadWatcher();
  ~LoadWatcher();  // the last object tells the thread to end, but doesn't wait for it
  LoadWatcher(const LoadWatcher&) = delete;
  LoadWatcher& operator=(const LoadWatcher&) = delete;
};

// The times that all processors together have spent in the kernel, in programs and idle, counted from the start of the
// machine. The time in the kernel includes the idle time.
struct SystemTimes {
  long long kernel = 0, user = 0, idle = 0;
};
// Returns the load between these two times, in percent.
int system_load(const SystemTimes& from, const SystemTimes& to);
