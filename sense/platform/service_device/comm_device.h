// The firmware's own device. Through it the host sets up the channel, reads statistics and reaches what the other devices
// do besides their requests.
#pragma once
#include "common/types.h"

bool start_comm_device();

// Set by images that have another coprocessor behind them. False: it does not listen.
extern bool (*crash_other_coprocessor)(u8 kind);
