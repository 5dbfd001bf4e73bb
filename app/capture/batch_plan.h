// The user's settings for a batch of recordings.
#pragma once
#include "app/base/setting.h"

struct BatchPlan {
  static constexpr int kFewestVideos = 2, kMostVideos = 10000, kLongestInterval = 36000;
  static constexpr Setting<int> kNumber{"BatchRecord", "Number", 10, kFewestVideos, kMostVideos, kAsUnsigned};
  static constexpr Setting<int> kInterval{"BatchRecord", "Inteval", 10, 0, kLongestInterval, kAsUnsigned};
  int videos;
  int interval;  // seconds between the end of a recording and the start of the next

  static BatchPlan stored() { return {kNumber.read(), kInterval.read()}; }
  void store() const {
    const platform::SettingsBatch batch;
    kNumber.write(videos);
    kInterval.write(interval);
  }
};
