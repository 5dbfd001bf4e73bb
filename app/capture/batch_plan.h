// A batch of recordings as the user's settings have it.
#pragma once
#include "app/base/app_state.h"

struct BatchPlan {
  static constexpr int kFewestVideos = 2, kMostVideos = 10000, kLongestInterval = 36000;
  int videos;
  int interval;  // seconds from the end of one to the start of the next

  static BatchPlan stored() {
    return {read_setting_u("BatchRecord", "Number", 10, kFewestVideos, kMostVideos),
            read_setting_u("BatchRecord", "Inteval", 10, 0, kLongestInterval)};
  }
  void store() const {
    const platform::SettingsBatch batch;
    write_setting("BatchRecord", "Number", videos);
    write_setting("BatchRecord", "Inteval", interval);
  }
};
