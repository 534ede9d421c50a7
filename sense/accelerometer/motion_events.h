// Events about the wearer's movement from the always-on processor, in addition to samples.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] MotionEvent {
  enum Kind : u8 { kMotionState = 0, kActivityCounter = 1, kUnused = 2 } kind;
  u64 time;  // in ticks
  u32 value;
};
static_assert(sizeof(MotionEvent) == 13);
extern void (*optical_event_push)(const MotionEvent& event);  // receiver of the events; null: none

void optical_event_hook_mode(u64 time, u32 value);
void optical_event_hook_1(u64 time, u32 value);
void optical_event_hook_2(u64 time, u32 value);
