// Tests that each model returns the right error for everything that it can't do.
#include <gtest/gtest.h>

#include "camlib/core/testing_core.h"
#include "camlib/models/model_table.h"
#include "platform/text.h"

namespace {

HRESULT get_option(HZentrix c, uint32_t option) {
  int value = 0;
  return Zentrix_get_Option(c, option, &value);
}

TEST(EveryModel, RefusesWhatItLacks) {
  const auto has = [](uint32_t flags) { return [=](const ZentrixModel& m) { return (m.flags & flags) != 0; }; };
  const auto colour = [](const ZentrixModel& m) { return !(m.flags & ZENTRIX_FLAG_MONO); };
  const auto speeds = [](const ZentrixModel& m) { return m.max_speed > 0; };
  const auto stills = [](const ZentrixModel& m) { return m.still > 0; };
  const auto colour_stills = [&](const ZentrixModel& m) { return colour(m) && stills(m); };
  const auto deep_grey = [&](const ZentrixModel& m) { return !colour(m) && (m.flags & ZENTRIX_FLAG_HIGHDEPTH); };
  const uint16_t gains[] = {256, 256, 256};
  int value = 0;
  uint16_t level = 0;
  int16_t tenths = 0;
  const struct {
    const char* name;
    std::function<bool(const ZentrixModel&)> can;
    HRESULT without;
    std::function<HRESULT(HZentrix)> call;
  } cases[] = {
#define CALL(can, without, function, ...)                                                          \
  {                                                                                                \
#function " " #__VA_ARGS__, can, without, [&](HZentrix c) { return function(c, __VA_ARGS__); } \
  }
      CALL(colour, E_NOTIMPL, Zentrix_put_Hue, 10),
      CALL(colour, E_NOTIMPL, Zentrix_get_Hue, &value),
      CALL(colour, E_NOTIMPL, Zentrix_put_Saturation, 100),
      CALL(colour, E_NOTIMPL, Zentrix_put_Brightness, 10),
      CALL(colour, E_NOTIMPL, Zentrix_put_Chrome, 1),
      CALL(colour, E_NOTIMPL, Zentrix_put_TempTint, 5000, 1000),
      CALL(colour, E_NOTIMPL, Zentrix_get_TempTint, &value, nullptr),
      CALL(colour, E_NOTIMPL, Zentrix_put_InitWBGain, gains),
      CALL(colour, E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_DEMOSAIC, 1),
      CALL(colour, E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_DEMOSAIC_VIDEO, 2),
      CALL(colour_stills, E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_DEMOSAIC_STILL, 2),
      CALL(stills, E_INVALIDARG, Zentrix_get_StillResolution, 0, &value, nullptr),
      CALL(has(ZENTRIX_FLAG_MAINS), E_NOTIMPL, Zentrix_put_HZ, 1),
      CALL(has(ZENTRIX_FLAG_MAINS), E_NOTIMPL, Zentrix_get_HZ, &value),
      CALL(has(ZENTRIX_FLAG_BINSKIP), E_NOTIMPL, Zentrix_put_Mode, 1),
      CALL(has(ZENTRIX_FLAG_BINSKIP), E_NOTIMPL, Zentrix_get_Mode, &value),
      CALL(speeds, E_UNEXPECTED, Zentrix_put_Speed, 1),
      CALL(speeds, E_UNEXPECTED, Zentrix_get_Speed, &level),
      CALL(has(ZENTRIX_FLAG_HIGHDEPTH), E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_BITDEPTH, 1),
      CALL(has(ZENTRIX_FLAG_HIGHDEPTH), E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_RGB, ZENTRIX_RGB48),
      CALL(has(ZENTRIX_FLAG_MONO), E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_RGB, ZENTRIX_GREY8),
      CALL(deep_grey, E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_RGB, ZENTRIX_GREY16),
      CALL(has(ZENTRIX_FLAG_TRIGGER_SOFTWARE), E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_TRIGGER, 1),
      CALL(has(ZENTRIX_FLAG_TRIGGER_EXTERNAL), E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_TRIGGER, 2),
      CALL(has(ZENTRIX_FLAG_TRIGGER), E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_TRIGGER, 0),
      CALL(has(ZENTRIX_FLAG_FAN), E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_FAN, 1),
      CALL(has(ZENTRIX_FLAG_FAN), E_NOTIMPL, get_option, ZENTRIX_OPTION_FAN),
      CALL(has(ZENTRIX_FLAG_TEC_ONOFF), E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_TEC, 1),
      CALL(has(ZENTRIX_FLAG_TEC_ONOFF), E_NOTIMPL, get_option, ZENTRIX_OPTION_TEC),
      CALL(has(ZENTRIX_FLAG_TEC_ONOFF), E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_TECTARGET, -100),
      CALL(has(ZENTRIX_FLAG_TEC_ONOFF), E_NOTIMPL, get_option, ZENTRIX_OPTION_TECTARGET),
      CALL(has(ZENTRIX_FLAG_BLACKLEVEL), E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_BLACKLEVEL, 1),
      CALL(has(ZENTRIX_FLAG_CONVERSION_GAIN), E_NOTIMPL, Zentrix_put_Option, ZENTRIX_OPTION_CG, 1),
      CALL(has(ZENTRIX_FLAG_GETTEMPERATURE), E_NOTIMPL, Zentrix_get_Temperature, &tenths),
      CALL(has(ZENTRIX_FLAG_PUTTEMPERATURE), E_NOTIMPL, Zentrix_put_Temperature, -100),
      CALL(has(ZENTRIX_FLAG_ST4), E_NOTIMPL, Zentrix_ST4PlusGuide, 4, 0),
#undef CALL
  };
  for (const ModelTableEntry& row : model_table()) {
    OpenCameraForTest c(row.model.name, u"");
    for (const auto& k : cases) {
      const HRESULT result = k.call(c.camera);
      EXPECT_TRUE(k.can(row.model) ? succeeded(result) : result == k.without)
          << platform::to_utf8(row.model.name) << ": " << k.name << ": " << std::hex << result;
    }
    EXPECT_EQ(Zentrix_get_MonoMode(c.camera), colour(row.model) ? S_FALSE : S_OK);
    EXPECT_EQ(Zentrix_get_Chrome(c.camera, &value), colour(row.model) ? S_OK : S_FALSE);
    EXPECT_EQ(Zentrix_get_FanMaxSpeed(c.camera) > 0, has(ZENTRIX_FLAG_FAN)(row.model));
  }
}

}  // namespace
