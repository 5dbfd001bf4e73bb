// The classes that program the sensors. Those with "Isp" in their names leave white balance, colour matrix and tone to
// an image processor in the FPGA.
#pragma once
#include "camlib/models/usb3sony/group.h"

// The sensor of 1280 x 960 pixels. At half this size, pixels are binned or skipped.
class CUsb3Sony1M2 : public CUsb3SonyGroup {
 public:
  CUsb3Sony1M2(const MemberInfo&, const CameraOpen&, const SonyMember&);
  void StopSensor() override;

 protected:
  bool InitSensor() override;
  int LineLength(uint16_t level) const override;
  FrameTiming Expose(uint32_t time) const override;
  void WriteWindow(const RawRect&) override;
  void RewriteMode() override;
  int GrabFrame(CameraBuffer&, uint32_t index, platform::Event* stop, bool still) override;

 private:
  void WriteSkipMode(bool starting);
  std::atomic<int> width_{1280}, height_{960};  // size of the window that the sensor reads, in pixels
};

// The monochrome sensor of 1920 x 1200 pixels, which offers only one picture size. From board version 1 on, a data word
// comes before the samples of each frame, and is repeated after them.
class CUsb3Sony2M3Mono : public CUsb3SonyGroup {
 public:
  CUsb3Sony2M3Mono(const MemberInfo&, const CameraOpen&, const SonyMember&);
  void StopSensor() override;

 protected:
  bool AfterOpen() override;
  bool InitSensor() override;
  int LineLength(uint16_t level) const override;
  FrameTiming Expose(uint32_t time) const override;
  void WriteWindow(const RawRect&) override;
  int GrabFrame(CameraBuffer&, uint32_t index, platform::Event* stop, bool still) override;

 private:
  std::atomic<int> width_{1920}, height_{1200};
};

// One of two colour sensors of 1920 x 1200 pixels. This one offers only one picture size.
class CUsb3Sony2M3Alt : public CUsb3SonyGroup {
 public:
  CUsb3Sony2M3Alt(const MemberInfo&, const CameraOpen&, const SonyMember&);
  void StopSensor() override;

 protected:
  bool InitSensor() override;
  FrameTiming Expose(uint32_t time) const override;
};

// The other of two colour sensors of 1920 x 1200 pixels. This one also offers a picture of half the size.
class CUsb3Sony2M3 : public CUsb3SonyGroup {
 public:
  CUsb3Sony2M3(const MemberInfo&, const CameraOpen&, const SonyMember&);
  void StopSensor() override;
  void SwitchResolution(uint32_t index, bool entering_still) override;

 protected:
  bool AfterOpen() override;
  bool InitSensor() override;
  FrameTiming Expose(uint32_t time) const override;

 private:
  void ReinitMode();
  void Run(bool starting);
};

// The sensor of 2048 x 1536 pixels, which can also send 1920 x 1080 out of its middle.
class CUsb3Sony3M1 : public CUsb3SonyGroup {
 public:
  CUsb3Sony3M1(const MemberInfo&, const CameraOpen&, const SonyMember&);
  void StopSensor() override;

 protected:
  bool InitSensor() override;
  FrameTiming Expose(uint32_t time) const override;
  void WriteFrameLength(uint32_t lines) override;
};
class CUsb3SonyIsp3M1 : public CUsb3SonyGroup {
 public:
  CUsb3SonyIsp3M1(const MemberInfo&, const CameraOpen&, const SonyMember&);
  void StopSensor() override;

 protected:
  bool InitSensor() override;
  FrameTiming Expose(uint32_t time) const override;
  void WriteWindow(const RawRect&) override;

 private:
  std::atomic<int> height_{1536};
};

// The line lengths of the cameras that use CUsb3Sony5M0::kRev2 or kIspRev2.
inline constexpr SonySpeed kSpeeds5M0Rev2[] = {
    {{{{1320, 1840}, both(1800)}}, {{doubled(7680), doubled(3600)}}},
    {{{{920, 1200}, both(1220)}}, {{doubled(5200), doubled(2400)}}},
    {{{{660, 920}, both(900)}}, {{doubled(3840), doubled(1800)}}},
};
// The sensor of 2448 x 2048 pixels, for models with and without an image processor.
class CUsb3Sony5M0 : public CUsb3SonyGroup {
 public:
  struct Revision {
    std::span<const Reg> set_up, levels;
    int unit;                 // number of pixels that count as one in the registers of the FPGA's window
    std::array<int, 2> full;  // column and row at which the FPGA's window starts for the full picture
    std::array<int, 2> half;  // number of columns and rows that the sensor sends before the picture of half size
    double clocks;            // clocks in a microsecond
    uint16_t thermometer;     // register of the thermometer
    uint8_t pause;            // pause before a start, in milliseconds
  };
  static const Revision kMono, kRev2, kIsp, kIspRev2;

  CUsb3Sony5M0(const MemberInfo&, const CameraOpen&, const SonyMember&, const Revision&);
  void StopSensor() override;
  void SwitchResolution(uint32_t index, bool entering_still) override;
  HRESULT GetTemperature(int16_t* tenths) override;

 protected:
  bool InitSensor() override;
  FrameTiming Expose(uint32_t time) const override;
  void WriteWindow(const RawRect&) override;
  void RewriteMode() override;

 private:
  void ProgramMode();
  void Run();
  const Revision& revision_;
  std::atomic<int> height_{2048};
};

// The sensor of 3072 x 2048 pixels.
class CUsb3Sony6M3 : public CUsb3SonyGroup {
 public:
  CUsb3Sony6M3(const MemberInfo&, const CameraOpen&, const SonyMember&);
  void StopSensor() override;
  void SwitchResolution(uint32_t index, bool entering_still) override;

 protected:
  bool InitSensor() override;
  FrameTiming Expose(uint32_t time) const override;

 private:
  void Standby();
  void ProgramMode();
  void Run();
};
class CUsb3SonyIsp6M3 : public CUsb3SonyGroup {
 public:
  CUsb3SonyIsp6M3(const MemberInfo&, const CameraOpen&, const SonyMember&);
  void StopSensor() override;
  void SwitchResolution(uint32_t index, bool entering_still) override;

 protected:
  bool InitSensor() override;
  FrameTiming Expose(uint32_t time) const override;
  void WriteWindow(const RawRect&) override;

 private:
  void ReinitMode();
  void Run();
  int bayer() const { return mode() == 0 ? 4 : 2; }
  int debayer() const { return mode() == 0 ? 2 : 4; }
  std::atomic<int> height_{2048};  // height of the window that the sensor reads in mode 0
};

// The sensor of 4000 x 3000 pixels, which can also send a binned picture of 2048 x 1080.
class CUsb3Sony12M0 : public CUsb3SonyGroup {
 public:
  CUsb3Sony12M0(const MemberInfo&, const CameraOpen&, const SonyMember&);
  void StopSensor() override;
  void SwitchResolution(uint32_t index, bool entering_still) override;

 protected:
  bool InitSensor() override;
  FrameTiming Expose(uint32_t time) const override;

 private:
  void Run();
};
class CUsb3SonyIsp12M0 : public CUsb3SonyGroup {
 public:
  CUsb3SonyIsp12M0(const MemberInfo&, const CameraOpen&, const SonyMember&);
  void StopSensor() override;
  void SwitchResolution(uint32_t index, bool entering_still) override;

 protected:
  bool InitSensor() override;
  FrameTiming Expose(uint32_t time) const override;

 private:
  void ProgramMode();
};

// The sensor of 5440 x 3648 pixels, which can also send a half and a third of this size.
class CUsb3SonyIsp19M8 : public CUsb3SonyGroup {
 public:
  CUsb3SonyIsp19M8(const MemberInfo&, const CameraOpen&, const SonyMember&);
  void StopSensor() override;
  void SwitchResolution(uint32_t index, bool entering_still) override;

 protected:
  bool InitSensor() override;
  FrameTiming Expose(uint32_t time) const override;

 private:
  void ProgramMode();
  void Run();
};
