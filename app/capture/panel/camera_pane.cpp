#include "app/capture/panel/camera_pane.h"

#include <QContextMenuEvent>
#include <QMenu>
#include <QToolButton>
#include <QVBoxLayout>
#include <algorithm>

#include "app/base/app_state.h"
#include "app/base/setting.h"
#include "app/base/shell.h"
#include "app/capture/panel/dark_field_group.h"
#include "app/capture/panel/trigger_group.h"
#include "lintavo/lintavo.h"
#include "ui/dock_pane.h"
#include "ui/icons.h"

namespace panel {
namespace {

constexpr char kSection[] = "CameraPane";
constexpr Setting<int> kDeviceType{kSection, "DeviceType"};
constexpr int kPollInterval = 1000;

DeviceType first_type() {
  const int named = static_cast<int>(device_type_named(g_camerasidebar_value));
  const int stored = kDeviceType.read(named);
  const auto type = static_cast<DeviceType>(stored);
  const bool valid = stored >= 0 && stored < kDeviceTypes && !(g_astro_mode && type == DeviceType::NativeMono);
  return valid ? type : DeviceType::Native;
}

std::string collapse_key(const GroupSpec& spec) {
  return "Collapse" + std::to_string(static_cast<int>(spec.group));
}

}  // namespace

CCameraPane::CCameraPane() : type_(first_type()), devices_(new QWidget) {
  auto* const rows = new QVBoxLayout(devices_);
  rows->setSpacing(0);
  add_section(lintavo_string("ids_camerapane_cameralist"), "camera", devices_);
  poll_.setInterval(kPollInterval);
  poll_.callOnTimeout(this, [this] { port_->poll(); });
  RefreshDeviceList();
  place_groups();
  for (const Placed& p : placed_) {
    if (p.spec->group != Group::Resolution)
      p.section->set_collapsed(Setting<bool>{kSection, collapse_key(*p.spec), true}.read());
  }
  SyncGroupStates();
  set_camera_pane(this);
}

CCameraPane::~CCameraPane() {
  if (&camera_pane() == this) set_camera_pane(nullptr);
  Detach();
}

// ---- Groups

CCameraBaseDlg* CCameraPane::group_of(const GroupSpec& spec) {
  CCameraBaseDlg*& group = groups_[&spec];
  if (!group) {
    group = make_group(spec);
    group->pane = this;
    group->wrote = [this, group](P p) { changed(p, group); };
  }
  return group;
}

template <class G>
G* CCameraPane::attached() const {
  for (CCameraBaseDlg* const group : attached_) {
    if (auto* const found = dynamic_cast<G*>(group)) return found;
  }
  return nullptr;
}

void CCameraPane::place_groups() {
  for (const Placed& p : placed_) remove_section(p.section);
  placed_.clear();
  for (const GroupSpec* spec : groups_of(type_)) {
    if (!IsGroupEnabled(spec->group)) continue;
    CCameraBaseDlg* const group = group_of(*spec);
    Section* const section = add_section(group_name(spec->group), group_icon(spec->group), group);
    section->set_collapsed(spec->group != Group::Resolution);
    connect(section, &Section::clicked, this, &CCameraPane::SaveCollapseStates);
    placed_.push_back({spec, group, section});
  }
  attach_groups();
}

void CCameraPane::RebuildGroups() {
  place_groups();
  SaveCollapseStates();
}

// Attaches the shown groups that aren't attached yet. Attaching a group again would reset it, and so end a running
// trigger loop.
void CCameraPane::attach_groups() {
  for (const Placed& p : placed_) {
    if (std::ranges::count(attached_, p.group)) continue;
    attached_.push_back(p.group);
    p.group->attach(port_.get());
  }
}

void CCameraPane::SaveCollapseStates() {
  const platform::SettingsBatch batch;
  for (const Placed& p : placed_) {
    if (p.spec->group != Group::Resolution)
      Setting<bool>{kSection, collapse_key(*p.spec)}.write(p.section->collapsed());
  }
  SyncGroupStates();
}

void CCameraPane::collapse_all(bool collapsed) {
  for (Section* section : sections()) section->set_collapsed(collapsed);
  SaveCollapseStates();
}

void CCameraPane::SyncGroupStates(bool all) {
  std::set<CCameraBaseDlg*> open;
  std::array<bool, kCameraRects> wanted{};
  for (const Placed& p : placed_) {
    if (p.section->collapsed()) continue;
    open.insert(p.group);
    if (p.spec->rect) wanted[static_cast<size_t>(*p.spec->rect)] = port_ && p.group->holds(p.spec->rect_when);
  }
  open_.swap(open);
  for (const auto& [spec, group] : groups_) {
    if (open.contains(group) != open_.contains(group)) group->opened(open_.contains(group));
  }
  if (camera_context().kind != kSourceNative && !camera_context().feature) return;
  for (size_t i = 0; i < wanted.size(); ++i) {
    if (all || wanted[i] != rects_[i]) live_host().show_rect(static_cast<CameraRect>(i), wanted[i]);
  }
  rects_ = wanted;
}

// ---- The current camera and its events

void CCameraPane::Detach() {
  poll_.stop();
  for (const auto& [spec, group] : groups_) group->Detach();
  attached_.clear();
  port_.reset();
}

void CCameraPane::SetCamera() {
  const CameraContext& context = camera_context();
  port_ = make_port(context);
  if (port_) {
    port_->changed = [this](P p) { changed(p, nullptr); };
    poll_.start();
  }
  const DeviceType type = device_type_of(context).value_or(type_);
  if (type != type_) {
    type_ = type;
    kDeviceType.write(static_cast<int>(type));
    RebuildGroups();
  }
  attach_groups();
  SyncGroupStates(true);
}

void CCameraPane::OnCameraFlags() {
  for (CCameraBaseDlg* const group : attached_) group->OnCameraFlags();
  SyncGroupStates();
}
void CCameraPane::OnNotice(Notice notice) {
  for (CCameraBaseDlg* const group : attached_) group->OnNotice(notice);
  if (notice == Notice::SourceLost) {  // the camera is lost: it is still open, but its settings have no effect any more
    Detach();
    attach_groups();
  }
  SyncGroupStates();
}

void CCameraPane::OnNetParamChanged(int id) {
  if (port_) port_->event(id);
}
void CCameraPane::OnCameraEvent(uint32_t event) {
  if (port_) port_->event(static_cast<int>(event));
}

void CCameraPane::changed(P p, const CCameraBaseDlg* by) {
  for (CCameraBaseDlg* const group : attached_) {
    if (group != by) group->changed(p);
  }
  SyncGroupStates();
}

// Updates all groups. Also tells the live window that the picture may have been mirrored or turned, since the groups
// that usually tell the window so may be hidden.
void CCameraPane::ReadBack() {
  for (CCameraBaseDlg* const group : attached_) group->ReadBack();
  live_host().flipped();
  SyncGroupStates();
}

// ---- What the live window asks

DovrinFormat CCameraPane::GetCaptureFormat() const {
  const auto* const capture = attached<CaptureGroup>();
  return capture ? capture->format() : kFormatRgb;
}
bool CCameraPane::NeedsStillCapture() const {
  const auto* const capture = attached<CaptureGroup>();
  return capture && capture->NeedsStillCapture();
}

CCameraTriggerDlg* CCameraPane::trigger_group() const {
  return placed_.empty() ? nullptr : dynamic_cast<CCameraTriggerDlg*>(placed_.front().group);
}
TriggerStatus CCameraPane::trigger() const {
  return trigger_group() ? trigger_group()->machine().status() : TriggerStatus{};
}
void CCameraPane::OnFrameArrived(bool arrived) {
  if (port_) port_->frame_arrived();
  if (trigger_group()) trigger_group()->machine().OnFrameArrived(arrived);
}
void CCameraPane::OnDarkFieldProgress(unsigned done, unsigned wanted) {
  if (auto* const dark_field = attached<CCameraDfcDlg>()) dark_field->progress(done, wanted);
}

// ---- Cameras to choose from

void CCameraPane::RefreshDeviceList() {
  // The buttons can be deleted, since none of them is handling a click: clicks are queued.
  qDeleteAll(devices_->findChildren<QWidget*>());
  const auto& devices = device_list();
  if (devices.empty()) {
    auto* const none = new QLabel(lintavo_string("ids_nodevice"));
    none->setEnabled(false);
    devices_->layout()->addWidget(none);
  }
  for (size_t i = 0; i < devices.size(); ++i) {
    auto* const task = new QToolButton;
    task->setObjectName(QStringLiteral("device%1").arg(i));
    task->setText(QString(devices[i].name).replace('&', "&&"));
    task->setToolTip(devices[i].name);
    task->setIcon(ui::icon("camera"));
    task->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    task->setAutoRaise(true);
    task->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    connect(
        task, &QToolButton::clicked, this, [i] { choose_device(i); }, Qt::QueuedConnection);
    devices_->layout()->addWidget(task);
  }
}

void CCameraPane::contextMenuEvent(QContextMenuEvent* event) {
  QMenu menu(this);
  ui::add_pane_entries(menu, this);
  const auto entry = [&](const QString& text, const char* name, auto run) {
    QAction* const action = menu.addAction(text);
    action->setObjectName(name);
    connect(action, &QAction::triggered, this, run);
  };
  entry(lintavo_string("ids_camerapane_collapseall"), "collapse_all", [this] { collapse_all(true); });
  entry(lintavo_string("ids_camerapane_expandall"), "expand_all", [this] { collapse_all(false); });
  menu.addSeparator();
  entry(lintavo_string("ids_settings") + "...", "settings", [] { shell().run_command(Cmd::CameraPaneSettings); });
  menu.exec(event->globalPos());
}

}  // namespace panel
