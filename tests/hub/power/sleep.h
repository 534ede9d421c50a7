#pragma once
#include "common/types.h"

// Command of the test services: publishes a number of reports, one every 10 ms, starting after 10 ms.
constexpr u32 kPublish = 32;
// Command with a u32 as payload: 1 starts and 0 stops a client of the DRAM, whose callback the hub then calls regularly
// (see hub/framework/dram/client.h). Returns how often the callback was called.
constexpr u32 kUseDram = 33;
struct Publication {
  u32 count, flags;
};
