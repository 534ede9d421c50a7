// All that the firmware knows about the touched glass, from one frame to the next.
#pragma once
#include "sense/touch/contacts/kernel.h"
#include "sense/touch/gestures/gestures.h"
#include "sense/touch/raw/device/cover.h"
#include "sense/touch/raw/glass/glass_images.h"
#include "sense/touch/screening/large_object.h"
#include "sense/touch/screening/screening.h"

struct TouchDeviceState {
  TouchContacts& contacts() { return memory.record.contacts; }
  void reset();           // with what the glass measures at rest
  void reset_contacts();  // and what follows from them

  TouchParameters parameters = {};
  ModelMatrices matrices = {};
  TouchGrid grid = {};
  GlassImages images{parameters, matrices};
  TouchMemory<10> memory = {};
  Screening screening = {};
  Gestures gestures = {};
  LargeObject large_object = {};
  Cover cover = {};
  u32 stages = 0;  // of the last frame; bits of TouchStages
};
extern TouchDeviceState touch_state;
