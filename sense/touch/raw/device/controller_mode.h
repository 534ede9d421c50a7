// Controls how the controller scans the glass.
#pragma once
#include "common/types.h"

// The kind of data that the controller returns. Most kinds also have an area in TouchParameters; see
// tulvo_param_area().
enum ControllerDataMode : u16 {
  kChannelDataMode = 2,
  kControllerDataMode = 3,  // without an area
  kReferenceDataMode = 4,
  kPositionDataMode = 5,
  kForceDataMode = 6,
  kLastNodeDataMode = 7,
  kSecondChannelDataMode = 8
};
extern u16 controller_data_mode;  // a ControllerDataMode
extern u8 mode_word_flag;  // set by the host: adds bits 3 and 4 to the mode that the controller receives

void reset_controller_mode();  // call when the controller has restarted
void tulvo_mode_update();
bool tulvo_mode_write(bool is_capturing, u32 more = 0);
