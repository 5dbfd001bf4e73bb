// The hooks of a sensor program, in the order in which the library calls them. Whoever adds a sensor answers those that
// differ; camlib/models/sensor.h puts the rest of the camera below it. The groups of similar cameras (direct_cmos.h,
// fpga_camera.h, the folders' group.h and ccd.h) answer most of them, and ask their sensors for less.
//
// Times are in microseconds, gains in percent. The order is that of a first start; settings come again whenever they
// change, from any thread. SetExposureTime, SetGain and WriteLineTiming come one at a time: they must not call what
// sends them (PLHlperBase::SendExposure, SendGain, SetSpeed). Before the first start there is no device: what is
// written then goes nowhere, and comes again.
#pragma once
#include <cstdint>

#include "camera/geometry.h"
#include "platform/types.h"

struct CameraBuffer;
struct GrabPacket;
namespace platform {
class Event;
}

class SensorProgram {
 public:
  // ---- The device is opened
  virtual bool AfterOpen() { return true; }  // is the sensor's side ready? Under the transport's lock.
  virtual HRESULT SetTecTarget(int /*tenths*/) { return E_NOTIMPL; }
  virtual HRESULT SetFan(uint16_t /*speed*/) { return E_NOTIMPL; }
  virtual HRESULT SetTec(bool /*on*/) { return E_NOTIMPL; }

  // ---- The stream starts
  // Everything until the sensor sends pictures of this size; false: it doesn't answer. Every sensor has it.
  virtual bool StartSensor(uint32_t /*index*/) { return false; }
  virtual void SetExposureTime(uint32_t /*time*/) {}  // every sensor
  virtual void SetGain(uint16_t /*percent*/) {}       // every sensor
  // The gain's code for the sensor, where its steps are coarser than a percent.
  virtual uint16_t GainCode(uint16_t percent) const { return percent; }
  virtual HRESULT SetBlackLevel(uint32_t /*level*/) { return E_NOTIMPL; }  // no model has it
  virtual void RestartStream() {}                                          // on the grab thread, as what follows

  // ---- Each frame
  virtual RawRect NormalizeRoi(const RawRect& /*wanted*/) const { return RawRect{}; }  // what is sent for it
  virtual void WriteRoi(const RawRect& /*window*/) {}  // after a change; all 0: the full frame
  // One frame into slot, whose high_depth and transferred are set; fills data and bytes. still: not for the live
  // picture. Mostly that of PLHlperBase, which reads packets as the record says.
  virtual int GrabFrame(CameraBuffer& /*slot*/, uint32_t /*index*/, platform::Event* /*stop*/, bool /*still*/) {
    return 0;
  }
  virtual int GetFieldCount() const { return 1; }  // also how often a frame may start over within one GrabFrame
  // Takes a packet into the frame; false: it has the wrong length, the frame starts over. Mostly that of CEzusb.
  virtual bool OnGrabPacket(const GrabPacket& /*packet*/) { return false; }

  // ---- Settings change
  virtual void SetSpeed(uint16_t /*level*/, bool /*force*/) {}  // mostly that of PLHlperBase, with:
  virtual void WriteLineTiming(uint16_t /*level*/) {}           // of a speed level
  virtual void RewriteMode() {}  // of a smaller size, which is binned or skipped from now on
  virtual void SetSensorBitDepth(bool /*high*/) {}
  virtual HRESULT SetConversionGain(bool /*high*/) { return E_NOTIMPL; }  // no model has it
  virtual void OnRoiSet() {}                                              // WriteRoi follows with the next frame
  virtual HRESULT put_RoiMode(int /*on*/, int /*x*/, int /*y*/) { return E_NOTIMPL; }
  virtual HRESULT get_RoiMode(int* /*on*/, int* /*x*/, int* /*y*/) { return E_NOTIMPL; }
  virtual void ApplyTriggerMode() {}                                     // while streaming
  virtual HRESULT SoftTrigger(uint16_t /*count*/) { return E_NOTIMPL; }  // 0 cancels, 0xFFFF goes on

  // ---- A still of another size, while no live frame is read
  virtual void SwitchResolution(uint32_t /*index*/, bool /*entering_still*/) {}

  // ---- Readings and errors, from any thread
  virtual HRESULT GetTemperature(int16_t* /*tenths*/) { return E_NOTIMPL; }
  virtual HRESULT get_FpgaVersion(char /*version*/[16]) { return E_NOTIMPL; }
  virtual void RecoverFromError(int /*code*/) {}

  // ---- The stream ends
  virtual void StopSensor() {}  // and closes the transport. Every sensor has it.

 protected:
  ~SensorProgram() = default;
};
