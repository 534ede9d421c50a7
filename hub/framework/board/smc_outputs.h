// Two outputs of this board that the system management controller drives.
#pragma once
#include "hub/framework/board/smc_keys.h"

// Switches an output on if the low byte of `value` is 1, or off if it is 0. When switching on, bit 8 of `value` sets an
// additional flag for the controller, and the higher bits are ignored. When switching off, bits 9 to 11 must be 0. The
// completion is also called if the output or value does not exist. Without a completion, the write is repeated until
// the controller has accepted it.
void HMX_board_smc_gpio_write(u32 selector, u32 value, SMCKeyRequest::Completion completion, void* context);
