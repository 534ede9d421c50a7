// The second sensing coprocessor is on while somebody needs it. It tells its version, and a crash of it is ours, too.
#pragma once
#include "common/types.h"

void coprocessor_hold();     // it is up when this returns, or the image stops
void coprocessor_release();  // the last one switches it off

// What each generation's chip has for it.
void power_coprocessor(bool on);
u32 coprocessor_line();  // interrupts while it has words for us
