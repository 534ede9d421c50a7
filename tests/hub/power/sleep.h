#pragma once
#include "common/types.h"

// A command of the played services: so many reports, one every 10 ms, beginning then.
constexpr u32 kPublish = 32;
// Starts or stops a client of the DRAM, and answers how often it was called: u32 on.
constexpr u32 kUseDram = 33;
struct Publication {
  u32 count, flags;
};
