// For the list of the camera models in a family, kMembers[] = {ZentrixImpl<CUsb2CmosF3M1>, ...}. Each of the listed
// classes has its record as static constexpr MemberInfo kInfo, and a constructor from CameraOpen.
//
// The table of models finds the families by the names of their files: members_usb2cmosa.cpp has the function
// usb2cmosa_members().
#pragma once
#include <memory>

#include "camlib/helper/pl_helper.h"
#include "camlib/models/model_table.h"

struct ModelMember {
  const MemberInfo* info;
  std::unique_ptr<PLHlperBase> (*create)(const CameraOpen&);
};

template <class Sensor>
std::unique_ptr<PLHlperBase> create_sensor(const CameraOpen& how) {
  return std::make_unique<Sensor>(how);
}
template <class Sensor>
constexpr ModelMember ZentrixImpl{&Sensor::kInfo, create_sensor<Sensor>};
