// Keeps one processor of a large machine awake while cameras stream, so that their transfers are not answered late: a
// thread that spins when nobody else wants the processor.
#pragma once

// One for each real camera that streams; the thread runs while there is any. Does nothing where the process may use
// fewer than 8 processors.
class LoadWatcher {
 public:
  LoadWatcher();
  ~LoadWatcher();  // of the last one: the thread ends soon, but is not waited for
  LoadWatcher(const LoadWatcher&) = delete;
  LoadWatcher& operator=(const LoadWatcher&) = delete;
};

// Times since the machine started; kernel includes idle.
struct SystemTimes {
  long long kernel = 0, user = 0, idle = 0;
};
int system_load(const SystemTimes& from, const SystemTimes& to);  // percent
