// The core's physical timer: three registers, and a counter with a fixed frequency that follows the core's time.
#pragma once
#include <optional>

#include "soc/core/time.h"

namespace soc {

class GenericTimer {
 public:
  explicit GenericTimer(u64 frequency) : frequency_(frequency) {}

  u64 ticks(Time now) const;
  bool output(Time now) const { return control_ == kEnabledBit && ticks(now) >= compare_; }
  // Returns the next time at which the output rises, if any.
  std::optional<Time> next_rising_edge(Time now) const;

  // Access a register by its encoding in the syndrome. Return false if it does not belong to the timer.
  bool read(u64 reg, Time now, u64& result) const;
  bool write(u64 reg, Time now, u64 value);

 private:
  static constexpr u64 kEnabledBit = 1;  // enabled and not masked

  u64 frequency_, control_ = 0, compare_ = 0;
};

}  // namespace soc
