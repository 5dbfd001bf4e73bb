#include "app/capture/panel/camera_pane.h"

#include <QContextMenuEvent>
#include <QMenu>
#include <QToolButton>
#include <QVBoxLayout>

#include "app/base/app_state.h"
#include "app/base/shell.h"
#include "app/capture/panel/resolution_group.h"
#include "lintavo/lintavo.h"
#include "ui/dock_pane.h"
#include "ui/icons.h"

namespace panel {
namespace {

int first_type() {
  const int type = read_setting("CameraPane", "DeviceType", device_type_named(g_camerasidebar_value), INT_MIN, INT_MAX);
  const bool valid = type >= 0 && type < kDeviceTypes && !(g_astro_mode && type == kNativeMono);
  return valid ? type : int{kNative};
}

std::string collapse_key(const GroupSpec& spec) {
  return "Collapse" + std::to_string(spec.group);
}

}  // namespace

CCameraPane::CCameraPane() : type_(first_type()), devices_(new QWidget) {
  auto* const rows = new QVBoxLayout(devices_);
  rows->setSpacing(0);
  Section* const list = add_section(lintavo_string("ids_camerapane_cameralist"), "camera", devices_);
  connect(list, &Section::clicked, this, &CCameraPane::groups_opened);
  RefreshDeviceList();
  RebuildGroups();
  RestoreCollapseStates();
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
    group = spec.make ? spec.make() : new PropertyGroup(spec);
    group->wrote = [this, group](P p) { changed(p, group); };
  }
  return group;
}

void CCameraPane::RebuildGroups() {
  for (const Placed& p : placed_) remove_section(p.section);
  placed_.clear();
  for (const GroupSpec* spec : groups_of(type_)) {
    if (!IsGroupEnabled(spec->group)) continue;
    CCameraBaseDlg* const group = group_of(*spec);
    Section* const section = add_section(group_name(spec->group), group_title(spec->group).icon, group);
    section->set_collapsed(spec->group != 0);
    connect(section, &Section::clicked, this, &CCameraPane::groups_opened);
    placed_.push_back({spec, group, section});
    group->attach(port_.get());
  }
  SyncGroupStates();
}

void CCameraPane::RestoreCollapseStates() {
  for (const Placed& p : placed_) {
    if (p.spec->group != 0) p.section->set_collapsed(read_flag("CameraPane", collapse_key(*p.spec), true));
  }
}
void CCameraPane::groups_opened() {
  const platform::SettingsBatch batch;
  for (const Placed& p : placed_) {
    if (p.spec->group != 0) write_setting("CameraPane", collapse_key(*p.spec), p.section->collapsed());
  }
  SyncGroupStates();
}

void CCameraPane::collapse_all(bool collapsed) {
  for (Section* section : sections()) section->set_collapsed(collapsed);
  groups_opened();
}

void CCameraPane::SyncGroupStates(bool all) {
  if (camera_context().kind != kSourceNative) return;
  std::array<bool, 4> wanted{};
  for (const Placed& p : placed_) {
    if (p.spec->rect < 0) continue;
    wanted[static_cast<size_t>(p.spec->rect)] = !p.section->collapsed() && p.group->holds(p.spec->rect_when);
  }
  for (size_t i = 0; i < wanted.size(); ++i) {
    if (all || wanted[i] != rects_[i]) live_host().show_rect(static_cast<int>(i), wanted[i]);
  }
  rects_ = wanted;
}

// ---- The camera

void CCameraPane::Detach() {
  for (const auto& [spec, group] : groups_) group->Detach();
  port_.reset();
}

void CCameraPane::SetCamera() {
  const CameraContext& context = camera_context();
  port_ = make_port(context);
  if (port_) port_->changed = [this](P p) { changed(p, nullptr); };
  const int type = device_type_of(context, type_);
  if (type != type_) {
    type_ = type;
    write_setting("CameraPane", "DeviceType", type);
    RebuildGroups();
    groups_opened();
  } else {
    for (const Placed& p : placed_) p.group->attach(port_.get());
  }
  SyncGroupStates(true);
}

void CCameraPane::OnCameraFlags(bool on, uint32_t bit) {
  for (const Placed& p : placed_) p.group->OnCameraFlags(on, bit);
}

void CCameraPane::OnNetParamChanged(int id, int value) {
  if (port_) port_->event(id, value);
}
void CCameraPane::OnCameraEvent(uint32_t event) {
  if (port_) port_->event(static_cast<int>(event), 0);
}

void CCameraPane::changed(P p, const CCameraBaseDlg* by) {
  for (const Placed& placed : placed_) {
    if (placed.group != by) placed.group->changed(p);
  }
  SyncGroupStates();
}

const CCameraPreviewDlg* CCameraPane::preview() const {
  return placed_.empty() ? nullptr : dynamic_cast<const CCameraPreviewDlg*>(placed_.front().group);
}
DovrinFormat CCameraPane::GetCaptureFormat() const {
  return preview() ? preview()->format() : kFormatRgb;
}
bool CCameraPane::NeedsStillCapture() const {
  return preview() && preview()->NeedsStillCapture();
}

// ---- Cameras to choose from

void CCameraPane::RefreshDeviceList() {
  qDeleteAll(devices_->findChildren<QWidget*>());  // none of them is in a handler: clicks are queued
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
  for (QWidget* w = parentWidget(); w; w = w->parentWidget()) {
    if (auto* const dock = qobject_cast<ui::DockPane*>(w)) {
      dock->add_pane_entries(menu);
      menu.addSeparator();
    }
  }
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
