// All that the firmware knows about the touched glass, from one frame to the next.
#pragma once
#include "sense/touch/clean/glass.h"
#include "sense/touch/contacts/kernel.h"
#include "sense/touch/screening/large_object.h"
#include "sense/touch/screening/screening.h"

struct CleanTouchState {
  TouchContacts& contacts() { return memory.record.contacts; }
  void tulvo_geometry_init();

  CleanGeometry geometry = {};
  TouchGrid grid = {};
  TouchMemory<9> memory = {};
  Screening screening = {};
  LargeObject large_object = {};
  u32 stages = 0;  // of the last frame; bits of TouchStages
};
extern CleanTouchState touch_state;

// The host hears of a large object once when only gestures count, and then not until it is gone.
struct TouchLatch {
  u8 is_armed = 0, was_told = 0, is_there = 0;
};
extern TouchLatch touch_latch;
