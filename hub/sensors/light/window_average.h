// Averages values over a time window. Each value is valid until the next value. If there is no space for a new value,
// the oldest one is lost.
#pragma once
#include <algorithm>
#include <array>

#include "common/value_ring.h"

template <u32 count, u32 room>
class WindowAverage {
 public:
  using Values = std::array<float, count>;

  void add(const Values& what, u64 time) { entries_.push({what, time}); }

  // Returns the average over a window, and removes the stored values, except those from the end of the window or later.
  // If nothing is stored, returns the last value.
  Values pop_average(u64 start, u64 end) {
    if (entries_.is_empty()) return last_.values;
    Values sum{};
    const auto add_until = [&](u64 time) {
      const u64 from = std::max(start, last_.time);
      if (time <= from) return;
      const float part = static_cast<float>(time - from) / static_cast<float>(end - start);
      for (u32 i = 0; i < count; ++i) sum[i] += last_.values[i] * part;
    };
    for (u32 left = entries_.count(); left > 0; --left) {
      const Entry entry = entries_.pop_oldest();
      if (entry.time >= end) {
        entries_.push(entry);
        continue;
      }
      add_until(entry.time);
      last_ = entry;
    }
    add_until(end);
    return sum;
  }

 private:
  struct Entry {
    Values values{};
    u64 time = 0;
  };

  ValueRing<Entry, room> entries_;
  Entry last_;
};
