// What the tests of the camera pane share.
#pragma once
#include <QAbstractSlider>
#include <QLabel>
#include <QPushButton>
#include <map>
#include <vector>

#include "app/capture/live_host.h"
#include "app/capture/panel/property_group.h"
#include "dovrin/fake_camera.h"

namespace panel {

// Keeps what it is told; a property without an entry in infos can't be used.
struct FakePort : CameraPort {
  Info info(P p) override { return infos[p]; }
  bool read(P p, V& v) override {
    const auto found = values.find(p);
    if (found == values.end()) return false;
    ++reads;
    v = found->second;
    return true;
  }
  void write(P p, V& v, int part, bool held) override {
    writes.push_back({p, v, part, held});
    if (keeps) values[p] = v;
  }
  struct Write {
    P prop;
    V v;
    int part;
    bool held;
    bool operator==(const Write&) const = default;
  };
  std::map<P, Info> infos;
  std::map<P, V> values;
  std::vector<Write> writes;
  bool keeps = true;
  int reads = 0;
};

// The window of the live picture: writes down what the pane asks of it.
struct FakeWindow : LiveHost {
  FakeWindow() { set_live_host(this); }
  ~FakeWindow() override { set_live_host(nullptr); }
  void exposure_changed(uint32_t time) override { exposures.push_back(time); }
  void show_rect(int index, bool on) override { rects.emplace_back(index, on); }
  void set_resolution(uint32_t size, bool still) override { sizes.emplace_back(size, still); }
  void SetBinning(int value) override {
    binnings.push_back(value);
    if (HZentrix camera = camera_context().camera.zentrix) camera->put_Option(ZENTRIX_OPTION_BINNING, value);
  }
  void ApplyRoi(bool apply) override { rois.push_back(apply); }
  std::vector<uint32_t> exposures;
  std::vector<std::pair<int, bool>> rects;
  std::vector<std::pair<uint32_t, bool>> sizes;
  std::vector<int> binnings;
  std::vector<bool> rois;
};

// A camera with the ranges and balances of a real one.
struct SetCameraFake : FakeCamera {
  using FakeCamera::FakeCamera;
  HRESULT get_ExpTimeRange(uint32_t* min, uint32_t* max, uint32_t* def) override {
    *min = 100, *max = longest, *def = 20000;
    return S_OK;
  }
  HRESULT get_ExpoAGainRange(uint16_t* min, uint16_t* max, uint16_t* def) override {
    *min = 100, *max = 500, *def = 100;
    return S_OK;
  }
  HRESULT get_EffectiveExpoTime(uint32_t* time) override {  // whole periods of the mains
    *time = ExpoTime < 10000 ? ExpoTime.load() : ExpoTime / 10000 * 10000;
    return S_OK;
  }
  HRESULT put_TempTint(int temperature, int tint) override {
    white = {temperature, tint};
    return S_OK;
  }
  HRESULT get_TempTint(int* temperature, int* tint) override {
    *temperature = white.first, *tint = white.second;
    return S_OK;
  }
  HRESULT put_TempTintInit(ZENTRIX_TEMPTINT_CALLBACK, void*) override {
    ++one_pushes;
    return S_OK;
  }
  uint32_t longest = 10000000;
  std::pair<int, int> white{5000, 900};
  int one_pushes = 0;
};

}  // namespace panel
