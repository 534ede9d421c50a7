// What the two kinds of glass do their own way: an image has the folder of one of them, `raw` or `clean`.
#pragma once
#include "common/saturating.h"
#include "kernel/scheduler/lock.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/touch/device/settings.h"

// Begins anew with the glass that the controller tells of. False: it is not usable.
bool read_out_glass();
void tulvo_frame_process(std::span<const u8> packet, u32 flags);  // with which its reports are sent
void do_host_jobs();

void has_changed_mode(TouchMode mode);  // before the next frame
void has_changed_settings();

// The touch thread has it while it works; whoever else changes what touches are computed with, too.
extern _ksq_lock touch_state_lock;

struct TouchThread {
  u32 stack_size = 7168, priority = 15;
};
extern const TouchThread kTouchThread;

extern const hid_device kTouchDevice;
// For the host: what has happened to frames and on the link.
std::span<Saturating> touch_statistics();  // the first one counts how often the controller had to be reset
std::span<Saturating> link_statistics();
