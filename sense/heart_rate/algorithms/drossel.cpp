// Connects the Drossel algorithm to the optical software in sense/optical. It sends unprocessed light and movement to
// the host, for checks and spot measurements.
#include <cstring>

#include "sense/heart_rate/algorithms/lights.h"
#include "sense/heart_rate/algorithms/settings.h"
#include "sense/heart_rate/device/mode.h"
#include "sense/heart_rate/device/statistics.h"
#include "sense/heart_rate/memory/alg_arena.h"
#include "sense/heart_rate/memory/median_ring.h"

namespace {
constexpr u32 kRowsPerReport = 16;
constexpr u16 kLowFrameRate = AlgorithmLights::kLowFrameRate,
              kHighFrameRate = AlgorithmLights::kHighFrameRate;

enum DrosselReportRowFlags : u32 {
  kFirstSampleRow = 0x002,
  kFirstChannelPairInvalid = 0x008,
  kSecondChannelPairInvalid = 0x010,
  kNoMotion = 0x020,
  kAfterGap = 0x040,
  kRestarted = 0x080,
  kMotionValuesAreRaw = 0x100,
  kMotionValuesAreMedians = 0x200,
  kMotionMediansReady = 0x400,
};

#pragma pack(push, 1)
struct DrosselReportRow {
  u32 flags;
  // The chip measures each channel twice, with and without the LED. `difference` is the first value minus the second
  // one. In the first generation, the LED is on during the second measurement, so the difference is negative; in the
  // second generation, it is on during the first one. `lower` is a reference without an LED, so its difference is 0.
  struct {
    float difference[2], second_value[2];
  } upper, lower;
  // For each axis an s32 or, if the first generation reports medians, a float. Medians are those of the latest half
  // second, so they lag behind the light by a quarter of a second.
  u32 motion[3];
};
static_assert(sizeof(DrosselReportRow) == 48);
struct DrosselReport {
  u8 id = 0x9B;
  u16 sequence;
  u8 tag;
  u8 rate_code = 1;
  u64 time;        // time of the first row
  u8 purpose;      // 2: the scheduler has started Drossel; 1: the host has, by selecting the capture mode
  u8 gains[2][4];  // for `upper` and `lower`: the gains of both channels, each with up to two photodiodes
  DrosselReportRow rows[kRowsPerReport];
};
static_assert(sizeof(DrosselReport) == 790);
#pragma pack(pop)

// Bits of the modes in FrameContext::enabled.
constexpr u32 kContinuousModeBit = 1 << kContinuousKey, kCaptureModeBit = 1 << kDrosselKey;

AlgorithmRun drossel_run(kOutcomeSpotMeasurement);
const AlgorithmLights* lights;  // selected at the start, depending on how the watch is worn

// Cleared only at the algorithm's start.
u16 rate, next_number;
AxisMedians medians;
bool has_medians;

// Also cleared whenever the front end restarts.
DrosselReport block;  // the report that is being filled
u32 rows;             // number of rows in `block`
u32 blocks;           // number of reports sent

void clear() {
  block = {};
  rows = blocks = 0;
}

u32 drossel_configure(optical_alg_requirement* needs, u8) {
  agc_client_enable(kAgcDrosselClient, 1);
  lights = &drossel_lights();
  *needs = {.accelerometer_period = 10'000, .requests = lights->measurement_requests()};
  return 0;
}

u32 drossel_start() {
  if (!drossel_run.start()) return 2;
  clear();
  rate = next_number = 0;
  alg_arena_reset();
  has_medians = medians.create();
  return 0;
}

u32 drossel_stop() {
  if (!drossel_run.stop()) return 1;
  clear();
  has_medians = false;
  alg_arena_reset();
  agc_client_enable(kAgcDrosselClient, 0);
  return 0;
}

void read_channels(const AlgorithmInput& input, DrosselReportRow& row) {
  for (u32 i = 0; i < lights->channels.size(); ++i) {
    const bool is_upper = i < 2;
    auto& half = is_upper ? row.upper : row.lower;
    const ChannelLightLevels light = read_channel_light_levels(input, lights->channels[i]);
    const float first = kLitValueIsFirst ? light.lit : light.dark,
                second = kLitValueIsFirst ? light.dark : light.lit;
    half.difference[i % 2] = first - second;
    half.second_value[i % 2] = second;
    if (light.flags) row.flags |= is_upper ? kFirstChannelPairInvalid : kSecondChannelPairInvalid;
  }
}

void read_motion(const AlgorithmInput& input, DrosselReportRow& row) {
  if (input.motion.size() < 2) {
    row.flags |= kNoMotion;
    return;
  }
  const MotionSample& motion = input.motion[1];
  if (motion.status != kMotionValid) row.flags |= kNoMotion;
  const s32 axes[] = {motion.x, motion.y, motion.z};
  if (!(input.context.enabled & kCaptureModeBit) || !has_medians) {
    row.flags |= kMotionValuesAreRaw;
    std::memcpy(row.motion, axes, sizeof axes);
    return;
  }
  row.flags |= kMotionValuesAreMedians;
  if (rows % (rate / 32) == 0)
    medians.push({static_cast<float>(axes[0]), static_cast<float>(axes[1]), static_cast<float>(axes[2])});
  if (!medians.is_full()) return;
  row.flags |= kMotionMediansReady;
  for (u32 i = 0; i < 3; ++i) {
    const float median = medians.value(i);
    if (kMustRoundFilteredMotion)
      row.motion[i] = static_cast<u32>(static_cast<s32>(median));
    else
      std::memcpy(&row.motion[i], &median, sizeof median);
  }
}

void store_channel_pair_gains(const AlgorithmInput& input, u32 half) {
  u8* gain = block.gains[half];
  for (const auto& [first, second] : lights->channels.subspan(2 * half, 2))
    for (const u16 code : {first, second}) {
      if (code == kNoSampleCode) continue;
      const OpticalSample* const sample = optical_slot_find(input, code);
      *gain++ = sample ? sample->gain : 0;
    }
}

void send_full_report(const AlgorithmInput& input) {
  for (u32 half = 0; half < std::size(block.gains); ++half) store_channel_pair_gains(input, half);
  block.purpose = input.context.enabled & kContinuousModeBit ? 2 : 1;
  block.rate_code = rate == kLowFrameRate ? 1 : 3;
  telurix_send(block);
  ++blocks;
  block = {};
  rows = 0;
}

u32 drossel_process(const AlgorithmInput& input) {
  const bool was_started = drossel_run.state() == AlgorithmRun::kStarted;
  if (const auto refused = drossel_run.check_frame(input, drossel_diagnostics[kDrosselSkippedFrameRecords]))
    return *refused;
  const u16 number = static_cast<u16>(input.head.number);
  const bool follows_gap = !was_started && number != next_number;
  next_number = static_cast<u16>(number + 1);
  const bool is_skipped = lights->are_settling(input);
  if (drossel_diagnostics[kDrosselChannelRecords]) send_channel_record(input, lights->recorded, is_skipped);
  rate = lights->rate(input);
  if (is_skipped || (rate != kLowFrameRate && rate != kHighFrameRate)) return kProcessed;

  const bool is_restarted = input.status() & kFrameRestarted;
  if (is_restarted) clear();
  DrosselReportRow row{.flags = (was_started ? u32{kFirstSampleRow} : 0) |
                                (follows_gap ? u32{kAfterGap} : 0) | (is_restarted ? u32{kRestarted} : 0)};
  read_channels(input, row);
  read_motion(input, row);
  if (rows == 0) block.time = input.head.time;
  block.rows[rows++] = row;
  if (rows == kRowsPerReport) send_full_report(input);
  return kProcessed;
}
}  // namespace

u32 drossel_elapsed_seconds() { return rate >= kRowsPerReport ? blocks / (rate / kRowsPerReport) : 0; }
void drossel_reset_elapsed_seconds() { blocks = 0; }

constinit optical_alg_desc drossel{.alg_id = kDrossel,
                                   .process = drossel_process,
                                   .configure = drossel_configure,
                                   .start = drossel_start,
                                   .stop = drossel_stop};
