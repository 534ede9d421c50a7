// Notifies other devices and the host of changes in the optical core.
#pragma once
#include <initializer_list>

#include "common/types.h"

extern void (*optical_override_hook)(u8 value);  // the mode in which the host tests an algorithm

// Notifies optical devices once, when light is available.
void optical_light_has_come(std::initializer_list<u8> devices);

// Sends report 0x43: the running algorithms and their modes.
void optical_mode_report();
