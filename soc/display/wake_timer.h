// Model of the timer that wakes the display's coprocessor at a given time.
#pragma once
#include "soc/alarm.h"
#include "soc/storage.h"

namespace soc {

class WakeTimer : public RegisterStorage {
 public:
  WakeTimer(ChipInterface& chip, std::function<void()> wake)
      : chip_(chip), alarm_(chip, [this, wake = std::move(wake)] {
          ++wake_ups;
          wake();
        }) {}

  void write(u64 offset, int width, u64 value) override {
    constexpr u64 kControl = 8, kArmed = 1;
    RegisterStorage::write(offset, width, value);
    if (offset != kControl) return;
    alarm_.cancel();
    const u64 time = get(4) << 32 | get(0), now = chip_.ticks();
    // A time in the past never comes. The firmware must not set one, since the coprocessor would not wake up.
    if (value & kArmed && time > now) alarm_.set((time - now) * kMicrosecond / 24);
  }

  u32 wake_ups = 0;

 private:
  ChipInterface& chip_;
  Alarm alarm_;
};

}  // namespace soc
