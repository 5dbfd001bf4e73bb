// Each family of camera models has a file members_NAME.cpp. It lists the family's models in an array, kMembers[] =
// {ZentrixImpl<CUsb2CmosF3M1>, ...}, and returns this list from the function NAME_members(). The table of models finds
// the families by these file names.
//
// Each listed class needs its record, static constexpr MemberInfo kInfo, and a constructor that takes a CameraOpen.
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
