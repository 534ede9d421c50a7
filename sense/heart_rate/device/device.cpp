// The heart-rate device. The host selects its mode, reads and changes the settings of the algorithms and the scheduler,
// and provides calibrations.
#include <cstring>

#include "sense/accelerometer/reports.h"
#include "sense/heart_rate/algorithms/settings.h"
#include "sense/heart_rate/device/mode.h"
#include "sense/heart_rate/device/reports.h"
#include "sense/heart_rate/device/requests.h"
#include "sense/heart_rate/device/statistics.h"
#include "sense/heart_rate/memory/alg_arena.h"
#include "sense/heart_rate/scheduler/scheduler.h"
#include "sense/heart_rate/wrist/client.h"
#include "sense/optical/algorithm.h"
#include "sense/optical/events.h"
#include "sense/optical/frame_lock.h"
#include "sense/optical/host/usage_statistics.h"
#include "sense/optical/modes.h"
#include "sense/platform/dock/tl_scm.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/startup.h"
#include "sense/platform/timebase.h"

HeartRateStatistics heart_rate_statistics;
u8 heart_rate_diagnostics[kHeartRateDiagnosticCount], tachogram_diagnostics[3], drossel_diagnostics[2];

namespace {
HeartRateScheduler& scheduler = heart_rate_scheduler;
HeartRateHistory& history = heart_rate_history;

// Values that the host stores in the device.

u8 baseline_calibration[504] = {0xFF}, offset_calibration[20] = {0xFF, 0, 20},
   light_calibration[16] = {0xFF, 0, 16, 0, 1}, board_calibration[204] = {0xFF};
u32 third_value = 4;  // value of property 2, which the host can access although it is not announced
HidPropertyStatus property_status{.missing = 3, .requested = 15, .invalid = 15, .pending = 15};
constexpr HidProperty kProperties[] = {
    property(0, "device-name", heart_rate_board.device_name),
    property(1, "board-rev", heart_rate_board.board_revision),
    property(2, nullptr, third_value),
    calibration(0x8000, "cal-TeBC", baseline_calibration, 1, 1),
    calibration(0x8001, "cal-TeOC", offset_calibration, 1, 1),
    calibration(0x8002, "cal-TeLT", light_calibration, 1, 1),
    calibration(0x8003, "cal-TeBD", board_calibration, 1, 1),
};

constexpr HidProperties kHeartRateProperties{kProperties, &property_status};

// Sets a property. The calibration of the lights is only accepted if it contains a known type of light.
u32 telurix_property_set(u16 id, comm_iovec* value) {
  constexpr u16 kLightCalibration = 0x8002;
  std::span bytes(static_cast<const u8*>(value->bytes), value->length);
  if (id == kLightCalibration && bytes.size() == sizeof light_calibration) {
    u32 kind;
    std::memcpy(&kind, &bytes[4], sizeof kind);
    if (kind < 1 || kind > 3) bytes = {};
  }
  return kHeartRateProperties.set(id, bytes) == IoStatus::ok ? kHidDone : kHidFailed;
}

}  // namespace

IoStatus heart_rate_set_mode(const u8& key) {
  if (key >= 2 && key <= 4) return IoStatus::not_permitted;
  return comm_status_to_hid_status(optical_request_mode(kHeartRateClient, key));
}

namespace {
// Requests about the algorithms.

IoStatus set_tachogram_settings(const TachogramSettings& settings) {
  if (!settings.reports_per_second || !settings.max_beats_per_minute) return IoStatus::bad_argument;
  // A mode ends some frames after the host has requested that. Its end must not overwrite these settings.
  scheduler.keeps_tachogram_settings = optical_is_mode_change_pending();
  tachogram_configure_params(settings);
  return IoStatus::ok;
}

// Requests about the scheduler.

template <auto member, typename T>
IoStatus forward_to_scheduler(const T& value) {
  (scheduler.*member)(value);
  return IoStatus::ok;
}
IoStatus set_spot_measurement_period(const u16& seconds) {
  return forward_to_scheduler<&HeartRateScheduler::set_spot_measurement_period>(seconds);
}
IoStatus enable_heart_rate_gap_detection(const u8& on) {
  return forward_to_scheduler<&HeartRateScheduler::enable_heart_rate_gap_detection>(on);
}
IoStatus select_spot_measurement_kind(const u8& kind) {
  return forward_to_scheduler<&HeartRateScheduler::telurix_spot_select>(kind);
}
IoStatus force_measurement(const ForcedMeasurement& measurement) {
  if (measurement.kind >= kDrosselSpotMeasurement) return IoStatus::bad_argument;
  return forward_to_scheduler<&HeartRateScheduler::force>(measurement);
}
SchedulerState scheduler_state() { return scheduler.persistent_state(); }
void telurix_scheduler_reset() { scheduler.reset(); }

struct [[gnu::packed]] NextSpotMeasurementAnswer {
  u64 next;
  u8 resyncs;
};
NextSpotMeasurementAnswer next_spot_measurement_answer() {
  return {scheduler.state.next_spot_measurement, scheduler.state.resyncs_spot_measurements};
}
void resync_spot_measurements() { scheduler.state.resyncs_spot_measurements = 1; }
void clear_refused_gap_measurement_count() { scheduler.state.refused_gap_filling_measurements = 0; }
u8 spot_measurement_kind() {
  if (scheduler.state.has_tachogram_spot_measurements) return kSpotMeasurementsByTachogram;
  return scheduler.state.has_drossel_spot_measurements ? kSpotMeasurementsByDrossel : kNoSpotMeasurements;
}
IoStatus enable_heart_rate_checks(const u8& on) {
  scheduler.state.allows_checks = on != 0;
  return IoStatus::ok;
}

// Requests about the history of heart rates.

IoStatus enable_high_rate_channel(const u8& on) {
  scheduler.telurix_channel_switch(0, on != 0);
  return IoStatus::ok;
}
u8 enabled_low_rate_channel() {
  if (history.channels[2].is_on) return 0;
  return history.channels[1].is_on ? 1 : 2;
}
// The new channel is switched on first, so that it can take over the history of the old one.
IoStatus select_low_rate_channel(const u8& choice) {
  if (choice > 2) return IoStatus::error;
  if (choice != 2) scheduler.telurix_channel_switch(choice == 0 ? 2 : 1, true);
  if (choice != 0) scheduler.telurix_channel_switch(2, false);
  if (choice != 1) scheduler.telurix_channel_switch(1, false);
  return IoStatus::ok;
}
constexpr HidByteSetting kLowHeartRateThresholds[] = {{&history.channels[1].threshold, 0xFF},
                                                      {&history.channels[2].threshold, 0xFF}};
constexpr HidByteSetting kAlertModes[] = {{&scheduler.state.reports_wear},
                                          {&history.channels[0].alert_mode, 2},
                                          {&history.channels[1].alert_mode, 2},
                                          {&history.channels[2].alert_mode, 2}};
HeartRateHistory::HeartRatesMatchingCheck heart_rates_matching_check() {
  return history.heart_rates_matching_check();
}
IoStatus set_heart_rates_matching_check(const HeartRateHistory::HeartRatesMatchingCheck& counts) {
  history.set_heart_rates_matching_check(counts);
  return IoStatus::ok;
}
constexpr u8 kReportModeLimits[kSchedulerReportCount] = {1, 1, 1, 2, 2, 2, 2, 2, 1, 1, 1, 1, 1};

// The host enables two reports about the accelerometer with these bytes. Both reports are sent on the heart-rate
// interface.

constexpr HidByteSetting kMotionReportSettings[] = {{&accel_reports_enabled_clients},
                                                    {&accel_reports_requests}};

// Requests about the device itself.

IoStatus status(Writer& answer) {
  answer.write(property_status);
  answer.write(latest_optical_frame_state);
  return IoStatus::ok;
}
IoStatus clear_optical_status(std::span<const u8> confirmation) {
  if (confirmation.empty() || confirmation[0] != kClearConfirmationValue) return IoStatus::bad_argument;
  latest_optical_frame_state = {};
  return IoStatus::ok;
}

u16 unused_setting = 30;
u8 unused_flag;

constexpr HidRequest kRequestTable[] = {
    {0x00, reads<heart_rate_mode>(), writes<heart_rate_set_mode>()},
    {0x01, reads(unused_setting), writes(unused_setting)},
    {0x04, reads(wrist_settings.sends_motion), writes<enable_wrist_motion_reports>()},
    {0x05, reads(wrist_settings.reports_changes_only),
     writes(wrist_settings.reports_changes_only, 1, IoStatus::bad_argument)},
    {0x06, reads(wrist_settings.diagnostics), writes(wrist_settings.diagnostics, 3, IoStatus::bad_argument)},
    {0x07, reads<wear_detector_settings>(), writes<set_wear_detector_settings>()},
    {0x0E, reads(wrist_settings.classifies), writes(wrist_settings.classifies, 1, IoStatus::bad_argument)},
    {0x20, reads(report_tag), writes(report_tag)},
    {0x22, reads(unused_flag), writes(unused_flag, 1, IoStatus::bad_argument)},
    {0x23, reads_bytes<kMotionReportSettings>(), writes_bytes<kMotionReportSettings>()},

    {0x60, reads(heart_rate_diagnostics), writes_each(heart_rate_diagnostics, 1)},
    {0x68, reads(heart_rate_statistics), runs_action_if_confirmed<[] { heart_rate_statistics = {}; }>()},
    {0x70, reads(tachogram_settings), writes<set_tachogram_settings>()},
    {0x72, reads(tachogram_diagnostics), writes_each(tachogram_diagnostics, 1)},
    {0x78, reads(drossel_diagnostics), writes_each(drossel_diagnostics, 1)},

    {0x80, reads(heart_rate_scheduler.spot_measurement_period), writes<set_spot_measurement_period>()},
    {0x81, reads<next_spot_measurement_answer>(), runs_action_if_confirmed<resync_spot_measurements>()},
    {0x82, reads(heart_rate_history.channels[0].is_on), writes<enable_high_rate_channel>()},
    {0x83, reads(heart_rate_scheduler.state.detects_gaps), writes<enable_heart_rate_gap_detection>()},
    {0x84, reads(heart_rate_scheduler.spot_timing), writes(heart_rate_scheduler.spot_timing)},
    {0x85, reads(heart_rate_scheduler.gap_budgets), writes(heart_rate_scheduler.gap_budgets)},
    {0x86, reads(heart_rate_scheduler.state.gap_budget), writes(heart_rate_scheduler.state.gap_budget)},
    {0x87, reads(heart_rate_history.channels[0].threshold), writes(heart_rate_history.channels[0].threshold)},
    {0x88, reads(heart_rate_scheduler.motion.state_override),
     writes(heart_rate_scheduler.motion.state_override)},
    {0x89, reads(heart_rate_scheduler.reports), writes_each<kReportModeLimits>(heart_rate_scheduler.reports)},
    {0x8A, reads(heart_rate_scheduler.state.uses_second_state),
     writes(heart_rate_scheduler.state.uses_second_state, 1)},
    {0x8B, reads(heart_rate_scheduler.state.gap_hour_budget),
     writes(heart_rate_scheduler.state.gap_hour_budget)},
    {0x8C, reads<scheduler_state>(), runs_action_if_confirmed<telurix_scheduler_reset>()},
    {0x8D, reads(heart_rate_scheduler.motion.activity_counter_override),
     writes(heart_rate_scheduler.motion.activity_counter_override)},
    {0x8E, reads<spot_measurement_kind>(), writes<select_spot_measurement_kind>()},
    {0x8F, reads_bytes<kAlertModes>(), writes_bytes<kAlertModes>()},
    {0x90, reads(heart_rate_scheduler.forced), writes<force_measurement>()},
    {0x91, reads(heart_rate_scheduler.state.refused_gap_filling_measurements),
     runs_action_if_confirmed<clear_refused_gap_measurement_count>()},
    {0x92, reads(heart_rate_scheduler.check_timing), writes(heart_rate_scheduler.check_timing)},
    {0x93, reads(heart_rate_history.channels[0].rule), writes(heart_rate_history.channels[0].rule)},
    {0x94, reads<enabled_low_rate_channel>(), writes<select_low_rate_channel>()},
    {0x95, reads_bytes<kLowHeartRateThresholds>(), writes_bytes<kLowHeartRateThresholds>()},
    {0x96, reads(heart_rate_history.channels[1].rule), writes(heart_rate_history.channels[1].rule)},
    {0x97, reads(heart_rate_history.channels[2].rule), writes(heart_rate_history.channels[2].rule)},
    {0x98, reads(heart_rate_scheduler.state.allows_checks), writes<enable_heart_rate_checks>()},
    {0x99, reads(heart_rate_scheduler.state.check_budget), writes(heart_rate_scheduler.state.check_budget)},
    {0x9A, reads(heart_rate_scheduler.gap_filling_result),
     writes(heart_rate_scheduler.gap_filling_result, 1)},
    {0x9C, reads(heart_rate_scheduler.verdict), writes(heart_rate_scheduler.verdict)},
    {0x9D, reads<heart_rates_matching_check>(), writes<set_heart_rates_matching_check>()},
    {0x9E, reads(heart_rate_scheduler.check), writes(heart_rate_scheduler.check)},

    {0xA0, reads<status>(), writes<clear_optical_status>()},
    {0xB0, reads<alg_arena_statistics>()},
};

constexpr auto kReportDescriptor = report_descriptor(
    0x0A, 1, {{0x43, 18}, {0x44, 25}, {0x45, 14}, {0x46, 14}, {0x50, 13},  {0x51, 34},  {0x52, 111},
              {0x53, 36}, {0x80, 36}, {0x88, 33}, {0x89, 49}, {0x90, 533}, {0x91, 33},  {0x92, 21},
              {0x93, 15}, {0x94, 28}, {0x95, 15}, {0x96, 23}, {0x97, 40},  {0x98, 656}, {0x9B, 789}});
static_assert(kReportDescriptor.size() == 225);

constexpr hid_device kDevice{
    .requests = {.rows = {}, .otherwise = answer_request_with_lock<kHeartRateRequests>},
    .reports = kReportDescriptor,
    .properties = kHeartRateProperties,
    .write_data = telurix_property_set};
void telurix_event_push(const MotionEvent& event) {
  const LockGuard guard(optical_frame_lock);
  scheduler.push(event);
}

void report_gain_control(const AgcTableRecord& record) {
  if (heart_rate_diagnostics[kGainControlTable])
    telurix_bulk_send(kGainControlRecord, current_sensing_time(), record);
}

bool start() {
  for (optical_alg_desc* const algorithm : {&variance_arbiter, &band_pass, &tachogram, &drossel})
    optical_alg_register(kHeartRateGroup, kPrimaryAlgorithmList, algorithm);
  optical_alg_register(kHeartRateGroup, kCompanionAlgorithmList, &heart_rate_scheduler_algorithm);
  optical_event_push = telurix_event_push;
  optical_override_hook = [](u8 kind) { heart_rate_scheduler.start_test_measurement(kind); };
  agc_table_hook = report_gain_control;
  register_wrist_accel_client();
  comm_stats_add(kTelurix, alg_arena_fault_counts);
  comm_stats_add(kTelurix, comm_failed_reports[kTelurix]);
  comm_stats_add(kTelurix, nullptr, 16);
  comm_iface_register(kTelurix, &kDevice);
  return true;
}
}  // namespace

constinit const HidRequests kSharedHeartRateRequests{kRequestTable, &kCommonRequests};

u8 heart_rate_mode() { return static_cast<u8>(optical_clients[kHeartRateClient].current); }

REGISTER_START(heart_rate, start);
