// Tests the requests that reach the sensors, write by write and pause by pause. The simulated sensors accept other
// orders as well, but real ones may not. The lists are worked out by hand: never paste a trace here.
//
//   3012=44, 3012=x2C  the sensor's register (always hexadecimal) gets this value (decimal, or hexadecimal after x)
//   3020*3=396         three registers get the bytes of a value, the lowest first
//   3107-310B=0        all these registers get the value
//   f:8000=360         the FPGA's register
//   ?3054              a register is read
//   +20                a pause of 20 ms
//   stream=3           stream control
//   #22=1              another request, and its value
#include <gtest/gtest.h>

#include <cstdio>
#include <functional>
#include <sstream>
#include <string>
#include <vector>

#include "camlib/sim/testing_boards.h"

namespace {

using namespace std::string_literals;

// The codes of the requests that write the sensor's registers and the FPGA's registers.
struct Bus {
  uint8_t sensor, fpga;
};
constexpr Bus kI2c{kRequestSensorWrite, kRequestWrite}, kRelay{kRequestWrite, kRequestWrite},
    kDirect{kRequestWrite, kRequestWriteOld}, kThroughFpga{kRequestWriteOld, kRequestWrite},
    kUsb2Ccd{kRequestFrontEnd, kRequestWriteOld}, kUsb3Ccd{kRequestWriteLow, kRequestWrite};

std::string line(const char* prefix, uint32_t number, uint32_t value) {
  char text[64];
  snprintf(text, sizeof text, "%s%X=%u (x%X)\n", prefix, number, value, value);
  return text;
}
std::string read_line(uint32_t number) {
  char text[16];
  snprintf(text, sizeof text, "?%X\n", number);
  return text;
}

std::string lines_of(const std::string& list) {
  std::string all;
  std::istringstream words(list);
  for (std::string word; words >> word;) {
    const size_t is = word.find('=');
    if (is == word.npos || word.starts_with("stream")) {
      all += word + "\n";
      continue;
    }
    const std::string prefix = word.starts_with("f:") ? "f:" : word.starts_with('#') ? "#" : "";
    const auto number = [&](size_t at, int base) { return static_cast<uint32_t>(strtoul(&word[at], nullptr, base)); };
    const uint32_t first = number(prefix.size(), 16),
                   value = word[is + 1] == 'x' ? number(is + 2, 16) : number(is + 1, 10);
    const size_t bytes = word.find('*'), last = word.find('-');
    if (bytes != word.npos)
      for (uint32_t i = 0; i < number(bytes + 1, 10); i++) all += line("", first + i, value >> 8 * i & 0xFF);
    else
      for (uint32_t reg = first; reg <= (last != word.npos ? number(last + 1, 16) : first); reg++)
        all += line(prefix.c_str(), reg, value);
  }
  return all;
}

// Whether the request comes from the transport or from the picture's pipeline, and not from the model's class.
bool is_not_the_models(const SimRequest& r, const Bus& bus) {
  const bool colours = (r.index >= 0x6000 && r.index <= 0x7000) || (r.index >= 0xD400 && r.index <= 0xD800);
  return r.request == kRequestDataBlock || r.request == kRequestGamma || (r.request == bus.fpga && colours);
}

std::string lines_of(std::span<const SimRequest> trace, const Bus& bus) {
  std::string all;
  uint32_t high = 0;  // the high half of a value of 32 bits
  for (const SimRequest& r : trace) {
    if (is_not_the_models(r, bus)) continue;
    if (r.request >= kRequestAnswer && r.request < kRequestAnswer + kHandshakeCodes)
      all.clear();  // the handshake is over, and the model's part of the opening follows
    else if (r.request == kSimPause)
      all += "+" + std::to_string(r.value) + "\n";
    else if (r.request == kRequestControl)
      all += "stream=" + std::to_string(r.value) + "\n";
    else if (r.request == kRequestRead || r.request == kRequestRead32 || r.request == kRequestSensorRead)
      all += read_line(r.index);
    else if (bus.sensor == kRequestWriteLow && r.request == kRequestWriteOld)
      high = r.value << 16;
    else if (r.request == bus.fpga && bus.sensor == bus.fpga && r.index >> 8 == 0x10)
      all += line("", (r.index & 0xFFu) << 8 | r.value >> 8, r.value & 0xFF);
    else if (r.request == bus.fpga)
      all += line("f:", r.index, r.value);
    else if (r.request == bus.sensor)
      all += line("", r.index, high | r.value);
    else
      all += line("#", r.request, r.value);
  }
  return all;
}

// ---- The steps whose requests the tests compare
//
// Before the first step, each camera has an exposure time of 10 ms, a gain of 100 % and the model's standard speed.
// Models that can either bin or skip pixels skip them.

using Action = std::function<void(TestCamera&)>;
const Action kRecover = [](TestCamera& c) { c.helper->usb().RecoverFromError(kGrabRecoverable); };
const Action kStop = [](TestCamera& c) { c.helper->StopSensor(); };
const Action kBin = [](TestCamera& c) { c.helper->SetSkipMode(false); };
Action expose(uint32_t time) {
  return [=](TestCamera& c) { c.helper->put_ExpoTime(time); };
}
Action gain(uint16_t percent) {
  return [=](TestCamera& c) { c.helper->put_ExpoAGain(percent); };
}
Action speed(uint16_t level) {
  return [=](TestCamera& c) { c.helper->SetSpeed(level, false); };
}
Action region(const RawRect& part) {
  return [=](TestCamera& c) {
    c.helper->usb().put_roi(part);
    EXPECT_EQ(c.grab(), kGrabFrame);
  };
}
Action still(uint32_t index) {
  return [=](TestCamera& c) { c.helper->SwitchResolution(index, true); };
}
Action live(uint32_t index) {
  return [=](TestCamera& c) { c.helper->SwitchResolution(index, false); };
}

struct Step {
  Action action;
  std::string sent;
};
struct Camera {
  const char16_t* model;
  Bus bus;
  uint32_t index;               // index of the picture size that is passed to StartSensor()
  std::string open{}, start{};  // an empty text isn't compared
  std::vector<Step> steps{};
};

const std::string kClose = " stream=0 #17=0", kPulse = "stream=1 stream=0 stream=1 ", kAskFpga = " ?FFFF +1 ?FFFF ";

std::vector<Camera> fpga_cameras() {
  const std::string gate = " f:A00=0 +10 f:A00=xFFFF ", colours = "f:FC00=1 f:F800=1 ";
  const std::string exposed_1m2 = " 3001=1 3020*3=8 3001=0 f:4000=0 f:5000=691 ";
  const std::string exposed_2m3 = " 20C=1 29A*2=10 f:4000=0 f:5000=1563 20C=0 ";
  const std::string exposed_5m0 = " 208=1 28D*3=1549 f:4000=0 f:5000=2094 208=0 ";
  const std::string set_up_12m0 = " 45=0 352=x3C 353=0 356=x3B 357=0 4D=x10 54=4 57=x24 ",
                    table_12m0 = " 6=0 7=0 1A=0 26=x74 ";
  const std::string run_12m0 = " f:A00=1 0=6 +3 0=4 +20 1=x11";
  const std::string standby_6m3 = " 3009=1 +20 3011=0 301B=0 3037=8 +5 ",
                    run_6m3 = " 305E=xA 3000=6 +3 3000=0 +25 3008=0";
  return {
      {u"Usb3SonyCmos1M2",
       kI2c,
       1,
       kPulse,
       "?3054 3003=1 +20 300F=0 3012=x2C 3013=1 3016=9 301D=xC2 3070=2 +10 f:200=0 3044=xE1 3054=x67 300A=0 300B=0 "
       "3005=1 3006=x33 3007=0 3009=x10 f:2000=0 f:4000=0 f:5000=1000 f:A200=160 f:A400=480 f:A600=2 f:A800=12 "
       "f:8000=360" +
           exposed_1m2 +
           "+30 3000=0 +30 3001=1 3020*3=536 3001=0 f:4000=0 f:5000=550 "
           "f:A00=0 f:A00=xFFFF +300 f:A00=0 f:A00=0 +30 f:A00=0 f:A00=xFFFF",
       {{region({80, 40, 400, 280}), "f:A200=80 f:A400=240 f:A600=22 f:A800=52 f:8000=360" + exposed_1m2},
        {gain(200), "3001=1 3014*2=60 3001=0"},
        {kStop, "f:A00=0 f:A00=0 3003=1 +20" + kClose}}},
      {u"Usb3SonyCmos2M3",
       kI2c,
       1,
       "stream=0",
       "?3010 3003=1 +20 3001=1 311D=xA 3123=xF 3009=0 3001=0 +20 3001=1 f:200=0 3044=x61 3007=0 3047=8 3046=0 "
       "f:2000=1 +10 3005=x10 3006=x22 3018=148 3019=2 301A=0 3001=1 301B*2=4500 3001=0 "
       "3001=1 3018*3=660 3020*3=325 3001=0 3049=xA 300A=0 300B=0 300E=0 3001=0 3002=0 3000=0 +25",
       {{still(0),  // The gain is written again, since the reset has cleared it.
         "3003=1 +20 3001=1 311D=xA 3123=xF 3009=0 3001=0 +20 3001=1 f:200=0 3044=x61 3007=0 3047=8 3046=0 "
         "f:2000=0 +10 3005=x11 3006=0 3018=40 3019=5 301A=0 3014=0 3001=1 301B*2=4500 3001=0 +5 "
         "3001=1 3018*3=1338 3020*3=0 3001=0 3049=xA 300A=0 300B=0 3001=0 3002=0 3000=0 +25"}}},
      {u"Usb3SonyCmos2M3Mono",
       kRelay,
       0,
       "",
       "+30 200=1 292=x20 293=0 294=x20 295=0 +5 f:200=0 22E=0 214=1 21D=1 f:4000=0 f:5000=2278 215=0 21F=0 2A0=xA4 "
       "2A5=8 300=2 303*2=0 307*2=1216 f:A200=1920 f:A400=1200 f:A600=8 f:A800=19 f:8000=320" +
           exposed_2m3 + "f:8000=320" + exposed_2m3 + "458=0 459=0 200=0 +25" + exposed_2m3 +
           "f:A00=0 f:A00=xFFFF +600 f:A00=0 f:A00=0 f:A00=0 f:A00=xFFFF f:C00=0",
       {{gain(200), "20C=1 404*2=60 20C=0"}, {kStop, "200=1 f:C00=0" + kClose}}},
      {u"Usb3SonyCmos3M1",
       kI2c,
       0,
       "",
       "?3484 ?3485 f:2000=0 +10 3003=1 +10 3061=xA1 3062=0 316C=x20 316D=9 3170=x61 3171=x20 +10 3012=xE 3013=1 "
       "309D=x82 309F=1 30B3=x91 f:200=0 3000=1 3005=3 3009=1 3007=2 300A=0 300B=0 3130=x89 31EB=x80 3010=1 3049=xA "
       "3001=1 301B*2=1120 3001=0 3001=1 3103*3=1919 3018*3=1920 301E*3=1433 3001=0 "
       "3000=0 +25 3044=xF6 +3 3044=xB6 +3 3002=0",
       {{expose(20000), "3001=1 3103*3=1919 3018*3=1920 301E*3=946 3001=0"}}},
      {u"Usb3SonyCmos5M0Mono",
       kRelay,
       1,
       kPulse + kAskFpga,
       "289=x16 28A=0 28B=x16 28C=0 201=xC0 F02=x6E F04=xE3 f:200=0 205=x10 20C=1 216=1 219=0 21C=x10 29E=xA 2A0=8 "
       "454=0 455=0 412=9 236=xF0 2AF=xE 20D=x11 500=0 21B=1 f:A200=153 f:A400=1024 f:A600=1 f:A800=14 f:8000=368 "
       "208=1 28D*3=404 f:4000=0 f:5000=1070 208=0 200=0 +25" +
           gate,
       {{still(0),
         "f:A00=0 +10 f:A00=0 200=1 20D=0 500=3 21B=1 510*2=0 512*2=0 514*2=2464 516*2=2056 f:A200=306 f:A400=2048 "
         "f:A600=1 f:A800=16 f:8000=450" +
             exposed_5m0 + "f:8000=450 +5" + exposed_5m0 + "200=0 +25" + gate}}},
      {u"Usb3SonyCmos6M3",
       kI2c,
       1,
       "",
       "#25=0 +30 ?3037" + standby_6m3 +
           "310C=1 33BE=x21 33BF=x21 +5 3007=1 f:2000=1 +10 302C*3=2520 f:200=0 3004=1 "
           "300D=5 3059=x12 300E=x23 300F=2 3010=1 3066=6 3101=x31 305C=x30 305B=x30 301B=x1E 3015=0 3016=0 "
           "3007=1 302F*2=840 3007=0 3007=1 302C*3=2520 3034*3=1870 3007=0 3007=0" +
           run_6m3,
       {{still(0),
         "3007=1 f:2000=0 +10 302C*3=2145 f:200=0 3004=1 300D=2 3059=x12 300E=0 300F=2 3010=0 3066=6 3101=x30 "
         "305C=x30 305B=x30 301B=x1E 3015=0 3016=0 3007=0 3007=1 302F*2=3360 3007=0 +5 "
         "3007=1 302C*3=2145 3034*3=1983 3007=0" +
             run_6m3},
        {kStop, standby_6m3 + kClose}}},
      {u"Usb3SonyCmos12M0",
       kRelay,
       1,
       "",
       "12=0 3=x33 4=x89 5=x4D B6=x67" + set_up_12m0 + "+5" + table_12m0 +
           "+5 f:2000=1 +10 f:8000=360 B*2=1609 f:4000=0 f:5000=2275 f:200=0" + run_12m0,
       {{still(0), "f:200=0 12=0 3=0 4=0 5=7 B6=x47" + set_up_12m0 + table_12m0 +
                       "f:2000=0 +10 f:8000=1080 +5 B*2=2898 f:4000=0 f:5000=3120" + run_12m0}}},
      {u"Usb3SonyIspCmos6M3",
       kI2c,
       1,
       kPulse + "+100" + kAskFpga + "#10=0",
       "",
       {{expose(20000), "3007=1 3034*3=486 3007=0 f:4000=0 f:5000=2200"}}},
      {u"Usb3SonyIspCmos12M0", kRelay, 1, "",
       colours +
           "+50 f:A200=512 f:A400=1080 f:A600=15 f:A800=10 f:2000=1 +10 f:8000=460 B*2=1362 f:4000=0 f:5000=2275 "
           "+10 f:200=0 12=0 3=x33 4=x89 5=x4D B6=x67" +
           set_up_12m0 + table_12m0 + "+5 1A=1 0=6 +10 0=4 +30 1=x11" + gate + "f:F200=1 f:FA00=1 f:F400=4 f:F600=4"},
      {u"Usb3SonyIspCmos19M8",
       kRelay,
       2,
       "",
       colours +
           "+30 58=x37 5A=x2B 312=x11 355=0 381=0 52E=2 530-535=xB 53F=x1D 541=x1D 545=0 549=2 54B=0 555=2 563=5 "
           "5A4=0 5A5=7 5AA=0 5D1=x16 5D2=x15 5D3=x14 65C=1 65E=1 f:200=0 2=0 3=x33 4=x2E 5=x18 6=x10 7=0 f:A200=456 "
           "f:A400=1216 f:A600=11 f:A800=15 f:2000=2 f:8000=210 B*2=1459 f:4000=0 f:5000=3744 8=0 D-11=0 1A=0 45=1 "
           "6F-72=0 0=2 +10 0=0 +30 1=x11" +
           gate + "f:F200=1 f:FA00=1 f:F600=2 f:F400=8",
       {{kStop, "f:A00=0 +10 f:A00=0" + kClose}}},
      {u"Usb2FpgaCmos3M1", kDirect, 1, "",
       "?3016 3003=1 +10 3061=129 3062=0 306C=32 306D=10 3170=98 3171=24 +10 3012=14 3107-310B=0 332A-332E=xFF 333D=3 "
       "#22=1 3000=1 3005=2 3007=0 3009=2 300A=0 300B=0 3010=1 3007=16 3130=77 31EB=68 f:8200=480 f:8400=1080 "
       "f:8600=2 f:8800=21 f:8000=2760 3001=1 f:4000=0 f:5000=1125 301E*3=952 3001=0 3000=0 +25 3044=229 +20 "
       "3044=165 +30 f:A00=0 f:A00=xFFFF"},
      {u"Usb2FpgaCmos5M3",
       kDirect,
       1,
       "",
       "",
       {{still(0),
         "f:A00=0 f:A00=0 #22=1 3007=1 3004=3 3059=49 301B=30 3015=0 3016=0 300E=0 300F=50 3010=0 3066=6 300D=5 "
         "3101=48 f:8200=768 f:8400=1728 f:8600=1 f:8800=19 +10 f:8000=12600 3007=1 3034*3=1666 f:4000=0 f:5000=1768 "
         "3007=0 3007=0 305E=0 f:8000=30000 +5 3007=1 3034*3=1725 f:4000=0 f:5000=1768 3007=0 3000=6 +3 3000=0 +25 "
         "f:A00=0 f:A00=xFFFF +200"}}},
  };
}

std::vector<Camera> usb2_direct_cameras() {
  const std::string reset = "?0 103=x100 +100 ", run = " 31AE=x301 3064=x805 3170=x71 301A=x10DE ";
  const auto mode_9m8 = [](const char* read_mode) {
    return " 104=x100 344=80 348=3657 346=12 34A=2741 "s + read_mode + " 400=0 404=16 34C=896 34E=684 300A=900 104=0 ";
  };
  const std::string set_up_13m5 =
      reset + "30E8=x8000 112=xC0C 301A=x10 3064=x805 301E=xA8 31AE=x301 3176=x4000 100=0 104=x100 +10 ";
  const std::string small_13m5 =
      " 100=0 104=x100 344=288 348=4377 346=32 34A=3313 3040=455 3016=273 400=0 404=16 34C=1024 34E=822 300A=980 "
      "104=0 ";
  const std::string full_13m5 =
      " 100=0 104=x100 344=288 348=4383 346=32 34A=3319 3040=65 3016=273 400=0 404=16 34C=4096 34E=3288 300A=3434 "
      "104=0 ";
  const std::string middle = " 1=188 2=256 3=1199 4=1599 ";
  return {
      {u"Usb2CmosD9M8",
       kDirect,
       2,
       kPulse,
       reset + "100=0 104=x100 300=4 302=1 308=8 30A=1 304=4 306=40 104=0 +20" + mode_9m8("3040=455 3016=289") + run +
           "100=0 306=32 300C=2000 +20 100=x100 +30 3012=240",
       {{kBin, "100=0" + mode_9m8("3040=1479 3016=546") + "100=x100 3012=120"}}},
      {u"Usb2CmosB5M0",
       kDirect,
       2,
       "",
       "D=1 +30 D=0 +30 10=x51 11=x1001 12=3 +30 10=x53 +10 49=0 1=66 2=32 3=1919 4=2559 22=3 23=3 5=500 6=48 "
       "10=x51 11=x1001 12=3 +30 10=x53 8=0 9=293",
       {{kBin, "22=x33 23=x33 5=1680 8=0 9=120"},
        {still(0), "+10 1=54 2=16 3=1943 4=2591 22=0 23=0 5=468 6=48 10=x51 11=x1801 12=11 +30 10=x53 8=0 9=68 B=1"},
        {kStop, "D=1 +10 D=0" + kClose}}},
      {u"Usb2CmosB8M0",
       kDirect,
       2,
       "",
       reset + "100=0 104=x100 300=6 302=1 308=12 30A=1 304=1 306=24 104=0 +20" + run +
           "104=x100 344=96 348=3289 346=54 34A=2447 3040=455 3016=289 400=0 404=16 34C=800 34E=600 300A=816 "
           "300C=2300 104=0 3012=417",
       {{still(0),
         "+10 104=x100 344=232 348=3495 346=158 34A=2605 3040=65 3016=289 400=0 404=16 34C=3264 34E=2448 300C=12528 "
         "300A=2891 104=0 +5 3012=77 +30 301A=x10DE"},
        {kStop, "103=x100 +100" + kClose}}},
      {u"Usb2CmosB13M5",
       kDirect,
       2,
       kPulse + "#2E=0",
       set_up_13m5 + "300=8 302=1 308=8 30A=2 304=4 306=128 104=0 +20" + small_13m5 +
           "301A=x10DE +30 100=0 306=128 300C=2800 +30 100=x100 3012=342 +10 100=0 +10 100=x100 +10",
       {{still(0), "+10 100=0 306=80 300C=13000 +30 100=x100 3012=46" + full_13m5 + "+100 100=x100 +100"}}},
      {u"Usb2CmosA13M5",
       kDirect,
       2,
       "",
       set_up_13m5 + "300=8 302=2 308=8 30A=4 304=4 306=128 +5 104=0 +20" + small_13m5 +
           "301A=x10DE +30 100=0 300C=2200 +20 100=x100 +30 3012=218 +10 100=0 +10 100=x100 +10",
       {{still(0), "+10 100=0 300C=9300 +20 100=x100 +30 3012=51" + full_13m5 + "+100 301A=x10DE +100"}}},
      {u"Usb2CmosE1M2",
       kDirect,
       0,
       "",
       "?3000 301A=1 +100 3082=x29 301E=0 3044=0 3064=x1802 301A=x10D8 30D4=xC007 30BA=8 301A=x10DE +300 301A=x10D8 "
       "301A=x10D8 3030=40 302E=2 302C=2 302A=6 300C=2200 3004=0 3008=1279 3002=0 3006=959 300A=1000 3032=0 +20 "
       "301A=x10DE 3012=181",
       {{expose(99000000), "301A=x10D8 +15 3030=32 302E=2 302C=6 302A=12 300C=xFFFE +20 301A=x10DE 3012=8057"},
        {expose(6000000), "301A=x10D8 +15 3030=40 302E=2 302C=2 302A=6 300C=xFFFE +20 301A=x10DE 3012=3662"},
        {expose(10000), "300C=2200 3012=181"}}},
      {u"Usb2CmosA1M9",
       kDirect,
       1,
       "",
       "A=x8000 D=1 +30 D=0 +30 1=21 2=33 20=0 1E=x8040 4E=48 49=0" + middle +
           "22=x11 23=x11 5=349 6=150 A=x8000 9=260",
       {{still(0), "+10 5=899 6=100 A=x8002 +5 9=42" + middle + "22=0 23=0 B=1 +5"},
        {[](TestCamera& c) { c.helper->put_RoiMode(1, 40, 20); }, ""},
        {live(1), "+10 5=349 6=150 A=x8000 9=316" + middle + "22=0 23=0 1=208 2=296 3=599 4=799 B=1 +5"}}},
  };
}

std::vector<Camera> usb3_direct_cameras() {
  const std::string start_3m1 =
      "301A=xD8 +100 3021=x100 +30 301A=x10D8 30B0=0 3064=x1902 31AC=xC0C 3082=9 30BA=x6EC 3064=x1802 31AE=x301 "
      "301A=x10D0 +100 301E=0 302A=6 302E=10 3030=147 302C=1 +100 30A2=3 30A6=3 3004=134 3008=2179 3002=6 3006=1543 "
      "300A=800 3040=0 301A=x10DE +10 300C=1150 301A=x10D8 +100 3030=147 +100 301A=x10DC 3012=426";
  const auto mode_9m8 = [](const char* read_mode) {
    return " 104=x100 344=72 348=3649 346=8 34A=2721 400=0 404=16 34C=896 34E=680 "s + read_mode +
           " 300A=1000 3170=x71 104=0 ";
  };
  const std::string set_up_18m1 =
      " 100=0 31BE=xB 31AE=x304 31C6=x8002 31C0=x6DB 112=xC0C 3F3C=1 3ED2=x449D 31E0=x741 31E6=x1000 3EDE=x40E0 "
      "30B4=1 30B4=x11 ";
  const auto mode_18m1 = [](const char* read_mode) {
    return " f:0=305 f:1=922 104=x100 344=8 348=4917 346=8 34A=3691 400=0 404=16 34C=1232 34E=924 "s + read_mode +
           " 340=1422 104=0 ";
  };
  // Each register takes two writes: the first has the low byte of the register's number, the second the high byte,
  // which is 0 here. Both have the value.
  const auto spi = [](std::initializer_list<std::pair<unsigned, unsigned>> writes) {
    std::string all = " ";
    for (const auto& [number, value] : writes) {
      char text[64];
      snprintf(text, sizeof text, "f:%X=%u f:1100=%u ", 0x1000 + number, value, value);
      all += text;
    }
    return all;
  };
  const auto mode_16m2 = [&](bool full) {
    return spi({{0x08, 0x4299},
                {0x0F, 0x7FFF},
                {0x01, 0x30},
                {0x02, 3},
                {0x03, 0x7E9},
                {0x00, 3},
                {0x04, full ? 0x87 : 0x83},
                {0x06, full ? 0x1104 : 0x11DC},
                {0x09, 0x2C0},
                {0x05, 1},
                {0x07, 0x7FFF},
                {0x0A, 0},
                {0x0B, 0x100},
                {0x0C, 0},
                {0x0D, 0x2090},
                {0x0E, 0x103},
                {0x10, 0},
                {0x11, 0}}) +
           "+5" + spi({{0x00, 0x53}, {0x08, 0x298}}) + "+5 ";
  };
  const std::string stop_18m1 = "100=0 +20 stream=0 +10" + kClose;
  return {
      {u"Usb3CmosB3M1",
       kDirect,
       1,
       "+50",
       start_3m1,
       {{kRecover, "+50 " + start_3m1 + " 3060=6 stream=3"},
        {speed(1), "301A=x10D8 +100 3030=135 +100 301A=x10DC 3012=391"},
        {still(0),
         "+10 300C=1150 301A=x10D8 +100 3030=120 +100 301A=x10DC +5 3012=347 30A2=1 30A6=1 3004=134 3008=2181 3002=6 "
         "3006=1539 300A=1560 3040=0 301A=x10DE +10 +20"},
        {kStop, "stream=0 +10 301A=x10C8 +20" + kClose}}},
      {u"Usb3CmosA4M9",
       kDirect,
       2,
       "",
       "D=1 +30 D=0 +30 10=x51 11=x4001 12=7 +30 10=x53 +10 49=0 A=x8000 20=x4040 4=2559 3=1919 22=3 23=3 5=600 6=34 "
       "10=x51 11=x4001 12=7 +30 10=x53 8=0 9=521",
       {{still(0), "+10 10=x51 11=x3601 12=7 +30 10=x53 8=0 9=225 4=2559 3=1921 22=0 23=0 5=450 6=34 B=1"},
        {kStop, "stream=0 +10 D=1 +30 D=0" + kClose}}},
      {u"Usb3CmosA16M2",
       kI2c,
       1,
       "",
       mode_16m2(true) + "f:1200=1 +20 f:2000=0 f:1200=2 +20 f:200=0 f:A00=1 +20 f:A00=0 +20" + mode_16m2(false) +
           spi({{0x3B, 0}}) + "f:2000=1 f:1200=3 +10 f:8000=1548" + spi({{0x63, 0}, {0x64, 1930}}) +
           "f:4000=0 f:5000=2275 f:A00=1",
       {{still(0),  // the still is exposed twice as long, since its pixels gather half as much light
         "f:A00=0" + mode_16m2(true) + "f:2000=0 f:1200=2 +10 f:8000=2480 +5" + spi({{0x63, 0}, {0x64, 3189}}) +
             "f:4000=0 f:5000=3620 f:A00=1 +100"}}},
      {u"Usb3CmosA9M8",
       kDirect,
       2,
       "",
       "103=x100 +30 100=0 104=x100 300=4 302=1 308=8 30A=1 304=4 306=64 104=0 316C=x429 3174=x8000 3E40=xDC05 "
       "3E42=x6E22 3E44=xDC22 3E46=xFF00 3ED4=xF998 3ED6=x9789 3EDE=xE424 3EE0=xA43F 3EE2=xA4B7 3EEC=x1C21 31AE=x301 "
       "301A=x10 3064=x805 301E=xA8" +
           mode_9m8("3040=967") + "300C=1200 301A=x50DC 100=0 306=64 +20 100=x100 +30 3012=665",
       {{expose(2000000), "300C=4800 3012=33333"},
        {expose(10000), "3012=166"},
        {speed(2), "100=0 306=56 +20 100=x100 +30 3012=145"},
        {kBin, "100=0" + mode_9m8("3040=1991") + "300C=1700 104=0 100=x100 3012=411"},
        {still(0),
         "+10 300C=3720 100=0 306=40 +20 100=x100 +30 3012=134 104=x100 344=72 348=3655 346=8 34A=2753 400=0 404=16 "
         "34C=3584 34E=2746 3040=577 300A=3000 3170=x71 104=0 +30 301A=x10DE"}}},
      {u"Usb3CmosB13M5", kDirect, 2, "",
       "?0 103=x100 +30 112=xC0C 301A=x10 3064=x805 31AE=x301 100=0 104=x100 300=4 302=1 308=8 30A=1 304=6 306=115 +5 "
       "104=0 +20 100=0 104=x100 344=288 348=4377 346=32 34A=3313 400=0 404=16 34C=1024 34E=822 3040=967 300A=1000 "
       "104=0 301A=x10DE +30 300C=1800 +20 3012=531 100=0 +10 100=x100 +10"},
      {u"Usb3CmosA18M1",
       kDirect,
       2,
       "+50 stream=3 +30",
       "?0 ?3064 100=0 104=x100 304=8 306=70 302=1 30A=1 300=4 308=12 104=0 +30" + set_up_18m1 +
           mode_18m1("3040=x21C7") + "301A=x10 301E=0 301A=x1E +30 104=x100 342=4600 104=0 3012=456",
       {{kBin, mode_18m1("3040=x29C7")}, {kStop, stop_18m1}}},
      {u"Usb3IspCmos18M1",
       kThroughFpga,
       2,
       "+50 stream=3 +30 +100" + kAskFpga + "#10=0",
       "f:FC00=1 f:F800=1 +100 ?0 ?3064 100=0 104=x100 304=6 306=100 302=1 300=6 30A=1 308=12 104=0 +30 f:200=0" +
           set_up_18m1 +
           "f:2000=2 104=x100 344=0 348=4921 346=0 34A=3713 34C=1232 34E=930 f:A200=307 f:A400=922 f:A600=0 f:A800=2 "
           "104=0 104=x100 342=4800 104=0 340=1022 3012=556 3040=x61C7 301A=x10 301E=0 340=1022 3012=55 +10 301A=x1E "
           "+300 f:F200=1 f:FA00=1 f:F400=4 f:F600=4",
       {{kBin, "f:2000=2 3040=x69C7"}, {kStop, stop_18m1}}},
  };
}

std::vector<Camera> ccd_cameras() {
  return {
      {u"Usb3CooledCcd2M8",
       kUsb3Ccd,
       2,
       "",
       "FFFE=x674 ?FFFE 0=20 138=xA2505 5000=1 51B-51C=x1700B8 543-544=x60030 560=x300801 561=x1100000 562=x893E "
       "563=xA000 564=x4600D 565=x9E64EF 566=x3FFFFFF 567=x9E6000 568=x2002 569=0 56A-56F=x1FFF 1000=397 2000=2366 "
       "3000=154 4000=1267 1300=1930 1400=1092 1800=397 1900=2366 2100=154 2200=1267 1000=397 2000=2366 4C1-4C2=2366 "
       "4E9-4EA=2366 562=2366 3A=x2B0000 4D7=x2B0000 4D8=x1A02158 4FF=x2B0000 500=x1A02158 4E2=x2EE15C 50A=x2EE15C "
       "532=x2EE15C 55A=x2EE15C 75=x1040000 4000=1267 75=x1040000 4000=1267 1500=0 1500=xFFFF +800 1500=0 1500=0 "
       "1500=0 1500=xFFFF",
       {{kStop, "+10 1500=0 1500=0" + kClose}}},
      {u"Usb2FpgaCcdA3M1",
       kUsb2Ccd,
       1,
       kPulse,
       "f:8=0 10=1 +16 30=0 16=1 +30 15=1 +48 11=1 f:0=252 f:1=0 f:2=252 f:3=2300 f:4=12 f:5=252 f:6=252 f:7=2300 "
       "f:9=1 +10 f:9=0 f:8=1 +50 stream=3",
       {{expose(20000), "64=x3000 f:0=252 f:1=0 f:9=1 +10 f:9=0"}, {kStop, "0=3" + kClose}}},
  };
}

TEST(Sequences, ReachTheSensorsInTheirOrderAndWithTheirPauses) {
  for (const auto& cameras : {fpga_cameras(), usb2_direct_cameras(), usb3_direct_cameras(), ccd_cameras()}) {
    for (const Camera& c : cameras) {
      SCOPED_TRACE(platform::to_utf8(c.model));
      TestCamera camera(c.model);
      PLHlperBase& helper = *camera.helper;
      const auto sent = [&] { return lines_of(camera.sim->take_trace(), c.bus); };
      ASSERT_TRUE(helper.Open());
      const std::string opened = sent();
      EXPECT_EQ(c.open.empty() ? "" : opened, lines_of(c.open)) << "open";
      helper.put_AutoExpoEnable(false);
      helper.put_ExpoTime(10000);
      sent();
      ASSERT_TRUE(helper.StartSensor(c.index));
      const std::string started = sent();
      EXPECT_EQ(c.start.empty() ? "" : started, lines_of(c.start)) << "start";
      helper.StartPipeline();
      helper.usb().WriteControl(3);
      sent();
      for (const Step& step : c.steps) {
        step.action(camera);
        EXPECT_EQ(sent(), lines_of(step.sent)) << "step " << &step - c.steps.data();
      }
    }
  }
}

}  // namespace
