// The delayed start of vertex and pixel work. Until the work begins, the firmware can query this start through the kick
// register, or cancel it by writing the register that selects the work's buffer.
#pragma once
#include "soc/alarm.h"
#include "soc/storage.h"

namespace soc {

class GpuDelayedStart : public Alarm {
 public:
  GpuDelayedStart(ChipInterface& chip, RegisterStorage& registers, u64 kick, u64 buffer,
                  std::function<void()> begin)
      : Alarm(chip, std::move(begin)), registers_(registers), kick_(kick), buffer_(buffer) {}

  // Handles the register writes by which the firmware queries or cancels the start. Returns false for all other writes.
  bool handle_write(u64 offset, u64 value) {
    constexpr u32 kQuery = 2, kHasBegun = 1 << 17, kWithdrawn = 1 << 16;
    if (offset == kick_ && value & kQuery) {
      registers_.set(kick_, is_set() ? 0 : kHasBegun);
      return true;
    }
    if (offset != buffer_) return false;
    if (is_set()) registers_.set(buffer_, (value & 0xFF) | kWithdrawn);
    cancel();
    return true;
  }

 private:
  RegisterStorage& registers_;
  const u64 kick_, buffer_;
};

}  // namespace soc
