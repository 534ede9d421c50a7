// The hardware of the link to the built-in panel
#pragma once
#include "display/nub/root_nub.h"

class VelkoPYXSynopsysMIPIDSIRootNub : public PYXAVRootNub {
  KIT_CLASS(VelkoPYXSynopsysMIPIDSIRootNub, PYXAVRootNub);

 public:
  constexpr VelkoPYXSynopsysMIPIDSIRootNub() = default;

  bool start(ZLKService* provider) override;

  // The device handles are available after `start`.
  KSQ_dev_handle& getHostDevice() const;
  KSQ_dev_handle& getWrapperDevice() const;
  KSQ_dev_handle& getSWMPRDevice() const;

  u32 getInterruptLine() const override;
  u32 getSWMPRInterruptLine() const;
  u32 getHostPhysicalBase() const { return host_address_; }  // bus address of the link's registers
  u32 getWrapperPhysicalBase() const { return wrapper_address_; }
  u32 getHardwareVersion() const { return 3; }

 private:
  u32 host_address_ = 0, wrapper_address_ = 0;
};
