// The host's interface to the optical measurements.
#include <algorithm>
#include <utility>

#include "sense/accelerometer/accelerometer.h"
#include "sense/optical/frame_lock.h"
#include "sense/optical/front_end.h"
#include "sense/optical/gain_control/gain_control.h"
#include "sense/optical/gain_control/leds.h"
#include "sense/optical/gain_control/model.h"
#include "sense/optical/gain_control/settings.h"
#include "sense/optical/host/frame_container.h"
#include "sense/optical/host/replay.h"
#include "sense/optical/host/usage_statistics.h"
#include "sense/optical/host/watch_calibration.h"
#include "sense/optical/modes.h"
#include "sense/optical/reports.h"
#include "sense/optical/settings.h"
#include "sense/optical/switching/acquisition_mode.h"
#include "sense/optical/switching/algorithm_switch.h"
#include "sense/optical/votes.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/startup.h"

namespace {
HidPropertyStatus property_status{.missing = 0x7, .requested = 0x3, .invalid = 0x3, .pending = 0x3};
constexpr HidProperty kProperties[] = {
    property(0, "device-name", optical_board.device_name),
    property(1, "board-rev", optical_board.board_revision),
    calibration(0x8001, "cal-OpCY", optical_power_calibration, 2, 2),
    calibration(0x8000, "cal-OpRE", optical_light_calibration, 3, 5),
    property(2, "calibration-adjust-group", optical_board.calibration_group),
};

constexpr auto kReportDescriptor = report_descriptor(
    0x15, 0x10, {{0x32, 789},  {0x33, 17},  {0x34, 1366}, {0x40, 1498}, {0x41, 72},   {0x42, 32},
                 {0x43, 18},   {0x47, 53},  {0x48, 31},   {0x49, 33},   {0x58, 1664}, {0x57, 1520},
                 {0x56, 1366}, {0x55, 672}, {0x54, 612},  {0x53, 552},  {0x52, 432},  {0x51, 372},
                 {0x50, 270},  {0x60, 33},  {0x61, 277},  {0x99, 19},   {0x9A, 11}});
static_assert(kReportDescriptor.size() == 245);

IoStatus force_acquisition_mode(const u8& value) {
  if (value > kNoAcquisitionMode) return IoStatus::error;
  if (!value) {
    const u8 last = std::exchange(optical_acquisition.forced, kNoAcquisitionMode);
    if (last != kNoAcquisitionMode) optical_mode_apply();
    return IoStatus::ok;
  }
  const u8 mode = static_cast<u8>(value - 1);
  if (!front_end_set_acquisition_mode(mode)) return IoStatus::error;
  optical_acquisition.forced = mode;
  return IoStatus::ok;
}
u8 forced_acquisition_mode() {
  return optical_acquisition.forced == kNoAcquisitionMode ? u8{0}
                                                          : static_cast<u8>(optical_acquisition.forced + 1);
}

IoStatus read_usage_statistics(Writer& answer) {
  answer.write(static_cast<u8>(kOpticalUsageEntryCount));
  answer.write(optical_usage);
  return IoStatus::ok;
}
IoStatus read_light_usage(Writer& answer) {
  answer.write_as_much_as_fits(optical_light_usage, sizeof optical_light_usage);
  return IoStatus::ok;
}

struct BytePair {
  u8 first, second;
};
BytePair idle_led_settings() { return {optical_acquisition.off_while_idle, optical_acquisition.state}; }

IoStatus disable_smc_votes(const BytePair& flags) {
  optical_disable_smc_votes(flags.first, flags.second);
  return IoStatus::ok;
}

BytePair algorithm_override_state() { return {optical_override.is_active, optical_override.selection}; }
IoStatus override_algorithm(const BytePair& request) {
  constexpr struct {
    u8 group, key, alg_id, value;
  } kSelections[] = {{kHeartRateGroup, kTachogramKey, kTachogram, 7},
                     {kHeartRateGroup, kContinuousKey, kVarianceArbiter, 0},
                     {kHeartRateGroup, kContinuousKey, kTachogram, 1},
                     {kHeartRateGroup, kContinuousKey, kBandPass, 2},
                     {kHeartRateGroup, kBandPassKey, kBandPass, 7},
                     {kHeartRateGroup, kContinuousKey, kDrossel, 3},
                     {kHeartRateGroup, kContinuousKey, kDrossel, 4},
                     {kHeartRateGroup, kContinuousKey, kDrossel, 5},
                     {kFerraneGroup, kFerraneKey, kFerraneDetector, 7},
                     {kHeartRateGroup, kContinuousKey, kDrossel, 6}};
  const auto [on, selection] = request;
  // A test of an algorithm is refused while a mode starts or runs: the end of the test would stop the tested algorithm,
  // which the mode may need.
  if (optical_is_streaming() || (on && optical_is_mode_change_pending())) return IoStatus::not_permitted;
  if (on > 1 || (on && (!selection || selection > std::size(kSelections)))) return IoStatus::bad_argument;
  if (on && optical_override.is_active && optical_override.selection == selection) return IoStatus::ok;
  if (optical_override.is_active) optical_alg_override_stop();
  optical_override.is_active = false;
  if (!on) return IoStatus::ok;
  const auto& [group, key, alg_id, value] = kSelections[selection - 1];
  if (optical_alg_override_start(group, key, alg_id, value)) return IoStatus::error;
  optical_override = {true, selection};
  return IoStatus::ok;
}

struct [[gnu::packed]] IndexedGainSettings {
  u8 index;
  AgcSettings settings;
};
IndexedGainSettings first_host_gain_settings() { return {0, agc_host_settings[0]}; }
IoStatus set_host_gain_settings(const IndexedGainSettings& request) {
  if (request.index >= std::size(agc_host_settings)) return IoStatus::error;
  agc_host_settings[request.index] = request.settings;
  return IoStatus::ok;
}
struct HostMeasurementSlotRequest {
  u8 restarts, code, settings;
};
BytePair first_host_measurement_slot() {
  return {static_cast<u8>(agc_host_slots[0].code), agc_host_slots[0].settings};
}
IoStatus add_host_measurement_slot(const HostMeasurementSlotRequest& request) {
  const u8 place = request.restarts ? u8{0} : agc_host_slot_count;
  if (request.settings >= std::size(agc_host_settings) || place >= std::size(agc_host_slots))
    return IoStatus::error;
  agc_host_slots[place] = {request.code, request.settings};
  agc_host_slot_count = static_cast<u8>(place + 1);
  return IoStatus::ok;
}

IoStatus status(Writer& answer) {
  answer.write(property_status.missing);
  answer.write(optical_reports);
  answer.write(property_status.requested);
  answer.write(property_status.invalid);
  answer.write(property_status.pending);
  answer.write(latest_optical_frame_state);
  return IoStatus::ok;
}
void optical_status_clear() { latest_optical_frame_state = {}; }

struct [[gnu::packed]] DeviceIdentity {
  u16 zero = 0;
  u32 device_name, board_revision, five = 5, another_five = 5;
};
DeviceIdentity identity() {
  return {.device_name = optical_board.device_name, .board_revision = optical_board.board_revision};
}

// For tests, the host can replace gain control and set the LED current and gain of a client's measurements itself: one
// pair of values for all green measurements, one for all red ones, and one for all others.
struct [[gnu::packed]] GainTest {
  static constexpr u32 kLightKindCount = 3;  // green, red, others
  u8 on, client;
  u16 rate;
  u8 gains[kLightKindCount], currents[kLightKindCount];
} gain_test;
void load_test_settings(const GainTest& test) {
  const u8 rate_classes[] = {static_cast<u8>(agc_rate_index(test.rate)), 4, 3};
  for (u32 kind = 0; kind < GainTest::kLightKindCount; ++kind)
    agc_test_config(kAgcMerged, test.currents[kind], static_cast<u8>(agc_gain_code(test.gains[kind])),
                    rate_classes[kind], &agc_host_settings[kind]);
  agc_host_slot_count = 0;
  for (u16 code = 0; code < kAgcSampleCodeCount && agc_host_slot_count < std::size(agc_host_slots); ++code) {
    if (!agc_client_settings(test.client, code)) continue;
    const u32 light = te_quolla_get_optical_led_wl(code / 4);
    u8 kind = 2;
    if (light == kGreenLight)
      kind = 0;
    else if (light == kRedLight)
      kind = 1;
    agc_host_slots[agc_host_slot_count++] = {code, kind};
  }
}
IoStatus test_gain_control(const GainTest& test) {
  const bool has_gains = std::ranges::all_of(test.gains, hw_arbiter_freq_known);
  const bool has_client = test.client < kAgcClientCount && test.client != kAgcHostClient;
  if (test.on > 1 || !has_client || (test.rate != 64 && test.rate != 256) || !has_gains)
    return IoStatus::error;
  gain_test = test;
  // Ends the previous test while `agc_host_slots` still lists its LEDs, since the new test can use others.
  if (agc_active_client_mask() >> kAgcHostClient & 1) agc_client_enable(kAgcHostClient, 0);
  if (test.on) {
    load_test_settings(test);
    agc_client_enable(kAgcHostClient, 1);
  }
  return IoStatus::ok;
}

IoStatus set_report_clock(const decltype(OpticalSettings::report_clock)& clock) {
  if (clock.is_host_time > 1) return IoStatus::bad_argument;
  if (clock.is_host_time) {
    optical_settings.report_clock.base = clock.base;
    optical_settings.has_new_base = true;
  }
  optical_settings.report_clock.is_host_time = clock.is_host_time;
  return IoStatus::ok;
}

IoStatus replay(std::span<const u8> container) {
  return optical_is_container_size(container.size()) ? optical_replay(container) : IoStatus::bad_argument;
}

u8 stored_flag, stored_byte;  // values that the host stores and reads back; the firmware does not use them
constexpr HidRequest kRequestTable[] = {
    {0x00, reads<front_end_acquisition_mode>(), writes(optical_acquisition.default_mode, 2)},
    {0x01, reads<forced_acquisition_mode>(), writes<force_acquisition_mode>()},
    {0x03, reads<read_usage_statistics>(), clears_if_confirmed<optical_usage_clear>()},
    {0x04, reads<read_light_usage>(), clears_if_confirmed<optical_stats_reset>()},
    {0x05, reads(optical_settings.frame_reports),
     writes(optical_settings.frame_reports, kAllFrameReportsMask)},
    {0x06, reads(optical_settings.algorithm_reports),
     writes(optical_settings.algorithm_reports, kAllFrameReportsMask)},
    {0x07, reads<idle_led_settings>(), writes(optical_acquisition.requested_off_while_idle, 1)},
    {0x09, reads(optical_settings.wakes_for_frames),
     writes(optical_settings.wakes_for_frames, 1, IoStatus::bad_argument)},
    {0x20, reads(optical_settings.report_tag), writes(optical_settings.report_tag)},
    {0x21, reads(optical_settings.enables), writes_each(optical_settings.enables, 1)},
    {0x22, reads<algorithm_override_state>(), writes<override_algorithm>()},
    {0x23, {}, writes<replay>()},
    {0x24, reads(stored_flag), writes(stored_flag, 1, IoStatus::bad_argument)},
    {0x26, reads<accel_svc_latency>()},
    {0x28, reads(gain_test), writes<test_gain_control>()},
    {0x2A, reads(optical_smc_votes_are_disabled), writes<disable_smc_votes>()},
    {0x3B, reads(stored_byte), writes(stored_byte)},
    {0x3F, reads(optical_settings.report_clock), writes<set_report_clock>()},
    {0xA0, reads<status>(), clears_if_confirmed<optical_status_clear>()},
    {0xB0, reads<first_host_gain_settings>(), writes<set_host_gain_settings>()},
    {0xB1, reads<first_host_measurement_slot>(), writes<add_host_measurement_slot>()},
    {0xF0, reads<identity>()},
};

constexpr HidRequests kRequests{kRequestTable, &kFrontEndRequests};
constexpr hid_device kDevice{.requests = {.rows = {}, .otherwise = answer_request_with_lock<kRequests>},
                             .reports = kReportDescriptor,
                             .properties = {kProperties, &property_status},
                             .trigger = front_end_switch_on};

bool start() {
  comm_iface_register(kOptical, &kDevice);
  return true;
}
}  // namespace

REGISTER_START(optical, start);
