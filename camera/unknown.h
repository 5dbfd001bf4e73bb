// The base of the interfaces that the camera libraries hand to their callers. Positions are the contract.
#pragma once
#include "platform/types.h"

struct IUnknown {
  virtual HRESULT QueryInterface(const Guid& iid, void** out) = 0;  // E_NOINTERFACE with null; E_POINTER
  virtual uint32_t AddRef() = 0;                                    // both answer 2 and count nothing:
  virtual uint32_t Release() = 0;                                   // the object lives until its library closes it

 protected:
  ~IUnknown() = default;
};
constexpr Guid kIidUnknown{0, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
