// Controls the stream of samples from the always-on processor.
#pragma once
#include "common/types.h"

void accel_svc_config(u32 period, u8 option);  // period in microseconds; 0 stops the stream
