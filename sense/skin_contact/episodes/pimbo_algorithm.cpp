// Pimbo, registered in the table of optical algorithms. It runs with every frame, together with all other algorithms.
#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <utility>

#include "kernel/crash.h"
#include "sense/accelerometer/accelerometer.h"
#include "sense/heart_rate/algorithms/settings.h"
#include "sense/heart_rate/device/reports.h"
#include "sense/heart_rate/scheduler/scheduler.h"
#include "sense/optical/algorithm.h"
#include "sense/optical/motion_track.h"
#include "sense/optical/reports.h"
#include "sense/optical/settings.h"
#include "sense/optical/votes.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/timebase.h"
#include "sense/skin_contact/episodes/pimbo.h"

PimboSettings pimbo_settings;

namespace {
constexpr u8 kMotionClientId = 7;
constexpr u32 kEpisodeArbiterClientId = 2;

u8 last_mode, last_client;
u64 frame_time;

// State since the latest change of the mode or the client.
struct PimboMonitor {
  StillnessTrigger stillness;
  HeartRateTrigger heart_rates;
  u64 last_result = 0;  // time of the latest heart rate
  // Whether there is an episode now, and whether there was one with the previous frame.
  bool is_active = false, was_active = false;
  u64 deadline = 0;  // end of the episode or of the following pause
  // The client for which the current episode has requested gain control; kAgcClientCount: none.
  u32 gain_client = kAgcClientCount;
} monitor;

#pragma pack(push, 1)
struct PimboStartReport {
  u8 id = 0x99;
  u16 sequence;
  u8 tag;
  u16 zero = 0;
  u64 time;
  u32 seconds;
  u8 mode, client;
};
static_assert(sizeof(PimboStartReport) == 20);
struct PimboEndReport {
  u8 id = 0x9A;
  u16 sequence;
  u8 tag;
  u64 time;
};
static_assert(sizeof(PimboEndReport) == 12);
#pragma pack(pop)

// Sends the reports about the beginning and the end of episodes. If there is no room for a report, it is sent later.
constinit StateReport state_report(kOptical);

void pimbo_agc_client_set(bool on) {
  constexpr u8 kClients[] = {kAgcSecondPimboClient, kAgcSecondPimboClient, kAgcSecondPimboClient,
                             kAgcFirstPimboClient,  kAgcThirdPimboClient,  kAgcThirdPimboClient};
  if (on ? pimbo_settings.client >= std::size(kClients) : monitor.gain_client == kAgcClientCount)
    KSQ_abort("Pimbo: Unexpected Pimbo AGC call");
  if (on) monitor.gain_client = kClients[pimbo_settings.client];
  agc_client_enable(monitor.gain_client, on);
  if (!on) monitor.gain_client = kAgcClientCount;
}

void begin_pimbo_episode(u64 time, u32 seconds) {
  static u16 sequence;
  accel_svc_request_start(kMotionClientId, kAccelPeriodMicroseconds, kAccelLatencyInSamples);
  pimbo_agc_client_set(true);
  const PimboStartReport report{.sequence = sequence++,
                                .tag = optical_settings.report_tag,
                                .time = time,
                                .seconds = seconds,
                                .mode = pimbo_settings.mode,
                                .client = pimbo_settings.client};
  optical_send_state_report(state_report, &report, sizeof report);
  hw_arbiter_client_vote(kEpisodeArbiterClientId);
  monitor.deadline = time + u64{seconds} * sensing_second;
  monitor.is_active = true;
}

void end_pimbo_episode(u64 time) {
  static u16 sequence;
  const PimboEndReport report{.sequence = sequence++, .tag = optical_settings.report_tag, .time = time};
  hw_arbiter_client_unvote(kEpisodeArbiterClientId);
  optical_send_state_report(state_report, &report, sizeof report);
  accel_svc_request_stop(kMotionClientId);
  pimbo_agc_client_set(false);
  monitor.is_active = false;
}

void stop(u64 time) {
  if (monitor.is_active) end_pimbo_episode(time);
  monitor = {};
}

struct EventRecord {
  BulkRecordType type;
  std::array<u8, 16> data;
};

// Returns the record if the host has enabled it for this frame.
template <typename Record>
std::optional<EventRecord> event_record(PimboSettings::Event event, bool begins, bool is_evaluated,
                                        const Record& record) {
  constexpr BulkRecordType kRecords[] = {kPimboEpisodeRecord, kPimboStillnessRecord, kPimboHeartRateRecord};
  const u8 wanted = pimbo_settings.events[event];
  if (wanted == PimboSettings::kAlways || (wanted && begins) ||
      (wanted == PimboSettings::kWithEvaluations && is_evaluated))
    return EventRecord{kRecords[event], std::bit_cast<decltype(EventRecord::data)>(record)};
  return {};
}

void send_event_record(u64 time, const std::optional<EventRecord>& record) {
  if (record) telurix_bulk_send(record->type, time, record->data);
}

struct MeasurementEpisodeRequest {
  bool begins;
  u32 seconds;
  std::optional<EventRecord> record = {};  // for the host: the values that led to this decision
};

// The first motion record contains the variance of the wrist's acceleration, but only while the heart rate is measured
// continuously.
PimboMotion motion_of(const AlgorithmInput& input) {
  if (input.motion.size() < 2) return {};
  if (has_latest_motion(input.context)) return {.variance = static_cast<u32>(std::max(input.motion[0].x, 0))};
  const MotionSample& now = input.motion[1];
  if (now.status != kMotionValid) return {};
  return {.variance = {}, .acceleration = acceleration_of(now)};
}

MeasurementEpisodeRequest evaluate_heart_rate(const AlgorithmInput& input,
                                              const PimboHeartRateSettings& settings, bool is_high) {
  const ArbiterResult& result = arbiter_result;
  const bool has_result =
      has_algorithm(input.context.running, kVarianceArbiter) && result.kind != ArbiterResult::kNone;
  const bool is_beyond = is_high ? result.heart_rate >= settings.limit : result.heart_rate <= settings.limit;
  const bool is_new = has_result && std::exchange(monitor.last_result, u64{result.time}) != result.time;
  const bool begins = is_new && monitor.heart_rates.step(result.time, is_beyond && result.valid, settings);
  const struct [[gnu::packed]] {
    u64 time;
    u8 heart_rate, heart_rate_count_beyond_limit, is_evaluated, begins, next, has_full_window, is_valid, zero;
  } record{result.time,
           result.heart_rate,
           static_cast<u8>(monitor.heart_rates.heart_rate_count_beyond_limit()),
           is_new,
           begins,
           static_cast<u8>(monitor.heart_rates.next()),
           monitor.heart_rates.has_full_window(),
           result.valid,
           0};
  return {begins, settings.seconds, event_record(PimboSettings::kHeartRateEvent, begins, is_new, record)};
}

MeasurementEpisodeRequest evaluate_trigger(const AlgorithmInput& input, u8 mode) {
  const PimboSettings& settings = pimbo_settings;
  switch (mode) {
    case PimboSettings::kWhenStill: {
      const PimboMotion motion = motion_of(input);
      const bool begins =
          monitor.stillness.step(motion, input.samples[0].rate, monitor.is_active, settings.stillness);
      StillnessTrigger::Record record = monitor.stillness.record();
      if (motion.variance) record.source |= input.status() & (kFrameIsForAlgorithm | kFrameHasMotionVariance);
      return {begins, settings.stillness.seconds,
              event_record(PimboSettings::kStillnessEvent, begins, record.is_evaluated, record)};
    }
    case PimboSettings::kWithHeartRateChecks:
      return {heart_rate_scheduler.requests_first_heart_rate_check(),
              settings.seconds_with_heart_rate_checks};
    case PimboSettings::kAtRegularIntervals:
      if (monitor.was_active && !monitor.is_active)
        monitor.deadline = input.head.time + u64{settings.period.seconds_between} * sensing_second;
      return {input.head.time >= monitor.deadline, settings.period.seconds};
    case PimboSettings::kAtHighHeartRates: return evaluate_heart_rate(input, settings.high, true);
    case PimboSettings::kAtLowHeartRates: return evaluate_heart_rate(input, settings.low, false);
    default: return {};
  }
}

std::optional<EventRecord> measurement_episode_record(const AlgorithmInput& input, bool begins) {
  const struct {
    u8 zero, begins, is_active, was_active;
    u32 running;
    u64 deadline;
  } record{0, begins, monitor.is_active, monitor.was_active, input.context.running, monitor.deadline};
  return event_record(PimboSettings::kMeasurementEpisodeEvent, begins,
                      monitor.was_active != monitor.is_active, record);
}

u32 pimbo_process(const AlgorithmInput& input) {
  const u64 time = input.head.time;
  frame_time = time;
  const u8 mode = pimbo_must_pause(input.context.running) ? u8{PimboSettings::kOff} : pimbo_settings.mode;
  if (mode != last_mode || pimbo_settings.client != last_client) stop(time);
  last_mode = mode;
  last_client = pimbo_settings.client;

  const MeasurementEpisodeRequest request = evaluate_trigger(input, mode);
  monitor.was_active = monitor.is_active;
  if (!monitor.is_active && request.begins)
    begin_pimbo_episode(time, request.seconds);
  else if (monitor.is_active && time >= monitor.deadline)
    end_pimbo_episode(time);
  send_event_record(time, measurement_episode_record(input, request.begins));
  send_event_record(time, request.record);
  return 0;
}

u32 pimbo_stop() {
  stop(frame_time);
  return 0;
}
}  // namespace

// Ends the episode if the heart-rate algorithms are idle, since there may be no further frames with which it could end.
void pimbo_on_mode_changed(u32, u32) {
  if (pimbo_must_pause(optical_alg_running_mask_all())) pimbo_stop();
}

constinit optical_alg_desc pimbo{
    .state = kAlgorithmRunning, .alg_id = kPimbo, .process_companion = pimbo_process, .stop = pimbo_stop};
