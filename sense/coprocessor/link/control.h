// Switches the second sensing coprocessor on while it is needed. The coprocessor reports its version. If it crashes,
// this image stops as well.
#pragma once
#include "common/types.h"

void add_coprocessor_user();  // returns when the coprocessor is running; stops the image if it does not start
void remove_coprocessor_user();  // the last release switches the coprocessor off

// Each chip generation defines these two functions.
void power_coprocessor(bool on);
u32 coprocessor_interrupt_line();  // interrupt line that signals messages from the coprocessor
