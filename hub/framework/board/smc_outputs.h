// Two outputs of this board that the system's management controller drives.
#pragma once
#include "hub/framework/board/smc_keys.h"

// A level of 0 or 1, with what else the controller knows of an output. The completion also hears when the board has
// no such output or the output no such value. Without one, the controller is told until it has taken it.
void HMX_board_smc_gpio_write(u32 selector, u32 value, SMCKeyRequest::Completion completion, void* context);
