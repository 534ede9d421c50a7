// Controls how the controller scans the glass.
#pragma once
#include "common/types.h"

extern u16 controller_data_mode;  // the kind of data that the controller returns
extern u8 mode_word_flag;  // set by the host: adds bits 3 and 4 to the mode that the controller receives

void reset_controller_mode();  // call when the controller has restarted
void tulvo_mode_update();
bool tulvo_mode_write(bool is_capturing, u32 more = 0);
