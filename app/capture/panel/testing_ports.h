// Fakes and helpers for the tests of the camera pane.
#pragma once
#include <QAbstractSlider>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>
#include <algorithm>
#include <map>
#include <vector>

#include "app/capture/live_host.h"
#include "app/capture/panel/group_table.h"
#include "dovrin/testing_camera.h"
#include "dovrin/testing_dovrin.h"
#include "ui/testing_ui.h"

namespace panel {

using ui::control;

inline std::unique_ptr<CCameraBaseDlg> group_named(std::string_view name) {
  return std::unique_ptr<CCameraBaseDlg>(make_group(*std::ranges::find(group_table(), name, &GroupSpec::name)));
}

// Replaces the text of an edit box, key by key.
inline void type(QWidget* box, const QString& text) {
  QTest::keyClick(box, Qt::Key_A, Qt::ControlModifier);
  QTest::keyClick(box, Qt::Key_Delete);
  QTest::keyClicks(box, text);
}
inline void choose(QComboBox* list, int index) {
  list->setCurrentIndex(index);
  emit list->activated(index);
  settle();
}

// A port that stores the written values. Properties without an entry in `infos` aren't usable.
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

// A fake live window, which records the pane's requests.
struct FakeWindow : LiveHost {
  FakeWindow() { set_live_host(this); }
  ~FakeWindow() override { set_live_host(nullptr); }
  void exposure_changed(uint32_t time) override { exposures.push_back(time); }
  void show_rect(CameraRect which, bool on) override { rects.emplace_back(which, on); }
  void flipped() override { ++flips; }
  void ToggleRecord() override {
    SetCameraFlag(can_record && !(camera_context().mask & kFlagRecording), kFlagRecording);
  }
  void set_resolution(uint32_t size, bool still) override {
    sizes.emplace_back(size, still);
    if (still) dovrin_set_esize(camera_context().handle, size, true);
  }
  void SetBinning(int value) override {
    binnings.push_back(value);
    if (HZentrix camera = camera_context().camera.zentrix) camera->put_Option(ZENTRIX_OPTION_BINNING, value);
  }
  void ApplyRoi(bool apply) override { rois.push_back(apply); }
  const LiveGeometry& geometry() const override { return shape; }
  LiveGeometry shape;
  std::vector<uint32_t> exposures;
  std::vector<std::pair<CameraRect, bool>> rects;
  int flips = 0;
  bool can_record = true;
  std::vector<std::pair<uint32_t, bool>> sizes;
  std::vector<int> binnings;
  std::vector<bool> rois;
};

// A fake camera with ranges for exposure time and gain, and with white balance and black balance.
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
  // From 10 ms on, this camera exposes only for multiples of 10 ms, which is half a period of 50 Hz mains.
  HRESULT get_EffectiveExpoTime(uint32_t* time) override {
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
  HRESULT put_BlackBalance(const uint16_t level[3]) override {
    std::copy_n(level, 3, black.begin());
    return S_OK;
  }
  HRESULT get_BlackBalance(uint16_t level[3]) override {
    std::ranges::copy(black, level);
    return S_OK;
  }
  HRESULT put_LevelRange(const uint16_t from[4], const uint16_t to[4]) override {
    std::copy_n(from, 4, low.begin());
    std::copy_n(to, 4, high.begin());
    return S_OK;
  }
  HRESULT get_LevelRange(uint16_t from[4], uint16_t to[4]) override {
    std::ranges::copy(low, from);
    std::ranges::copy(high, to);
    return S_OK;
  }
  HRESULT get_FanMaxSpeed() override { return 3; }
  HRESULT put_Fan(uint16_t speed) override {
    if (speed == 0) TEC = 0;
    return FakeCamera::put_Fan(speed);
  }
  HRESULT Trigger(uint16_t count) override {
    triggers.push_back(count);
    return S_OK;
  }

  HRESULT GetHistogramEx(ZENTRIX_HISTOGRAM_CALLBACK, void*, int mode) override {
    histogram_mode = mode;
    return S_OK;
  }
  HRESULT put_ModeExpoTime(int trigger, uint32_t time) override {
    (trigger ? trigger_time : video_time) = time;
    return S_OK;
  }
  HRESULT get_ModeExpoTime(int trigger, uint32_t* time) override {
    *time = trigger ? trigger_time : video_time;
    return S_OK;
  }

  int option(ZentrixOption which) {
    int value = 0;
    get_Option(which, &value);
    return value;
  }
  std::array<uint16_t, 3> black{};
  std::array<uint16_t, 4> low{}, high{255, 255, 255, 255};
  std::vector<int> triggers;
  int histogram_mode = 0;
  uint32_t trigger_time = 2000000, video_time = 0;
  uint32_t longest = 10000000;
  std::pair<int, int> white{5000, 900};
  int one_pushes = 0;
};

}  // namespace panel
