// The memory that the host shares with the firmware.
#pragma once
#include "gpu/protocol/init_data.h"

extern GpuInitData kpqInitData;  // a copy of the host's

void kpqInitDataFromHost();  // waits for the host's message; whatever is wrong with it stops the image
