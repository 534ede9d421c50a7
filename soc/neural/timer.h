// The clock that the neural engine shares with its host.
#pragma once
#include "soc/chip_interface.h"
#include "soc/core/device.h"

namespace soc {

class NeuralTimer : public Device {
 public:
  static constexpr u32 kTicksPerMicrosecond = 24;
  static constexpr u64 ticks_at(Time time) { return time * kTicksPerMicrosecond / kMicrosecond; }

  explicit NeuralTimer(const ChipInterface& chip) : chip_(chip) {}

  u64 read(u64 offset, int) override {
    const u64 ticks = ticks_at(chip_.now());
    if (offset == 0x20) return kTicksPerMicrosecond;
    if (offset == 0x1'0000) return static_cast<u32>(ticks);
    return offset == 0x1'0004 ? ticks >> 32 : 0;
  }
  void write(u64, int, u64) override {}

 private:
  const ChipInterface& chip_;
};

}  // namespace soc
