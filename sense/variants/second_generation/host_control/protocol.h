// The messages to and from the always-on processor about the DMA controller's power.
#pragma once
#include "common/types.h"

// The answer's first word is 0 if the power was granted.
constexpr u16 kDmaPowerCommandType = 0x20, kDmaPowerAnswerType = 0xA0;

struct [[gnu::packed]] DmaPowerRequest {
  u32 status = 0;
  u64 time;  // in microseconds
  u64 reserved = 0;
  u8 on;
};
static_assert(sizeof(DmaPowerRequest) == 21);
