#include "camlib/models/usb3sony/group.h"

#include <cstdio>

bool CUsb3SonyGroup::AfterOpen() {
  const uint64_t start = NowMs();
  do {
    uint16_t identity = 0;
    if (bFX3ReadSonyI2C(0xFFFF, &identity) && identity == identity_) return true;
    Pause(30);
  } while (NowMs() - start <= 2000);
  return false;
}

HRESULT CUsb3SonyGroup::get_FpgaVersion(char version[16]) {
  if (!Open()) return E_UNEXPECTED;
  uint16_t number = 0;
  if (!bFX3ReadSonyI2C(0xFEFF, &number)) return E_FAIL;
  snprintf(version, 16, "%d.%d", number >> 8, number & 0xFF);
  return S_OK;
}

void CUsb3SonyGroup::SetSensorBitDepth(bool high) {
  bFX2WriteFPGAV2(0x0200, high);
  SetSpeed(speed(), true);
}

void CUsb3SonyGroup::WritePage(uint8_t page, uint8_t reg, uint8_t value) {
  bFX2WriteFPGAV2(0x1000 + page, static_cast<uint16_t>(reg << 8 | value));
}
void CUsb3SonyGroup::WriteGate(uint16_t value) {
  bFX2WriteFPGAV2(0x0A00, value);
}
void CUsb3SonyGroup::WriteLine(int length) {
  line_ = length;
  bFX2WriteFPGAV2(0x8000, static_cast<uint16_t>(length));
}
void CUsb3SonyGroup::WriteFrameLength(uint32_t lines) {
  bFX2WriteFPGAV2(0x4000, static_cast<uint16_t>(lines >> 16));
  bFX2WriteFPGAV2(0x5000, static_cast<uint16_t>(lines));
}
