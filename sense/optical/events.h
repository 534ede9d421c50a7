// What the optical core tells the heart-rate scheduler, and what both tell the host about algorithms.
#pragma once
#include <initializer_list>

#include "common/types.h"

// Where the scheduler wants to hear of them; null: nowhere.
struct [[gnu::packed]] OpticalEvent {
  u8 kind;  // 0: motion's state, 1: a counter, 2: unused
  u64 time;
  u32 value;
};
extern void (*optical_event_push)(const OpticalEvent* event);
void optical_event_hook_mode(u64 time, u32 value);
void optical_event_hook_1(u64 time, u32 value);
void optical_event_hook_2(u64 time, u32 value);

extern void (*optical_override_hook)(u8 value);  // the mode that the host has an algorithm tested in

// The devices that live on light learn once that there is some.
void optical_light_has_come(std::initializer_list<u8> devices);

// Which algorithms run, and in which modes: report 0x43.
void optical_mode_report();
