// How the controller scans the glass.
#pragma once
#include "common/types.h"

extern u16 controller_data_mode;  // the kind of data that it answers with
extern u8 mode_word_flag;         // the host's own one

void forget_controller_mode();  // the controller begins anew
void tulvo_mode_update();
bool tulvo_mode_write(bool is_capturing, u32 more = 0);
