// Handles every frame of the front end, and the work between two frames: switches of modes and algorithms, and new
// settings of the chip.
#include <algorithm>
#include <utility>

#include "sense/accelerometer/accelerometer.h"
#include "sense/accelerometer/motion.h"
#include "sense/heart_rate/device/gain_steps.h"
#include "sense/optical/events.h"
#include "sense/optical/features/features.h"
#include "sense/optical/frame_lock.h"
#include "sense/optical/frame_queue.h"
#include "sense/optical/front_end.h"
#include "sense/optical/gain_control/gain_control.h"
#include "sense/optical/host/replay.h"
#include "sense/optical/host/usage_statistics.h"
#include "sense/optical/modes.h"
#include "sense/optical/reports.h"
#include "sense/optical/running_modes.h"
#include "sense/optical/settings.h"
#include "sense/optical/switching/acquisition_mode.h"
#include "sense/optical/switching/algorithm_switch.h"
#include "sense/optical/switching/between_frames.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/probes.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/startup.h"
#include "sense/platform/timebase.h"
#include "sense/skin_contact/episodes/pimbo.h"
#include "sense/variants/second_generation/bexite/bexite_pri.h"
#include "sense/variants/second_generation/bexite/error_log.h"
#include "sense/variants/second_generation/bexite/supply.h"
#include "sense/variants/second_generation/optical/arbiter.h"
#include "sense/variants/second_generation/optical/data_layer.h"
#include "sense/variants/second_generation/optical/frame_builder.h"
#include "sense/variants/second_generation/optical/gain_monitor.h"
#include "sense/variants/second_generation/optical/hal.h"

namespace {
FrameQueue<SecondGenerationFrame, 50> frames;
RunningOpticalModes running_modes;

// The first record describes the wrist's latest motion, the second one its orientation at the frame's time.
void fill_motion(SecondGenerationFrame& frame, const MotionSample& at_frame) {
  const bool has_latest = accel_svc_is_on() && has_latest_motion(frame.context);
  const accel_motion latest = has_latest ? accel_latest_motion() : accel_motion{};
  frame.motion[0] = {.present = 2,
                     .status = has_latest ? kMotionValid : kMotionOff,
                     .rate = static_cast<u16>(has_latest ? 100 : 0),
                     .x = std::max({latest.axes[0], latest.axes[1], latest.axes[2]}),
                     .y = latest.magnitude};
  frame.motion[1] = at_frame;
  frame.motion[1].present = 1;
  if (at_frame.status == kMotionValid) frame.motion[1].rate = frame.sample[0].rate;
  const u16 motion_flags = static_cast<u16>((has_latest ? kFrameHasMotionVariance : 0) |
                                            (at_frame.status != kMotionNotRequested ? kFrameHasMotion : 0));
  for (u32 i = 0; i < frame.sample_codes.count; ++i) frame.sample[i].status |= motion_flags;
}

void release(SecondGenerationFrame& frame, const MotionSample& motion) {
  static u32 number;
  frame.motion_section.number = number++;
  frame.motion_section.time = optical_report_time(frame.sample_section.time);
  fill_motion(frame, motion);
  optical_features_step({.time = frame.sample_section.time,
                         .samples = frame.sample,
                         .codes = std::span(frame.sample_codes.codes).first(frame.sample_codes.count),
                         .context = frame.context,
                         .motion = motion,
                         .temperature = 0});
  optical_dal_process(&frame);
  motion_update_statistics(frame.context);
}

// Runs gain control. It numbers a sample 4 * measurement + half, while the frame uses 2 * measurement + half; `half` is
// 0 or 1 and stands for the first or the second half of the photodiodes.
void control_gain(SecondGenerationFrame& frame) {
  const ProbedScope probe(kGainControlProbe);
  u16 codes[SecondGenerationFrame::kMaxSamples];
  const u32 count = frame.sample_codes.count;
  for (u32 i = 0; i < count; ++i)
    codes[i] = static_cast<u16>(4 * (frame.sample_codes.codes[i] / 2) + frame.sample_codes.codes[i] % 2);
  agc_step(std::span(frame.sample).first(count), std::span(codes).first(count), frame.sample_section.time);
  monitor_gains(frame.sample_codes.requests);
  record_gain_steps(std::span(codes).first(count), frame.sample_section.time);
  frame.context.gain_flags = agc_unsettled_measurement_mask();
}

void record_usage(const SecondGenerationFrame& frame) {
  latest_optical_frame_state = {frame.sample_section.time, frame.sample_codes.requests,
                                front_end_state() == FrontEndState::idle
                                    ? LatestOpticalFrameState::kIdle
                                    : LatestOpticalFrameState::kMeasuring};
  optical_record_usage(
      frame.context.running, frame.context.enabled,
      {optical_dal_slot_rate(kHeartRateResource, frame), optical_dal_slot_rate(kSkinResource, frame)},
      std::span(frame.sample).first(frame.sample_codes.count));
}

// Called for frames that were measured with the latest configuration. Starts the algorithms that have waited for it.
void on_configuration_confirmed(u32* flags) {
  hw_arbiter_confirm_configuration();
  if (front_end_state() == FrontEndState::idle)
    latest_optical_frame_state.state = LatestOpticalFrameState::kIdle;
  if (optical_is_mode_switch_waiting()) optical_mode_switch_end(flags);
  if (optical_switch.waits) optical_alg_switch(flags);
}

// Pimbo's gain-control client may tune more measurements than the running algorithms request. Requests these
// measurements on behalf of Pimbo.
void request_gain_control() {
  constexpr u32 kPimboClient = 25;
  pimbo.requests = agc_active_client_mask() >> kPimboClient & 1
                       ? agc_client_key(kPimboClient, optical_shared_sample_rate())
                       : 0;
}

u32 pending_flags;  // FrameStatus flags for the next frame: algorithms that have changed since the last one

void program_front_end(bool may_switch) {
  if (!front_end_may_be_programmed()) return;
  optical_apply_settings();
  if (may_switch) optical_begin_mode_switches(&pending_flags);
  request_gain_control();
  hw_arbiter_apply_all();
}

u32 flags_of(const bexite_frame_record& record) {
  return (record.flags & bexite_frame_record::kRestarted ? kFrameRestarted : 0) |
         (record.flags & bexite_frame_record::kFirstResourceConfigured ? kFrameConfigurationApplied : 0) |
         (record.flags & bexite_frame_record::kSecondResourceConfigured ? kFrameSecondResourceConfigured
                                                                        : 0) |
         (front_end_may_be_programmed() ? 0 : kFrameUnstable);
}

u32 optical_frame_handler_gen2(const bexite_frame_record* record, bool is_stable) {
  const LockGuard guard(optical_frame_lock);
  if (optical_modes_are_suspended()) return 0;
  constexpr u32 kConfigured =
      bexite_frame_record::kFirstResourceConfigured | bexite_frame_record::kSecondResourceConfigured;
  hal_frame_is_stable = is_stable;
  u32 flags = std::exchange(pending_flags, 0) | flags_of(*record);
  const bool was_switching = optical_is_mode_switch_waiting() || optical_switch.waits;
  if (is_stable || record->flags & kConfigured) on_configuration_confirmed(&flags);
  if (record->flags & kConfigured && (was_switching || front_end_state() == FrontEndState::idle))
    bexite_pri_error_report_now();
  const u32 endings = front_end_may_be_programmed() ? optical_flags_of_ending_modes() : 0;
  flags |= endings;
  if (running_modes.update(flags)) {
    restart_frame_numbers();
    restart_frame_numbers_of_algorithms();
  }

  SecondGenerationFrame& frame = frames.next();
  if (build_optical_frame(*record, flags, frame)) {
    control_gain(frame);
    record_usage(frame);
    frames.add();
  } else {
    // The algorithms of a new mode wait for its first frame with samples.
    pending_flags = running_modes_after_frame(0, flags);
  }
  if (optical_settings.enables[kFrameRecords])
    optical_iface_send(record, offsetof(bexite_frame_record, channels));
  // Frames usually wait for their motion data. If an algorithm is about to end, they are passed on without waiting, so
  // that the algorithm still receives them.
  frames.release(running_modes.has_heart_rate() && accel_svc_is_on(), !endings, release);
  program_front_end(endings != 0);
  return 0;
}

// A silent chip sends no frame that confirms a change of modes, or that could be the last one of a mode.
void change_modes_of_unresponsive_chip() {
  on_configuration_confirmed(&pending_flags);
  const u32 endings = optical_flags_of_ending_modes();
  frames.release(false, false, release);
  running_modes.update(endings);
  pending_flags = running_modes_after_frame(0, pending_flags | endings);
}

void optical_handle_request() {
  const LockGuard guard(optical_frame_lock);
  optical_run_replay();
  if (optical_modes_are_suspended()) {
    frames.clear();  // the measurement that begins afterwards must not get them
    return;
  }
  const FrontEndState state = front_end_state();
  if (state == FrontEndState::unresponsive && optical_is_mode_change_pending())
    change_modes_of_unresponsive_chip();
  if (state == FrontEndState::unresponsive || state == FrontEndState::idle) program_front_end(true);
}

u32 optical_restart_notify() {
  optical_send_ready_reports({kOptical, kTelurix, kFerrane});
  return 0;
}

void optical_mask_report(u8 is_too_much) {
  const struct [[gnu::packed]] {
    u8 report = 0x33;
    u64 time;
    u32 running, enabled;
    u8 is_too_much;
  } report{.time = current_sensing_time(),
           .running = optical_alg_running_mask_all(),
           .enabled = optical_alg_enabled_mask_all(),
           .is_too_much = is_too_much};
  static_assert(sizeof report == 18);
  static constinit StateReport state_report(kOptical);
  optical_send_state_report(state_report, &report, sizeof report);
}

bool start_optical_core() {
  comm_stats_add(kOptical, frames.statistics);
  comm_stats_add(kOptical, bexite_pri_statistics);
  comm_stats_add(kOptical, optical_led_switch_statistics);
  bexite_pri_event_hook = optical_mask_report;
  for (const u32 mode : {kHeartRateIdleKey, kFerraneIdleKey}) hw_arbiter_reset(mode);
  optical_usage_clear();
  return bexite_pri.add_client({optical_frame_handler_gen2, optical_restart_notify, optical_handle_request});
}
}  // namespace

REGISTER_START(optical_core, start_optical_core);
