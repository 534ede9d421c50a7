// The functions that differ between the two kinds of glass. An image contains one of the folders sense/touch/raw and
// sense/touch/clean, which define them.
#pragma once
#include "common/saturating.h"
#include "kernel/scheduler/lock.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/touch/device/settings.h"

// Reads the controller's description of the glass, and resets the touch state. Returns false if the glass is not
// usable.
bool initialise_glass();
// Handles a frame of the touch controller, and sends the resulting reports to the host with `flags` (comm_send_flags).
void tulvo_frame_process(std::span<const u8> packet, u32 flags);
void run_jobs_requested_by_host();

// Call before the next frame. `before` is the previous value of touch_settings.mode.
void on_mode_changed(const ModeRecord& before);
void on_settings_changed();

// Protects the data that contacts are calculated with. The touch thread holds the lock while it works.
extern _ksq_lock touch_state_lock;

struct TouchThreadConfig {
  u32 stack_size = 7168, priority = 15;
};
extern const TouchThreadConfig kTouchThread;

extern const hid_device kTouchDevice;
// Statistics for the host about frames and about the link.
std::span<SaturatingCounter> touch_statistics();  // the first counter is the number of controller resets
std::span<SaturatingCounter> link_statistics();
