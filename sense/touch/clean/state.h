// The touch state that is kept from one frame to the next.
#pragma once
#include "sense/touch/clean/glass.h"
#include "sense/touch/contacts/kernel.h"
#include "sense/touch/screening/large_object.h"
#include "sense/touch/screening/screening.h"

struct CleanTouchState {
  TouchContacts& contacts() { return memory.record.contacts; }
  void tulvo_geometry_init();

  CleanGlassGeometry geometry = {};
  TouchGrid grid = {};
  ContactSearchState<9> memory = {};
  ContactScreening screening = {};
  LargeObject large_object = {};
  u32 stages = 0;  // stages of the last frame; see ScreeningStages
};
extern CleanTouchState touch_state;

// In the gesture mode, the host is notified about a large object once, and then not again until it is gone.
struct LargeObjectLatch {
  u8 is_armed = 0, is_reported = 0, is_on_glass = 0;
};
extern LargeObjectLatch touch_latch;
