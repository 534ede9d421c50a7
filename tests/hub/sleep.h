#pragma once
#include "common/types.h"

// A command of the played services: so many reports, one every 10 ms, beginning then.
constexpr u32 kPublish = 32;
struct Publication {
  u32 count, flags;
};
