// The touch state that is kept from one frame to the next.
#pragma once
#include "sense/touch/contacts/kernel.h"
#include "sense/touch/gestures/gestures.h"
#include "sense/touch/raw/device/cover.h"
#include "sense/touch/raw/glass/glass_images.h"
#include "sense/touch/screening/large_object.h"
#include "sense/touch/screening/screening.h"

struct TouchDeviceState {
  TouchContacts& contacts() { return memory.record.contacts; }
  void reset();           // also resets the baseline (the values of the untouched glass)
  void reset_contacts();  // also resets everything that is calculated from the contacts

  TouchParameters parameters = {};
  TouchModelMatrices matrices = {};
  TouchGrid grid = {};
  GlassImages images{parameters, matrices};
  ContactSearchState<10> memory = {};
  ContactScreening screening = {};
  GestureRecogniser gestures = {};
  LargeObject large_object = {};
  CoverDetector cover = {};
  u32 stages = 0;  // stages of the last frame; see ScreeningStages
};
extern TouchDeviceState touch_state;
