// The timer of the watchdogs in the sensing firmware. It interrupts ten times a second. The interrupt line stays active
// until the firmware acknowledges it.
#pragma once
#include "soc/alarm.h"
#include "soc/storage.h"

namespace soc {

class WatchdogTimer : public RegisterStorage {
 public:
  WatchdogTimer(ChipInterface& chip, u32 line) : chip_(chip), line_(line) {}

  void write(u64 offset, int width, u64 value) override {
    RegisterStorage::write(offset, width, value);
    if (offset == kAcknowledgeRegister) chip_.set_interrupt_line(line_, false);
    if (offset == kControlRegister && value & kEnabledBit && !tick_.is_set()) tick_.set(kPeriod);
  }

 private:
  static constexpr u64 kControlRegister = 0, kAcknowledgeRegister = 4, kEnabledBit = 1 << 16;
  static constexpr Time kPeriod = 100 * kMillisecond;

  ChipInterface& chip_;
  const u32 line_;
  Alarm tick_{chip_, [this] {
                if (!(get(kControlRegister) & kEnabledBit)) return;
                chip_.set_interrupt_line(line_, true);
                tick_.set(kPeriod);
              }};
};

}  // namespace soc
