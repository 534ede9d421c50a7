// The algorithm for slow measurements, registered in the table of optical algorithms. It combines the samples of
// several frames into a row and sends each row to the host, until there are enough rows or a disturbance occurs.
#include <algorithm>

#include "sense/optical/algorithm.h"
#include "sense/skin_contact/vandrel/vandrel.h"
#include "sense/skin_contact/vandrel/vandrel_cycle.h"

namespace {
constexpr u16 kSlowFrameRate = 64;
enum Diagnostic : u32 { kSamplesRecord = 12, kSkippedFrameRecord = 13 };

enum MeasurementState : u8 { kStopped, kStarted, kRunning, kComplete } state;
VandrelCycle cycle;  // initialised with the first frame

#pragma pack(push, 1)
struct MeasurementRowReport {
  u8 id = 0x01;
  u16 sequence;
  VandrelMeasurementRow row;
};
static_assert(sizeof(MeasurementRowReport) == 247);
struct StartReport {
  u8 id = 0x02;
  u16 sequence;
  u64 time;
  u16 row_limit;
  u8 rate_class, tag;
  u8 gains[kUnfilteredSampleCount + kPulseSampleCount + 2 * kSampleCountPerColour], currents[12];
  u16 period;  // in milliseconds
  u8 is_fast, largest_gain, active_samples;
};
static_assert(sizeof(StartReport) == 76);
#pragma pack(pop)

// State between start and stop.
struct Measurement {
  StartReport start{};
  bool has_sent_start = false;
  WristMotion wrist_motion;
  u32 rest_evaluations = 0;
  VandrelCycle::MissingDataCounter missing_motion;
  struct {  // latest known values
    s32 motion[3];
    u32 power[8], motion_rate;
  } latest_values{};
  u32 flags = 0;  // flags for the next row
  u16 rows = 0, next_number = 0;
} measurement;

bool is_continuous(const AlgorithmInput& input) { return input.context.enabled >> kVandrelKey & 1; }
u16 max_measurement_rows(bool continuous) { return continuous ? 960 : 1600; }
// Returns whether every frame contains the pulse. If gain control has selected the slow rate, this algorithm requests
// it only for every fourth frame. A heart-rate mode may add it to the other frames, but can end at any time.
bool has_fast_pulse(const AlgorithmInput& input) {
  constexpr u64 kSlowPulse = 0x40;
  return !(input.requests & kSlowPulse);
}

u32 vandrel_measure_configure(optical_alg_requirement* needs, u8) {
  agc_client_enable(kAgcVandrelClient, 1);
  *needs = {.accelerometer_period = 10'000,
            .requests = optical_shared_sample_rate() == kSlowFrameRate ? u64{0x80'0080'0000'0340}
                                                                       : u64{0x80'0080'0000'0380}};
  return 0;
}

u32 vandrel_measure_start() {
  if (state != kStopped) return 2;
  state = kStarted;
  measurement = {};
  return 0;
}

u32 vandrel_measure_stop() {
  if (state == kStopped) return 1;
  state = kStopped;
  agc_client_enable(kAgcVandrelClient, 0);
  return 0;
}

u32 skip_frame(const AlgorithmInput& input, u8 reason, u32 result) {
  if (vandrel_settings.reports_frames)
    vandrel_diag_send(kSkippedFrameRecord, input.head.time, &reason, sizeof reason);
  return result;
}

void send_samples(const AlgorithmInput& input) {
#pragma pack(push, 1)
  struct Record {
    struct {
      u16 code, photodiodes, light, rate, flags;
    } samples[48];
    struct {
      u8 present;
      u16 status;
    } motion[9];
    u8 reserved[101];
    u32 running, enabled;
    u8 is_marked;
  };
#pragma pack(pop)
  static_assert(sizeof(Record) == 617);
  Record record{.running = input.context.running,
                .enabled = input.context.enabled,
                .is_marked = (input.status() & kFrameStartsVandrelMode) != 0};
  u32 count = 0;
  for (u16 code = kUnfilteredSampleCount; code < 52; ++code)
    if (const OpticalSample* const sample = optical_slot_find(input, code))
      record.samples[count++] = {code, photodiode_mask(*sample), led_mask(*sample), sample->rate,
                                 sample->flags};
  for (u32 i = 0; i < std::min<std::size_t>(input.motion.size(), 9); ++i)
    record.motion[i] = {input.motion[i].present, input.motion[i].status};
  vandrel_diag_send(kSamplesRecord, input.head.time, &record, sizeof record);
}

void send_start_report(const AlgorithmInput& input) {
  static u16 sequence;
  StartReport& report = measurement.start;
  const bool continuous = is_continuous(input);
  report.row_limit = max_measurement_rows(continuous);
  report.rate_class = continuous ? 1 : 2;
  u8* gain = report.gains;
  const auto add_gain = [&](u16 code) {
    if (const OpticalSample* const sample = optical_slot_find(input, code)) {
      *gain = sample->gain;
      if (code >= 4) report.currents[code / 4 - 1] = static_cast<u8>(sample->current);
    }
    ++gain;
  };
  for (u16 code = 0; code < kUnfilteredSampleCount; ++code) add_gain(code);
  for (const u16 code : kPulseSampleCodes) add_gain(code);
  for (u16 i = 0; i < 2 * kSampleCountPerColour; ++i) add_gain(static_cast<u16>(kFirstRedSampleCode + i));

  if (std::ranges::find(report.gains, 0) != std::end(report.gains)) return;
  const u16 rate = input.samples[0].rate;
  report.sequence = sequence;
  report.time = input.head.time;
  report.tag = vandrel_settings.report_tag;
  report.period = rate ? static_cast<u16>(1000 / rate) : 0;
  report.is_fast = has_fast_pulse(input);
  report.largest_gain = *std::ranges::max_element(report.gains);
  report.active_samples = static_cast<u8>(input.samples.size());
  measurement.has_sent_start = vandrel_report_send(&report, sizeof report) == 0;
  sequence += measurement.has_sent_start;
}

void add_samples(const AlgorithmInput& input) {
  for (u32 i = 0; i < input.samples.size() && i < input.codes.size(); ++i) {
    const OpticalSample& sample = input.samples[i];
    if (!cycle.uses_sample(input.codes[i])) continue;
    if (sample.flags & kSampleClipped) measurement.flags |= VandrelMeasurementRow::kHasClippedSamples;
    cycle.add(input.codes[i], {sample.value, sample.second_value}, sample.flags == kSampleValid);
  }
  if (input.status() & kFrameRestarted) measurement.flags |= VandrelMeasurementRow::kRestarted;
}

void store_light_power(const LightPower& power) {
  constexpr u32 kFirstRed = 5;
  for (u32 i = 0; i < power.count; ++i)
    if (const u32 place = power.measurement[i] - kFirstRed;
        place < std::size(measurement.latest_values.power))
      measurement.latest_values.power[place] = power.power[i];
}

void store_motion(const AlgorithmInput& input) {
  const bool is_known = input.motion.size() > 1 && input.motion[1].status == kMotionValid;
  measurement.missing_motion.vandrel_subst_count(!is_known);
  if (!is_known) return;
  const MotionSample& motion = input.motion[1];
  measurement.latest_values.motion[0] = motion.x;
  measurement.latest_values.motion[1] = motion.y;
  measurement.latest_values.motion[2] = motion.z;
  measurement.latest_values.motion_rate = motion.rate;
}

void evaluate_motion(const AlgorithmInput& input, bool continuous) {
  if (input.motion.size() < 2 ||
      !measurement.wrist_motion.vandrel_motion_stats(input.motion[1], vandrel_settings.limits))
    return;
  if (vandrel_settings.reports_motion) vandrel_report_motion(measurement.wrist_motion);
  ++measurement.rest_evaluations;
  if (continuous) return;
  if (measurement.wrist_motion.movement() != WristMotion::kStill)
    measurement.flags |= VandrelMeasurementRow::kWristMoves;
  if (!measurement.wrist_motion.is_horizontal()) measurement.flags |= VandrelMeasurementRow::kWristIsTilted;
}

// Continuous measurements are not ended by disturbances, but report them.
void send_measurement_row(const AlgorithmInput& input) {
  static u16 sequence;
  constexpr u32 kDisturbances = VandrelMeasurementRow::kTooManyIncompleteRows |
                                VandrelMeasurementRow::kHasClippedSamples | VandrelMeasurementRow::kAfterGap |
                                VandrelMeasurementRow::kRestarted |
                                VandrelMeasurementRow::kTooLittleMotionData;
  constexpr u32 kUnrest = VandrelMeasurementRow::kWristMoves | VandrelMeasurementRow::kWristIsTilted,
                kMaxTries = 5;
  const bool continuous = is_continuous(input);
  MeasurementRowReport report{.sequence = sequence++, .row = {}};
  cycle.finish(&report.row);
  evaluate_motion(input, continuous);
  store_motion(input);
  if (cycle.has_too_many_incomplete_rows())
    measurement.flags |= VandrelMeasurementRow::kTooManyIncompleteRows;
  if (measurement.missing_motion.exceeds_limit())
    measurement.flags |= VandrelMeasurementRow::kTooLittleMotionData;
  const bool is_full = ++measurement.rows >= max_measurement_rows(continuous);
  if (!continuous && (is_full || measurement.flags & kDisturbances ||
                      (measurement.flags & kUnrest && measurement.rest_evaluations >= kMaxTries)))
    measurement.flags |= VandrelMeasurementRow::kLastRow;
  if (is_full) {
    measurement.rows = 0;
    cycle.clear_incomplete_row_count();
    measurement.missing_motion = {};
  }
  std::ranges::copy(measurement.latest_values.motion, report.row.motion);
  std::ranges::copy(measurement.latest_values.power, report.row.power);
  report.row.motion_rate = measurement.latest_values.motion_rate;
  report.row.flags = measurement.flags | (continuous ? VandrelMeasurementRow::kInContinuousMode
                                                     : VandrelMeasurementRow::kInMeasurementEpisode);
  vandrel_report_send(&report, sizeof report);
  if (measurement.flags & VandrelMeasurementRow::kLastRow) state = kComplete;
  measurement.flags = 0;
}

u32 vandrel_measure_process(const AlgorithmInput& input) {
  enum Reason : u8 { kNoOpticalSamples, kNotRunning, kBeforeModeStart };
  constexpr u32 kMeasurements = 0x1FFE;  // frames are ignored while the gain of these measurements settles
  if (input.head.kind != kSampleSection) return skip_frame(input, kNoOpticalSamples, 2);
  if (state != kStarted && state != kRunning) return skip_frame(input, kNotRunning, 2);
  const u16 number = static_cast<u16>(input.head.number);
  if (state == kStarted) {
    if (!(input.status() & kFrameStartsVandrelMode)) return skip_frame(input, kBeforeModeStart, 0);
    state = kRunning;
    measurement.flags = VandrelMeasurementRow::kFirstRow;
    measurement.next_number = number;
    cycle.begin(has_fast_pulse(input));
  }
  if (number != measurement.next_number) measurement.flags |= VandrelMeasurementRow::kAfterGap;
  measurement.next_number = static_cast<u16>(number + 1);
  if (vandrel_settings.reports_samples) send_samples(input);
  if (input.context.gain_flags & kMeasurements) return 0;
  if (!measurement.has_sent_start) send_start_report(input);
  add_samples(input);
  if (input.power) store_light_power(*input.power);
  if (cycle.is_complete()) send_measurement_row(input);
  return 0;
}
}  // namespace

bool vandrel_window_is_complete() { return state == kComplete; }

constinit optical_alg_desc vandrel_measurement{.alg_id = kVandrelMeasurement,
                                               .process = vandrel_measure_process,
                                               .configure = vandrel_measure_configure,
                                               .start = vandrel_measure_start,
                                               .stop = vandrel_measure_stop};
