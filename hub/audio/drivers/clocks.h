// Switching and setting the blocks of clock_table.h.
#pragma once
#include "hub/audio/drivers/clock_table.h"

// Counted: the first user switches it on, the last one off, and its domain's parents with it.
IoStatus enable(Block block, bool on);
// On in this order, off in the other; all or none of them.
IoStatus enable(std::span<const Block> blocks, bool on);

// For a domain that need only keep its clock; counted as well, and power holds over it.
IoStatus clockEnable(Block domain, bool on);
bool isClockOn(Block domain);  // with power or without
IoStatus reset(Block domain);  // which has power meanwhile

struct [[gnu::packed]] ClockChoice {  // without gaps: it is compared in bytes
  Block clock, source;
  u32 frequency = 0;      // Hz; 0 if the source has a single ratio
  bool is_gated = false;  // it only runs while something needs it
};
bool isValidConfig(const ClockChoice& setting);
IoStatus configure(const ClockChoice& setting);  // not found: no input of the clock gives that
IoStatus configure(std::span<const ClockChoice> settings);

// As its register says
u32 getFrequency(Block clock);
Block getSource(Block clock);  // none: of an oscillator
