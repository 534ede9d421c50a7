// Notifies other devices and the host of changes in the optical software.
#pragma once
#include <initializer_list>

#include "common/types.h"

// Called when the host tests an algorithm; `value` is the mode of the test.
extern void (*optical_override_hook)(u8 value);

// Reports to the host, only once, that these optical devices are ready.
void optical_send_ready_reports(std::initializer_list<u8> devices);

// Sends report 0x43: the running algorithms and their modes.
void optical_mode_report();
