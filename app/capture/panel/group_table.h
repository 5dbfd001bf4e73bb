// Which groups the camera pane shows for which kind of camera, and what is in them: the tables that a new setting is
// added to.
#pragma once
#include <span>

#include "app/capture/panel/property_group.h"

namespace panel {

// CameraDeviceType. Stored, and named in the configuration.
enum DeviceType : int {
  kNative = 0,
  kUvc = 1,           // video device that balances white
  kQuorlan = 2,       // network cameras by the flags of their record
  kQuorlanCheck = 3,  // 0x10
  kNetUvc = 4,        // 0x20
  kFbs = 5,
  kQuorlanGain = 6,       // 0x40
  kQuorlanCheckGain = 7,  // 0x50
  kTrigger = 8,           // native, with a trigger
  kUvcWithoutWb = 9,
  kNxp = 10,
  kNativeMono = 11,
  kTriggerMono = 12,
  kDeviceTypes
};
int device_type_of(const CameraContext&, int otherwise);  // otherwise: of a source without settings
int device_type_named(const QString& name);               // in the configuration; 0: unknown

// CameraGroupId, in the settings "CameraSidebar" and "Collapse".
struct GroupTitle {
  uint8_t group;
  const char *text, *icon, *text_in_astronomy;
};
const GroupTitle& group_title(int group);
QString group_name(int group);  // in the running mode

uint8_t running_mode();  // of Modes

std::span<const GroupSpec> group_table();                  // in the order of the pane
std::vector<const GroupSpec*> groups_of(int device_type);  // in the running mode, with those that the user has hidden
// Groups 0 and 1 always show, the user chooses among the others.
bool group_is_optional(int group);
bool IsGroupEnabled(int group);
void enable_group(int group, bool on);

}  // namespace panel
