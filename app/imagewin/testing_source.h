// A film or camera for tests. A test overrides only the functions that it needs.
#pragma once
#include "app/imagewin/view_part.h"

struct FakeSource : ViewPart, ViewSource {
  bool can_grab() const override { return true; }
  TakenPicture grab() override { return {}; }
  std::optional<double> can_calibrate() const override { return 1; }
  void status_clicked(StatusPane) override {}
  void program_may_end() override {}
};
