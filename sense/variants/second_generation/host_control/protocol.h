// What the always-on processor is asked about the DMA controller's power.
#pragma once
#include "common/types.h"

constexpr u16 kDmaPowerCommand = 0x20, kDmaPowerAnswer = 0xA0;  // whose first word is 0 if it was granted

struct [[gnu::packed]] DmaPowerRequest {
  u32 status = 0;
  u64 time;  // microseconds
  u64 reserved = 0;
  u8 on;
};
static_assert(sizeof(DmaPowerRequest) == 21);
