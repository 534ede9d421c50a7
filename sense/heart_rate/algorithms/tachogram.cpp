// Connects the Tachogram to the optical software in sense/optical. It runs for spot measurements, or when the host
// selects its mode.
#include <new>
#include <optional>
#include <utility>

#include "common/numeric.h"
#include "sense/heart_rate/algorithms/lights.h"
#include "sense/heart_rate/algorithms/settings.h"
#include "sense/heart_rate/device/mode.h"
#include "sense/heart_rate/device/statistics.h"
#include "sense/heart_rate/memory/alg_arena.h"
#include "sense/platform/timebase.h"

TachogramSettings tachogram_settings;

namespace {
constexpr float kLightPerCurrent = 0.7f;  // light of an LED per unit of its current

AlgorithmRun tachogram_run(kOutcomeSpotMeasurement);

// The state between start and stop.
struct Measurement {
  Tachogram* detector = nullptr;  // stored in the arena
  std::optional<TachogramInput> last_input;
  u16 last_frame = 0;
  u64 start_time = 0, last_time = 0;
  u32 elapsed = 0;
} measurement;

// Reports to the host.

#pragma pack(push, 1)
struct TachogramReport {
  u8 id = 0x89;
  u16 sequence;
  u64 time;
  u8 tag;
  u32 elapsed;
  u8 takes_medians;
  u16 motion_count;
  s32 sums[3];
  u32 squares[3];
  s16 restart_offset;
  u16 missing, saturated;
  u8 reports_per_second;
};
static_assert(sizeof(TachogramReport) == 50);
#pragma pack(pop)

void tachogram_quality_report(const TachogramBeat& beat) {
  telurix_send(HeartBeatReport{.time = measurement.last_time,
                               .beat_time = float_to_uq_sat(8, beat.time),
                               .last_amplitude = float_to_uq_sat(24, beat.last_amplitude),
                               .amplitude = float_to_uq_sat(24, beat.amplitude),
                               .level = float_to_uq_sat(24, beat.level),
                               .noise = float_to_uq_sat(24, beat.noise),
                               .weight = static_cast<u8>(beat.weight * 255 + 0.5f),
                               .is_confirmed = beat.is_confirmed});
}

void tachogram_result_report(const TachogramResult& result) {
  measurement.elapsed = float_to_uq_sat(8, result.elapsed);
  TachogramReport report{.time = measurement.last_time,
                         .elapsed = measurement.elapsed,
                         .takes_medians = tachogram_settings.takes_medians,
                         .motion_count = result.motion_count,
                         .restart_offset = static_cast<s16>(float_to_q_sat(8, result.restart_offset)),
                         .missing = result.missing,
                         .saturated = result.saturated,
                         .reports_per_second = tachogram_settings.reports_per_second};
  for (u32 i = 0; i < 3; ++i) {
    report.sums[i] = float_to_q_sat(16, result.sums[i]);
    report.squares[i] = float_to_uq_sat(16, result.squares[i]);
  }
  telurix_send(report);
}

void tachogram_log_sink(const void* data, u32 length) {
  if (tachogram_diagnostics[kBeatLog])
    telurix_bulk_send(kTachogramRecord, measurement.start_time, data, length);
}

constexpr TachogramCallbacks kTachogramCallbacks{.on_beat = tachogram_quality_report,
                                                 .on_result = tachogram_result_report,
                                                 .on_log = tachogram_log_sink,
                                                 .is_logged = &tachogram_diagnostics[kBeatLog]};

// Callbacks for the software in sense/optical, which configures, starts and stops the algorithm and passes frames to
// it.

u32 tachogram_configure(optical_alg_requirement* needs, u8) {
  agc_client_enable(kAgcTachogramClient, 1);
  *needs = {.accelerometer_period = 10'000, .requests = kTachogramLights.measurement_requests()};
  return 0;
}

u32 tachogram_start() {
  if (!tachogram_run.start()) return 2;
  constexpr char kStartMessage[] =
      "INITIALIZED Tachogram ALGORITHM \t Serial Ver : v1.0 \t Algorithm Version : v1.01 \n";
  alg_arena_reset();
  measurement = {};
  tachogram_log_sink(kStartMessage, sizeof kStartMessage - 1);
  AxisMedians medians;
  void* const place = medians.create() ? alg_arena_alloc(sizeof(Tachogram)) : nullptr;
  if (!place) return 0;
  measurement.detector = new (place) Tachogram(tachogram_settings, kTachogramCallbacks, medians);
  measurement.detector->tachogram_timebase_restart(0);
  return 0;
}

u32 tachogram_stop() {
  if (!tachogram_run.stop()) return 1;
  measurement = {};
  alg_arena_reset();
  agc_client_enable(kAgcTachogramClient, 0);
  return 0;
}

TachogramInput tachogram_read_input(const AlgorithmInput& input) {
  TachogramInput result{.time = input.head.time};
  for (u32 i = 0; i < kTachogramChannelCount; ++i) {
    const ChannelLightLevels light = read_channel_light_levels(input, kTachogramLights.channels[i]);
    result.has_bad_sample |= (light.flags & ~kSampleClipped) != 0;
    if (light.flags & kSampleClipped) result.saturated |= static_cast<u8>(1 << i);
    result.dark[i] = light.dark;
    result.lit[i] = light.lit;
    result.drive[i] = static_cast<float>(light.current) * kLightPerCurrent;
  }
  result.lacks_motion = input.motion.size() < 2 || input.motion[1].status != kMotionValid;
  if (!result.lacks_motion) {
    const MotionSample& motion = input.motion[1];
    const s32 axes[] = {motion.x, motion.y, motion.z};
    constexpr float kUnit = 1.f / 65536;  // in g
    for (u32 i = 0; i < 3; ++i) result.acceleration[i] = static_cast<float>(axes[i]) * kUnit;
  }
  return result;
}

// Returns the difference between the numbers of this frame and of the last one that the Tachogram has used.
u16 frames_since_last_used_frame(const AlgorithmInput& input) {
  const u16 frame = static_cast<u16>(input.head.number);
  return static_cast<u16>(frame - std::exchange(measurement.last_frame, frame));
}

u32 tachogram_process(const AlgorithmInput& input) {
  measurement.elapsed = 0;
  const bool was_started = tachogram_run.state() == AlgorithmRun::kStarted;
  if (const auto refused =
          tachogram_run.check_frame(input, tachogram_diagnostics[kTachogramSkippedFrameRecords]))
    return *refused;
  auto& [detector, last_input, last_frame, start_time, last_time, elapsed] = measurement;
  if (was_started) start_time = last_time = input.head.time;
  const bool is_skipped = kTachogramLights.are_settling(input);
  if (tachogram_diagnostics[kTachogramChannelRecords])
    send_channel_record(input, kTachogramLights.channels, is_skipped);
  if (is_skipped || !detector || !(input.status() & kFrameHasMotion)) return kProcessed;

  const bool is_slow = kTachogramLights.rate(input) == AlgorithmLights::kLowFrameRate;
  TachogramInput record = tachogram_read_input(input);
  // The Tachogram counts 256 samples per second, so at 64 frames per second, each frame counts as 4 samples. It needs a
  // count of its own, since the frames' numbers wrap around after 16 bits.
  const u32 new_frames = frames_since_last_used_frame(input);
  record.number = last_input ? last_input->number + new_frames * (is_slow ? 4 : 1) : last_frame;
  const u64 passed = record.time - std::exchange(last_time, record.time);
  if (input.status() & kFrameRestarted) {
    detector->tachogram_timebase_restart(static_cast<float>(passed) / static_cast<float>(sensing_second));
    detector->set_next_sample_number(record.number);
  } else if (is_slow && last_input && new_frames == 1) {
    for (u32 quarter = 1; quarter < 4; ++quarter)
      detector->tachogram_beat_detect(last_input->interpolate(record, quarter));
  }
  detector->tachogram_beat_detect(record);
  last_input = record;
  return kProcessed;
}
}  // namespace

void tachogram_configure_params(const TachogramSettings& settings) { tachogram_settings = settings; }
u32 tachogram_elapsed_time() { return measurement.elapsed; }

constinit optical_alg_desc tachogram{.alg_id = kTachogram,
                                     .process = tachogram_process,
                                     .configure = tachogram_configure,
                                     .start = tachogram_start,
                                     .stop = tachogram_stop};
