// Counters for touch frames and reports.
#pragma once
#include "common/saturating.h"

extern struct TouchLog {
  Saturating packets;
  Saturating reset_requests, failed_sends, failed_reset_requests;
  Saturating early_requests, too_long_requests, misshapen_frames;
  Saturating answers, failed_answers;  // answers to the controller when it asks whether the glass is touched
} _tulvo_log;

bool tulvo_iface_xfer(const void* report, u32 length, u32 flags);  // sends a report to the host
