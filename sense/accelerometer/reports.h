// Reports about the accelerometer's stream for the host, sent on request.
#pragma once
#include "common/link/packet.h"
#include "common/saturating.h"
#include "sense/accelerometer/accelerometer.h"
#include "sense/accelerometer/motion.h"

struct accel_svc_statistics {
  // Failed attempts to send a setting to the always-on processor, one counter for each setting: the period of the
  // samples, the latency, and whether algorithms run.
  SaturatingCounter retries[3];
  // missed_by_number: counts gaps of 1 or 2 missed samples, of 3 or 4, ...
  SaturatingCounter gaps, missed, missed_by_number[5], overflows;
  SaturatingCounter max_waiting, unknown_commands, silences, unknown_events;
  u8 latest_unknown_events[4];            // the newest first
  u16 max_gaps, max_missed, reserved[2];  // highest numbers within one second
};
static_assert(sizeof(accel_svc_statistics) == 72);
extern accel_svc_statistics accel_svc_stats;
// Makes `accel_svc_stats` readable for the host. Each generation of chips defines this function, since the format of
// the report differs.
void accel_register_statistics();

// Reports 0x41 and 0x42 belong to the optical device, which defines the functions that send them.
void accel_report_sample(const accel_sample& sample, const Packet& message);  // sends report 0x41
struct AccelVarianceWindow {
  bool is_new;  // whether accel_motion::axes has new values
  u32 samples, magnitudes;
};
void accel_report_motion(const accel_motion& motion, const AccelVarianceWindow& window);  // sends report 0x42

// Sends report 0x45 (the enabled clients) or 0x46 (the clients with requests).
void accel_send_client_report(u32 report, u32 clients);

// The host enables these reports through the heart-rate device.
extern u8 accel_reports_enabled_clients, accel_reports_requests;
