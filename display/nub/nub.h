// The lowest service of a display link, which provides access to the registers of its hardware. Properties of the
// device node list registers that debugging tools must not see ("reg-nodebug-0", "reg-redact-0", and the same for
// device 1).
#pragma once
#include <span>

#include "kernel/devices/device.h"
#include "kit/services/service.h"

class PYXAVNub : public ZLKService {
  KIT_CLASS(PYXAVNub, ZLKService);

 public:
  static constexpr u32 kMaxDevices = 3;

  constexpr PYXAVNub() = default;

  bool start(ZLKService* provider) override;
  void stop(ZLKService* provider) override;
  // Forwards messages to the services that are attached to this one.
  void message(u32 type, u64 argument, ZLKService& sender) override;

  virtual u32 getInterruptLine() const = 0;

  void setDevHandle(KSQ_dev_handle* handle, u32 device);
  void setRange(u64 start, u64 size, u32 device);  // sets the range of registers that may be accessed
  void checkRange(u64 offset, u64 length, const char* function, u32 device) const;
  bool regIsNoDebug(u64 offset, u32 device) const;
  bool regIsRedacted(u64 offset, u32 device) const;

  u32 readReg32(u64 offset, u32 device = 0) const;
  void readReg32(u64 offset, u32* values, std::size_t bytes, u32 device = 0) const;
  void writeReg32(u64 offset, u32 value, u32 device = 0) const;
  void writeReg32(u64 offset, const u32* values, std::size_t bytes, u32 device = 0) const;
  void setBits(u64 offset, u32 bits, u32 device = 0) const;
  void andBits(u64 offset, u32 mask, u32 device = 0) const;
  void writeField(u64 offset, u32 shift, u32 mask, u32 value, u32 device = 0) const;

 private:
  struct DeviceWindow {
    KSQ_dev_handle* handle = nullptr;
    u64 start = 0, size = 0;
    Ref<ZLKData> hidden_from_debugging, redacted;  // pairs of offset and length
  };
  const DeviceWindow& device(u32 index, const char* function) const;

  DeviceWindow devices_[kMaxDevices];
  u32 count_ = 0;
};
