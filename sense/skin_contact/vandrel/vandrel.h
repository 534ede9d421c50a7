// What the host sets of the slow measurements, and the algorithms in the optical table go by.
#pragma once
// needs: sense/skin_contact/vandrel/vandrel_scheduler.cpp
#include "sense/skin_contact/vandrel/wrist_rest.h"

struct VandrelSettings {
  static constexpr u64 kHour = 86'400'000'000;  // ticks

  u8 report_tag = 0;
  u8 reports_samples = 0, reports_frames = 0, reports_motion = 0;
  struct {
    u8 on = 0, delay = 0;  // seconds
  } auto_start;
  u64 auto_start_reference = 0;
  struct {
    u64 start_delay = 0, after_last_but_one = kHour, after_anchor = kHour / 2;  // ticks
  } spacing;
  struct {
    u64 last = 0, last_but_one = 0, anchor = 0;
  } episodes;  // when they were
  RestLimits limits;
};
extern VandrelSettings vandrel_settings;

// An episode of 20 s or so is measured when the wrist rests, and not too soon after others.
enum VandrelMode : u8 { kVandrelRests, kVandrelMeasures, kVandrelEpisodes };
u8 vandrel_mode();

u32 vandrel_report_send(const void* report, u32 length);
bool vandrel_episode_send(const void* report, u32 length);  // the host must not miss that one began or ended
u32 vandrel_diag_send(u32 kind, u64 time, const void* data, u32 length);
void vandrel_report_motion(const WristRest& rest);

bool vandrel_window_is_complete();  // of the measurement

struct optical_alg_desc;
extern optical_alg_desc vandrel_measurement, vandrel_rest, vandrel_scheduler;
