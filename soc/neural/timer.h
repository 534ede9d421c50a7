// The time that the neural engine and its host share.
#pragma once
#include "soc/core/core.h"
#include "soc/core/device.h"

namespace soc {

class NeuralTimer : public Device {
 public:
  static constexpr u32 kTicksPerMicrosecond = 24;

  explicit NeuralTimer(const Core& core) : core_(core) {}

  u64 read(u64 offset, int) override {
    const u64 ticks = static_cast<u64>(core_.now()) * kTicksPerMicrosecond / kMicrosecond;
    if (offset == 0x20) return kTicksPerMicrosecond;
    if (offset == 0x1'0000) return static_cast<u32>(ticks);
    return offset == 0x1'0004 ? ticks >> 32 : 0;
  }
  void write(u64, int, u64) override {}

 private:
  const Core& core_;
};

}  // namespace soc
