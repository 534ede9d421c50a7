// Lets interrupt lines change randomly for some microseconds. The next event of their devices restores the right level.
#pragma once
#include <span>

#include "soc/chip.h"

template <typename Random>
void toggle_lines_randomly(soc::Chip& chip, std::span<const u32> lines, Random& random) {
  soc::Time delay = 0;
  for (u32 i = 0; i < 40; ++i) {
    const u32 line = lines[random() % lines.size()];
    for (const bool level : {true, false})
      chip.core.schedule_after(delay += 1 + random() % soc::kMicrosecond,
                               [&chip, line, level] { chip.set_interrupt_line(line, level); });
  }
}
