// What the host hears of the accelerometer's stream, if it wants to.
#pragma once
#include "common/link/packet.h"
#include "common/saturating.h"
#include "sense/accelerometer/accelerometer.h"
#include "sense/accelerometer/motion.h"

struct accel_svc_statistics {
  Saturating retries[3];  // to tell the period, the latency and that algorithms run
  Saturating gaps, missed, missed_by_number[5], overflows;  // 1 or 2 samples, 3 or 4, ...
  Saturating most_waiting, unknown_commands, silences, unknown_events;
  u8 latest_unknown_events[4];              // the newest first
  u16 most_gaps, most_missed, reserved[2];  // in a second
};
static_assert(sizeof(accel_svc_statistics) == 72);
extern accel_svc_statistics accel_svc_stats;

// The optical device sends these two.
void accel_report_sample(const accel_sample& sample, const Packet& message);  // 0x41
struct AccelWindow {
  bool is_new;  // the axes' variances are
  u32 samples, magnitudes;
};
void accel_report_motion(const accel_motion& motion, const AccelWindow& window);  // 0x42

void accel_report_clients(u32 report, u32 clients);  // 0x45: enabled ones, 0x46: those with requests

// The heart-rate device switches these on.
extern u8 accel_reports_enabled_clients, accel_reports_requests;
