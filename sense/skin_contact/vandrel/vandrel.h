// Settings of the host for the slow measurements.
#pragma once
// needs: sense/skin_contact/vandrel/vandrel_scheduler.cpp
#include "sense/skin_contact/vandrel/wrist_motion.h"

struct VandrelSettings {
  static constexpr u64 kTicksPerHour = 86'400'000'000;

  u8 report_tag = 0;
  u8 reports_samples = 0, reports_frames = 0, reports_motion = 0;
  struct {
    u8 on = 0, delay = 0;  // in seconds
  } auto_start;
  u64 auto_start_reference = 0;
  struct {
    u64 start_delay = 0, after_last_but_one = kTicksPerHour, after_anchor = kTicksPerHour / 2;  // in ticks
  } spacing;
  struct {
    u64 last = 0, last_but_one = 0, anchor = 0;
  } episodes;  // times of the last two episodes, and of the latest one that the host marked as an anchor
  WristMotionLimits limits;
};
extern VandrelSettings vandrel_settings;

// In the mode kVandrelMeasuringInEpisodes, the device measures for about 25 seconds at a time. Such an episode begins
// when the wrist has rested with the display up for 35 seconds, and the previous episodes are long enough ago.
//
// The device only considers episodes whose times the host has sent back with request 0x93: u8 is_anchor, u64 time. If
// the host never does that, an episode takes place every minute while the wrist rests.
//
// While the device measures, in either mode, the light for the continuous heart rate is missing. HeartRateReport::valid
// is 0 meanwhile.
enum VandrelMode : u8 { kVandrelIdle, kVandrelMeasuringContinuously, kVandrelMeasuringInEpisodes };
u8 vandrel_mode();

u32 vandrel_report_send(const void* report, u32 length);
// Reports the beginning or the end of an episode. Returns false if there is no room for the report, which is then sent
// later.
bool vandrel_send_episode_report(const void* report, u32 length);
u32 vandrel_diag_send(u32 kind, u64 time, const void* data, u32 length);
void vandrel_report_motion(const WristMotion& wrist_motion);

// Returns whether the last VandrelMeasurementRow of the measurement has been sent.
bool vandrel_window_is_complete();

struct optical_alg_desc;
extern optical_alg_desc vandrel_measurement, vandrel_rest, vandrel_scheduler;
