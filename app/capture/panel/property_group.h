// Most groups of the camera pane are tables: a PropertyGroup makes itself from the rows of its entry in
// group_table.cpp, follows the camera and writes to it. Main thread only.
#pragma once
#include <map>
#include <span>
#include <vector>

#include "app/base/commands.h"
#include "app/capture/panel/camera_group.h"

class QAbstractButton;
class QBoxLayout;
class QSlider;

namespace panel {

constexpr When kAutomatic{P::AutoExpo, 1 << 1}, kByHand{P::AutoExpo, 1 << 0};

enum class Kind : uint8_t {
  Slider,
  Time,       // slider whose value is a button that asks for the time
  WholeTime,  // the same in whole milliseconds
  Check,      // 0 and 1
  Radio,      // one of several with the same property and part
  Push,       // writes its value, or runs its command
  Defaults,   // writes those of all rows that are marked so
  Title,      // text over the radio buttons below it
  Note,       // text in several lines
};
// The texts around a slider.
enum class Texts : uint8_t {
  Value,  // its label and its value
  LowHigh,
  ValueAndRange,  // the range: its two ends
};
struct Row {
  Kind kind;
  // Of the control; its text, or that of the label above a slider, comes with the group's key. Beside a slider there
  // are <name>_value, <name>_low and <name>_high.
  const char* name;
  P prop = P::None;
  uint8_t part = 0;   // which of the property's values
  int16_t value = 0;  // Radio: the one that it stands for; Push: the one that it writes
  QString (*text)(int64_t value, const Info&) = nullptr;  // of a slider's value (null: the number), of a radio button
  Texts texts = Texts::Value;
  When when = {};
  uint32_t not_while = 0;  // CameraFlag: disabled while one is on
  bool in_defaults = false;
  const char* icon = nullptr;  // Push
  Cmd command = Cmd::None;
};

class PropertyGroup final : public CCameraBaseDlg {
 public:
  // key: of its texts. reload_on, of bit(P): a change of these may change its values too.
  PropertyGroup(const char* key, std::span<const Row>, uint64_t reload_on = 0);

  void Refresh() override;
  void ReadBack() override { Refresh(); }
  void OnCameraFlags() override { enable(); }
  void OnNotice(Notice) override;
  void changed(P) override;
  bool holds(const When&) const override;

 private:
  struct State {
    Info info;
    V value{};
    bool known = false;
  };
  struct Line {  // a row's controls
    const Row& row;
    QSlider* slider = nullptr;
    QAbstractButton* button = nullptr;  // of a slider: the one that shows its time
    QLabel *caption = nullptr, *label = nullptr, *value = nullptr, *low = nullptr, *high = nullptr;
  };
  void make_slider(Line&, QBoxLayout&);
  void make_button(Line&, QBoxLayout&);
  void show_range(const Line&);
  void read(P);
  void follow(P);  // reads and shows
  // before: sliders whose value is still the same stay where they are, as a position may stand for several values.
  void show_values(P, const V* before);
  void enable();
  bool held(P) const;  // the user has the mouse on one of its sliders

  void write(const Row&, int64_t value, bool held);
  void write_defaults();
  void wrote_values(P, const V&, bool slider_leads);
  void released(const Row&);
  void ask_time(const Row&);

  const uint64_t reload_on_;
  std::vector<Line> lines_;
  std::map<P, State> states_;  // of all properties in the rows
};

}  // namespace panel
