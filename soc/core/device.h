// Handles accesses to physical addresses that are not memory.
#pragma once
#include "common/types.h"

namespace soc {

class Device {
 public:
  virtual ~Device() = default;
  virtual u64 read(u64 offset, int width) = 0;  // `width` in bytes: 1, 2, 4 or 8
  virtual void write(u64 offset, int width, u64 value) = 0;
  virtual void power_off() {}  // called when the device has lost its power; resets its registers
};

}  // namespace soc
