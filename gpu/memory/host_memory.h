// The host's memory in the firmware's address space.
#pragma once
#include "gpu/protocol/init_data.h"

void kpqMapMemory(const GpuMemory& memory);  // or the image stops
void kpqServiceMapRequests();  // brings it up to date with what the host has given and taken since the start
