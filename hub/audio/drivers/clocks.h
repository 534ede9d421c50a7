// Switching and setting the blocks of clock_table.h.
#pragma once
#include "hub/audio/drivers/clock_table.h"

// Counted: the first user switches it on, the last one off, and its domain's parents with it.
IoStatus enable(Block block, bool on);
// On in this order, off in the other; all or none of them.
IoStatus enable(std::span<const Block> blocks, bool on);

struct ClockChoice {
  Block clock, source;
  u32 frequency = 0;  // Hz; 0 if the source has a single ratio
};
IoStatus configure(const ClockChoice& setting);  // not found: no input of the clock gives that
IoStatus configure(std::span<const ClockChoice> settings);

u32 getFrequency(Block clock);  // as its register says
