// Messages between services of the always-on processor and the sensing coprocessor. Times are in microseconds.
#pragma once
#include "common/types.h"

// Service "cvl_detent": commands for the steps of the rotary input.
enum DetentCommand : u32 { kDetentStep = 32, kGetDetentCurve = 33, kDetentStepAlias = 246 };

struct [[gnu::packed]] DetentEvent {
  u64 time;
  u32 duration;
  s16 steps;
};
static_assert(sizeof(DetentEvent) == 14);

// Strength of a click, depending on the speed in steps per second.
struct [[gnu::packed]] DetentCurve {
  float slope, base;
  u32 low, high;
};
struct [[gnu::packed]] DetentCurveSetting {
  DetentCurve curve;
  u32 channel, direction;
};
static_assert(sizeof(DetentCurveSetting) == 24);

// Service "cvl_comm": command that switches the DMA on or off.
constexpr u32 kEnableDmaCommandCode = 32;
struct [[gnu::packed]] DmaEnableRequest {
  u64 time;
  u64 unused;  // unused in a request; in the answer, the time at which the DMA was switched
  u8 on;
};
static_assert(sizeof(DmaEnableRequest) == 17);

struct DmaStatistics {
  u64 last_on, last_off;  // durations of the last periods with and without power, in microseconds
  u8 users, sensing, audio, uart;
  u32 unused;
};
static_assert(sizeof(DmaStatistics) == 24);

struct DmaPowerChange {
  u64 on;
  u64 latency;
  u64 time;
};
