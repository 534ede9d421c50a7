#include "sense/touch/raw/device/state.h"

#include "sense/touch/raw/device/configuration.h"

TouchDeviceState touch_state;

void TouchDeviceState::reset() {
  images.reset(grid.rows, grid.columns, common_mode_pattern(grid.rows));
  reset_contacts();
}

void TouchDeviceState::reset_contacts() {
  tulvo_state_reset(memory);
  for (PalmRecord& palm : contacts().screening.palms) palm.min_border_difference = 0x7FFFFFFF;
  TouchKindEstimator::tulvo_class_estimate_reset(contacts().screening.estimate);
  screening.reset();
  gestures.tulvo_gesture_clear(contacts());
  large_object = {};
  cover.reset();
}
