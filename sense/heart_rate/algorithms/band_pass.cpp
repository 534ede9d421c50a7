// Connects the band-pass stream to the optical software in sense/optical. The host receives the stream when there was
// no heart rate for a while.
#include "sense/heart_rate/streams/band_pass.h"

#include <new>
#include <utility>

#include "sense/heart_rate/algorithms/lights.h"
#include "sense/heart_rate/algorithms/settings.h"
#include "sense/heart_rate/device/mode.h"
#include "sense/heart_rate/device/statistics.h"
#include "sense/heart_rate/memory/alg_arena.h"
#include "sense/heart_rate/results/sample_bins.h"

namespace {
#pragma pack(push, 1)
struct BandPassReport {
  u8 id = 0x98;
  u16 sequence;
  u8 tag;
  BandPassBlock block;
};
static_assert(sizeof(BandPassReport) == 657);
#pragma pack(pop)

AlgorithmRun band_pass_run(kOutcomeSpotMeasurement, true);

// The samples since the start, or since gain control has changed the LEDs. Samples before and after such a change
// cannot be compared.
struct StreamSegment {
  u32 rate = 0;
  BandPassStream* stream = nullptr;  // stored in the arena; null: the stream does not support this rate
  SampleBins<BandPassSample::kChannelCount> bins;
  BandPassSample last_sample{};
  bool has_last = false;
  u16 last_number = 0;
  bool was_clipped[BandPassSample::kChannelCount] = {};
};
StreamSegment segment;
bool is_over;  // the next sample begins a new StreamSegment

u32 band_pass_configure(optical_alg_requirement* needs, u8) {
  agc_client_enable(kAgcBandPassClient, 1);
  *needs = {.accelerometer_period = 10'000, .requests = kBandPassLights.measurement_requests()};
  return 0;
}

u32 band_pass_start() {
  if (!band_pass_run.start()) return 2;
  alg_arena_reset();
  segment = {};
  is_over = true;
  return 0;
}

u32 band_pass_stop() {
  if (!band_pass_run.stop()) return 1;
  segment = {};
  alg_arena_reset();
  agc_client_enable(kAgcBandPassClient, 0);
  return 0;
}

void band_pass_reset_state(const AlgorithmInput& input) {
  const u32 rate = kBandPassLights.rate(input);
  heart_rate_statistics.rate_changes += rate != segment.rate;
  alg_arena_reset();
  // Frames that the host replays can have any rate.
  void* const place = BandPassStream::supports(rate) ? alg_arena_alloc(sizeof(BandPassStream)) : nullptr;
  segment = {.rate = rate, .stream = place ? new (place) BandPassStream(rate) : nullptr};
}

void count_second_of_streaming() {
  if (segment.rate == BandPassStream::kMinSampleRate) heart_rate_statistics.milliseconds_at_64 += 1000;
  if (segment.rate == BandPassStream::kMaxSampleRate) heart_rate_statistics.milliseconds_at_256 += 1000;
}

void add(const BandPassSample& sample, u64 time) {
  auto& bins = segment.bins;
  if (bins.count_frame(segment.rate) && heart_rate_diagnostics[kInvalidSampleCountRecords]) {
    std::array<u16, 4> clipped{};
    if (kBandPassLights.reports_clipped)  // the record contains the number for each light twice
      for (u32 i = 0; i < clipped.size(); ++i) clipped[i] = bins.invalid_sample_count(i / 2);
    send_invalid_sample_counts(time, clipped, bins.missing_sample_count(), bins.flags());
  }
  BandPassReport report;
  if (!segment.stream->add(sample, time, bins.flags(), &report.block)) return;
  count_second_of_streaming();
  telurix_send(report);
}

// Missing and flagged samples are replaced by the previous one.
void process_samples(const AlgorithmInput& input) {
  auto& [rate, stream, bins, last_sample, has_last, last_number, was_clipped] = segment;
  const u16 number = static_cast<u16>(input.head.number), jump = static_cast<u16>(number - last_number);
  const u32 missing = has_last && jump ? std::min<u32>(jump - 1, rate) : 0;
  last_number = number;
  heart_rate_statistics.missing_samples += missing;
  if (input.status() & kFrameRestarted) agc_client_enable(kAgcBandPassClient, 1);

  BandPassSample sample{};
  bool is_flagged = false;
  for (u32 i = 0; i < BandPassSample::kChannelCount; ++i) {
    const ChannelLightLevels light = read_channel_light_levels(input, kBandPassLights.channels[i]);
    sample.light[i] = light.dark - light.lit;  // blood absorbs light, so beats become maxima
    is_flagged |= light.flags != 0;
    const bool is_clipped = (light.flags & kSampleClipped) != 0;
    bins.add_invalid_samples(i, is_clipped + (std::exchange(was_clipped[i], is_clipped) ? missing : 0));
  }
  if (input.motion.size() > 1) {
    const MotionSample& motion = input.motion[1];
    is_flagged |= kBandPassLights.doubtful_is_missing && motion.status != kMotionValid;
    sample.motion[0] = motion.x;
    sample.motion[1] = motion.y;
    sample.motion[2] = motion.z;
  }
  if (!has_last) last_sample = sample;
  has_last = true;
  for (u32 i = 0; i < missing; ++i) {
    bins.add_missing_sample();
    add(last_sample, input.head.time);
  }
  if (!is_flagged)
    last_sample = sample;
  else if (kBandPassLights.doubtful_is_missing)
    bins.add_missing_sample();
  add(last_sample, input.head.time);
}

u32 band_pass_process(const AlgorithmInput& input) {
  if (const auto refused = band_pass_run.check_frame(input, heart_rate_diagnostics[kSkippedFrameRecords]))
    return *refused;
  const bool is_skipped = kBandPassLights.are_settling(input);
  if (heart_rate_diagnostics[kChannelRecords])
    send_channel_record(input, kBandPassLights.recorded, is_skipped);
  if (!is_skipped) {
    if (is_over) band_pass_reset_state(input);
    if (segment.stream && input.status() & kFrameHasMotion) process_samples(input);
  }
  is_over = is_skipped;
  return kProcessed;
}
}  // namespace

constinit optical_alg_desc band_pass{.alg_id = kBandPass,
                                     .process = band_pass_process,
                                     .configure = band_pass_configure,
                                     .start = band_pass_start,
                                     .stop = band_pass_stop};
