// What the optical core tells other devices and the host about algorithms.
#pragma once
#include <initializer_list>

#include "common/types.h"

extern void (*optical_override_hook)(u8 value);  // the mode that the host has an algorithm tested in

// The devices that live on light learn once that there is some.
void optical_light_has_come(std::initializer_list<u8> devices);

// Which algorithms run, and in which modes: report 0x43.
void optical_mode_report();
