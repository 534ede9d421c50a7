// The delayed start of vertex and pixel work. Until the work begins, the firmware can withdraw it: a query through the
// kick register returns that the work has not begun, and cancels its start. The firmware then writes the register that
// selects the work's buffer, and waits until the GPU has released this buffer. Work without a buffer needs no such write.
#pragma once
#include <utility>

#include "soc/alarm.h"
#include "soc/storage.h"

namespace soc {

class GpuDelayedStart : public Alarm {
 public:
  GpuDelayedStart(ChipInterface& chip, RegisterStorage& registers, u64 kick, u64 buffer,
                  std::function<void()> begin)
      : Alarm(chip, std::move(begin)), registers_(registers), kick_(kick), buffer_(buffer) {}

  // Handles the register writes by which the firmware withdraws the work. Returns false for all other writes.
  bool handle_write(u64 offset, u64 value) {
    constexpr u32 kQuery = 2, kHasBegun = 1 << 17, kIsReleased = 1 << 16;
    if (offset == kick_ && value & kQuery) {
      is_withdrawn_ = is_set();
      registers_.set(kick_, is_withdrawn_ ? 0 : kHasBegun);
      cancel();
      return true;
    }
    if (offset != buffer_) return false;
    if (std::exchange(is_withdrawn_, false)) registers_.set(buffer_, (value & 0xFF) | kIsReleased);
    return true;
  }

 private:
  RegisterStorage& registers_;
  const u64 kick_, buffer_;
  bool is_withdrawn_ = false;
};

}  // namespace soc
