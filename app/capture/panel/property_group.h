// Groups of the camera pane. Most of them are tables: a PropertyGroup makes itself from the rows of its entry in
// group_table.cpp, follows the camera and writes to it. Main thread only.
#pragma once
#include <functional>
#include <map>
#include <span>

#include "app/capture/live_host.h"
#include "app/capture/panel/camera_port.h"
#include "ui/form.h"

class QBoxLayout;

namespace panel {

// A property has one of these values; not known counts as one of them.
struct When {
  P prop = P::None;     // None: always
  uint32_t values = 0;  // bit n: value n
};
constexpr When kAutomatic{P::AutoExpo, 2}, kByHand{P::AutoExpo, 1};

// What the pane asks of every group.
class CCameraBaseDlg : public ui::Form {
 public:
  CameraPort* port() const { return port_; }  // of the present camera; null: none, or one without settings

  void attach(CameraPort* port) {
    port_ = port;
    Refresh();
  }
  // The camera is about to close: callbacks given to it are removed here.
  virtual void Detach() { port_ = nullptr; }
  virtual void Refresh() {}                                     // another camera, or none
  virtual void OnCameraFlags(bool /*on*/, uint32_t /*bit*/) {}  // the mask of camera_context() has it already
  virtual void changed(P) {}                                    // by the camera, or in another group

  virtual bool holds(const When&) const { return true; }  // with the values that it shows

  std::function<void(P)> wrote;  // the pane tells the other groups

 private:
  CameraPort* port_ = nullptr;
};

enum class Kind : uint8_t {
  Slider,
  Time,      // slider with a cubic scale; its value is a button that asks for the time
  Check,     // 0 and 1
  Radio,     // one of several with the same property and part
  Push,      // writes its value
  Defaults,  // writes those of all rows that are marked so
  Title,     // text over the radio buttons below it
  Note,      // text in several lines
};
struct Row {
  Kind kind;
  uint16_t id;  // number of the control; its text, or that of the label above a slider, comes with the group's key
  P prop = P::None;
  uint8_t part = 0;       // which of the property's values
  int16_t value = 0;      // Radio: the one that it stands for; Push: the one that it writes
  uint16_t shown_id = 0;  // Slider, Time: number of the text, or button, that shows the value
  QString (*text)(int64_t value, const Info&) = nullptr;  // of a slider's value; null: the number
  When when = {};
  uint32_t not_while = 0;  // CameraFlag: disabled while one is on, and while a trigger action runs
  bool in_defaults = false;
};

enum Modes : uint8_t { kMicroscope = 1, kAstronomy = 2, kBothModes = 3 };

struct GroupSpec {
  const char* name;  // of the dialog that it stands for; also the widget's object name
  uint8_t group;     // its title: group_title()
  uint16_t types;    // bit n: CameraDeviceType n
  uint8_t modes = kBothModes;
  const char* key = nullptr;  // of its texts
  std::span<const Row> rows = {};
  uint32_t reload_on = 0;               // bit(P): a change of these may change its values too
  int rect = -1;                        // LiveHost::show_rect while the group is open,
  When rect_when = {};                  // and only with these values
  CCameraBaseDlg* (*make)() = nullptr;  // a group of its own class
};

class PropertyGroup final : public CCameraBaseDlg {
 public:
  explicit PropertyGroup(const GroupSpec&);

  void Refresh() override;
  void OnCameraFlags(bool on, uint32_t bit) override;
  void changed(P) override;
  bool holds(const When&) const override;

 private:
  struct State {
    Info info;
    V value{};
    bool known = false;
  };
  void make_slider(const Row&, QBoxLayout&);
  void set_range(const Row&);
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

  const GroupSpec& spec_;
  std::map<P, State> states_;  // of all properties in the rows
};

}  // namespace panel
