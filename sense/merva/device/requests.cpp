#include "sense/merva/device/requests.h"

#include <algorithm>
#include <utility>

#include "sense/merva/device/counters.h"
#include "sense/merva/device/reports.h"
#include "sense/merva/device/run_state.h"
#include "sense/merva/device/thread.h"
#include "sense/merva/sensor/rate.h"
#include "sense/merva/sensor/registers.h"
#include "sense/merva/turning/detection.h"
#include "sense/merva/turning/detents.h"

namespace {
IoStatus refuse_unless_sensor_is_off() { return accept_if(merva_settings.run_state == kMervaOff); }

IoStatus set_run_state(const u8& state) { return accept_if(!merva_set_run_state(state)); }
IoStatus set_auto_exposure(const u8& on) { return accept_if(!merva_set_auto_exposure(on)); }
IoStatus set_frame_rate(const u8& rate) {
  constexpr u8 kLastRate = 5;
  if (merva_settings.run_state == kMervaHostControlsChip || rate > kLastRate) return IoStatus::bad_argument;
  if (std::exchange(merva_settings.rate, rate) != rate && merva_settings.run_state == kMervaTrackingTurns)
    merva_chip_set_rate(merva_rate_index_for_setting(rate));
  return IoStatus::ok;
}

// Switches a kind of records on or off. Records that were collected earlier are discarded.
template <auto setting, auto discard>
IoStatus enable_angle_or_image_records(const u8& on) {
  if (on > 1) return IoStatus::error;
  if (on > std::exchange(merva_settings.*setting, on)) discard();
  return IoStatus::ok;
}

// Requests about the detection of a turn.

struct [[gnu::packed]] TurnDetectionStatus {
  u8 mode;
  u16 returns;
};
IoStatus read_turn_detection_status(Writer& answer) {
  answer.write(TurnDetectionStatus{merva_detect_mode, merva_detection_counts.ends});
  return accept_if(merva_settings.run_state == kMervaDetectingTurn);
}
IoStatus set_power_saving(std::span<const u8> data) {
  constexpr u8 kGuard[] = {kClearConfirmationValue, kClearConfirmationValue, kClearConfirmationValue,
                           kClearConfirmationValue};
  const bool is_confirmed =
      data.size() > sizeof kGuard && std::ranges::equal(data.first(sizeof kGuard), kGuard);
  if (is_confirmed && merva_settings.run_state != kMervaDetectingTurn)
    merva_settings.saves_power = data[sizeof kGuard] != 0;
  return IoStatus::ok;
}
IoStatus repeat_report_after(const u32& milliseconds) {
  if (merva_settings.run_state == kMervaTrackingTurns || merva_settings.run_state == kMervaDetectingTurn)
    merva_repeat_report_after(milliseconds);
  return IoStatus::ok;
}
IoStatus set_counting_in_both_directions(const u8& on) {
  if (on > 1) return IoStatus::error;
  merva_settings.orientation.counts_both_directions = on;
  merva_settings.orientation.threshold = 25;
  return IoStatus::ok;
}

// Requests about detents.

IoStatus enable_detents(const u8& on) {
  if (on > 1) return IoStatus::error;
  if (std::exchange(merva_settings.detents.are_sent, on) != on) merva_reset_detent();
  return IoStatus::ok;
}
IoStatus set_detent_threshold(const u16& steps) {
  merva_settings.detents.threshold = steps;
  merva_reset_detent();
  return IoStatus::ok;
}
IoStatus set_detent_generator(const MervaDetentGeneratorSettings& generator) {
  merva_settings.detents.generator = generator;
  merva_restart_detent_generator();
  return IoStatus::ok;
}

template <typename T>
IoStatus set_if_in_range(T& setting, T value, T min, T max, IoStatus error = IoStatus::bad_argument) {
  if (value < min || value > max) return error;
  setting = value;
  return IoStatus::ok;
}
IoStatus set_dead_band_limit(const s16& steps) {
  return set_if_in_range<s16>(merva_settings.dead_band.limit, steps, 1, 0x7FFF);
}
IoStatus set_dead_band_decay(const u64& time) {
  return set_if_in_range<u64>(merva_settings.dead_band.decay, time, 0, 4'000'000);
}
IoStatus set_contrast(const s32& contrast) {
  return set_if_in_range(merva_settings.contrast, contrast, 0, 0x7FFF'FFFF);
}
IoStatus set_orientation_threshold(const s16& steps) {
  return set_if_in_range<s16>(merva_settings.orientation.threshold, steps, 1, 0x7FFF, IoStatus::error);
}

constexpr auto& kSettings = merva_settings;
constexpr HidRequest kSettingRequestTable[] = {
    {0x00, reads(kSettings.run_state), writes<set_run_state>()},
    {0x01, reads(kSettings.adjusts_exposure), writes<set_auto_exposure>()},
    {0x02, reads(kSettings.rate), writes<set_frame_rate>()},
    {0x03, reads(kSettings.timer_paces_summaries), writes(kSettings.timer_paces_summaries, 1),
     refuse_unless_sensor_is_off},
    {0x04, reads(kSettings.summaries), writes(kSettings.summaries, kMervaNoTrackingSummaries),
     refuse_during_direct_access},
    {0x05, reads(kSettings.reports_angles),
     writes<enable_angle_or_image_records<&MervaSettings::reports_angles, merva_discard_angles>>(),
     refuse_during_direct_access},
    {0x06, reads(kSettings.reports_images),
     writes<enable_angle_or_image_records<&MervaSettings::reports_images, merva_discard_images>>()},
    {0x07, reads<read_turn_detection_status>(), writes<set_power_saving>(), nullptr,
     kFullLengthForRefusedGet},
    {0x08, reads<write_empty_answer>(), writes<repeat_report_after>()},
    {0x09, reads(kSettings.detents.are_sent), writes<enable_detents>()},
    {0x0A, reads(kSettings.detents.threshold), writes<set_detent_threshold>()},
    {0x0B, reads(kSettings.detents.are_reported), writes(kSettings.detents.are_reported)},
    {0x0C, reads(kSettings.detents.generator.is_on), writes<set_detent_generator>()},
    {0x0D, reads(kSettings.detents.min_pause), writes(kSettings.detents.min_pause)},
    {0x20, reads(kSettings.report_tag), writes(kSettings.report_tag)},
    {0x40, reads(kSettings.dead_band.is_on), writes(kSettings.dead_band.is_on, 1, IoStatus::bad_argument),
     refuse_during_direct_access},
    {0x41, reads(kSettings.dead_band.limit), writes<set_dead_band_limit>(), refuse_during_direct_access},
    {0x42, reads(kSettings.dead_band.decay), writes<set_dead_band_decay>(), refuse_during_direct_access},
    {0x43, reads(kSettings.contrast), writes<set_contrast>(), refuse_during_direct_access},
    {0x44, reads(kSettings.baseline), writes(kSettings.baseline, kMervaNoBaseline, IoStatus::bad_argument),
     refuse_during_direct_access},
    {0x45, reads(kSettings.orientation.threshold), writes<set_orientation_threshold>()},
    {0x46, reads(kSettings.orientation.is_inverted), writes(kSettings.orientation.is_inverted, 1)},
    {0x47, reads(kSettings.orientation.filters), writes(kSettings.orientation.filters, 1)},
    {0x48, reads(kSettings.orientation.counts_both_directions), writes<set_counting_in_both_directions>()},
};
constexpr HidRequests kRequests{kSettingRequestTable, &kMervaSensorRequests};
}  // namespace

u32 merva_hid_request_handler(std::span<u8> message, u32 length) {
  const LockGuard guard(merva_lock);
  return answer_hid_request(kRequests, message, length);
}
