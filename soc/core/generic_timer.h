// The core's physical timer: its three registers, counting at a fixed rate on the core's clock.
#pragma once
#include <optional>

#include "soc/core/time.h"

namespace soc {

class GenericTimer {
 public:
  explicit GenericTimer(u64 frequency) : frequency_(frequency) {}

  u64 ticks(Time now) const;
  bool output(Time now) const { return control_ == kEnabled && ticks(now) >= compare_; }
  // When the output rises next, if it will.
  std::optional<Time> next_rise(Time now) const;

  // Registers by their encoding in a trapped access; whether it is one of the timer's.
  bool read(u64 reg, Time now, u64& result) const;
  bool write(u64 reg, Time now, u64 value);

 private:
  static constexpr u64 kEnabled = 1;  // and not masked

  u64 frequency_, control_ = 0, compare_ = 0;
};

}  // namespace soc
