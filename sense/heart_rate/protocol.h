// The main modes of the heart-rate device (kTelurix), and its reports with results. The unit of `time` and `elapsed` is
// 1/24,000,000 s in the first generation, and 1/32768 s in the second.
//
// A mode begins some frames after its request, with report 0x43. When kContinuousMode begins, the device resets the
// host's activity data (0x88 and 0x8D), verdicts (0x9A, 0x9C and 0x9E) and test values (0x9D), so the host has to send
// these after that report.
//
// When the wearer steps into strong sunlight, and some time after the end of the sunlight, the device adjusts its LEDs.
// Each adjustment delays the next HeartRateReport by up to ten seconds. In the first generation, the measurement then
// starts again: for about 17 seconds, no heart rate is `valid`, and `confidence` is 0. If sunlight is so strong that it
// hides the pulse, no heart rate is measured for up to a minute after the end of the sunlight either. In the first
// generation, heart rates on dark skin are also not `valid` in the strongest sunlight: gain control keeps the LEDs dim
// if daylight exceeds the limit even at the lowest gain.
//
// While the wearer moves, no heart rate is `valid`. For a workout, the host has to use `confidence` instead, and to
// change these settings:
//
// - For kContinuousMode, request 0x6B {4, 4, 4} selects the filter for a pulse above 120. Without it, the second
//   generation can report the swings of a runner's arm, even with a high confidence. With it, rates with a `confidence`
//   above 40 are mostly right for a pulse up to 155, but a quicker pulse is reported as 130 to 160. After the workout,
//   0x6B {0, 4, 1} selects the usual filters again, since slow rates would often be too high. Each of these requests
//   restarts the measurement, so the next report comes five seconds later. The first generation does not need them.
// - For kBeatMode, both generations need request 0x70: see HeartBeatReport.
//
// In kContinuousMode, the device can also watch for unusual heart rates of a resting wearer:
//
// 1. The host enables this with 0x82 {1} for rates above a threshold (0x87), or with 0x94 {1} for rates below one (the
//    first value of 0x95), and allows checks with 0x98 {1}.
// 2. If such rates were repeated for at least eight of the latest ten minutes, the device measures for a minute as a
//    check. Reports 0x92 and 0x93 mark the check's start and end, and 0x9B contains the light.
//    High rates of about twice a normal rate from these ten minutes do not count, since beats may have been counted
//    twice. This can delay the check by up to ten minutes.
// 3. The host determines the heart rate from this light, and sends it within a minute after 0x93: 0x9C {u8 heart rate,
//    u64 time}, with the time in the unit of HeartRateReport::time.
// 4. The device compares this heart rate with the earlier ones, and sends report 0x94 if they match.
//
// If the host has granted time with 0x86, the device sends the filtered light (0x98) instead of heart rates after three
// minutes of walking. Only the host ends this, with 0x9A or another mode. Selecting kContinuousMode again has no effect
// while it is active, so a host whose driver has restarted has to select mode 0 first.
#pragma once
#include "common/types.h"

enum HeartRateMode : u8 {  // values for kDeviceModeReportId
  kContinuousMode = 1,     // sends a HeartRateReport every five seconds
  kBeatMode = 6,           // sends a HeartBeatReport for each beat
};

#pragma pack(push, 1)
struct HeartRateReport {
  u8 id = 0x80;
  u16 sequence;
  u64 time;      // when `heart_rate` was determined, up to five seconds before the report
  u8 tag, kind;  // kind: ArbiterResult::Kind (sense/heart_rate/results/result.h)
  u64 elapsed;   // from the start of the measurement to `time`
  // In beats per minute; unreliable unless `valid` is 1. It can be up to 20 seconds old, for example after the watch
  // was taken off. In this mode, the light is measured only eight times a second. Therefore, the second generation can
  // report rates above 160 as much lower ones, even with a high confidence. The first generation reports rates from 192
  // to 200 as 192, and higher ones as less than 70.
  // In the first generation, a pulse below 45 needs more time: the first `valid` rates of a measurement can be too high
  // (up to 50). Their `confidence` is lower than that of the following ones.
  // In the second generation, rates from the first 15 seconds after the watch was put on again can be wrong by a tenth,
  // in rare cases by half, even if they are `valid` and have a high confidence.
  u8 heart_rate;
  // No rate is valid while the wrist moves, for example during a walk.
  // `valid` can be 0 for up to a minute although the wearer rests. This happens if the most reliable heart rate of a
  // five-minute period comes from the end of the period, for example because the wearer has just sat down: the next
  // valid one comes at least 62 seconds after it. `confidence` shows whether `heart_rate` is reliable meanwhile.
  // In the second generation, rates above 130 are often not valid in the first five minutes of the measurement.
  // In the first generation, no rate is valid while kVandrel measures.
  u8 best, valid;
  u8 confidence;  // 0 to 255
  u32 flags;      // ArbiterResult::Flags
  // Standard deviation of the times between beats, in milliseconds; 0: not measured. The first generation never
  // measures it. The first value of a measurement can be hundreds of milliseconds too high. While the wearer moves, the
  // latest value at rest is repeated.
  u16 variability;
  u32 spread;  // largest variance of the wrist's acceleration within the last 15 seconds, in 1/2^24 g^2
  u8 motion_count;
  // 0 to 255. High after about two minutes without movement, even if the watch lies on a table; 0 before that and while
  // the wearer moves. To find out whether the watch is worn, use kFerrane instead.
  u8 wear_score;
};
static_assert(sizeof(HeartRateReport) == 37);

// If the heart beats more than 150 times per minute, the host receives only about every second beat. While the wearer
// runs, beats are already missing above 100, since the movement shifts them. For workouts, the host can raise this
// limit to 200 with request 0x70 {1, 200, 0} before it selects kBeatMode. About a third of a runner's beats still have
// wrong times then. The end of kContinuousMode resets the limit, so the host has to select mode 0 before this request.
//
// When the watch is taken off, no light returns any more, but the reports continue. Some of these beats are even
// confirmed. The host can recognise them by their `level` of 0.
//
// Beats can be missing for three to four seconds when the LEDs are adjusted because the wearer has stepped into strong
// sunlight. The time of the first beat after that can be wrong by a tenth of a second.
struct HeartBeatReport {
  u8 id = 0x88;
  u16 sequence;
  // When the device detected the beat, about a second after it. Beats are detected once a second, so several can have
  // the same `time`. The times between beats follow from `beat_time`.
  u64 time;
  u8 tag;
  u32 beat_time;  // since the start of the measurement, in 1/256 s
  // In 1/2^24 percent: `level` of the light that the LEDs emit, the others of the light that returns.
  u32 last_amplitude, amplitude, level, noise;
  u8 weight, is_confirmed;
};
static_assert(sizeof(HeartBeatReport) == 34);
#pragma pack(pop)
