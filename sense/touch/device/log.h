// Counters for touch frames and reports.
#pragma once
#include <span>

#include "common/saturating.h"

extern struct TouchLog {
  SaturatingCounter packets;
  SaturatingCounter reset_requests, failed_sends, failed_reset_requests;
  SaturatingCounter early_requests, too_long_requests, misshapen_frames;
  SaturatingCounter answers,
      failed_answers;  // answers to the controller when it asks whether the glass is touched
} _tulvo_log;

bool tulvo_iface_xfer(const void* report, u32 length, u32 flags);  // sends a report to the host

// Sends the contacts of a frame to the host. If there is no room for the report, returns false and sends it later, unless
// the report of a newer frame replaces it. After the last finger was lifted, the controller may send no newer frame.
constexpr u32 kMaxContactReportSize = 704;  // in bytes
bool send_contact_report(std::span<const u8> report, u32 flags);
