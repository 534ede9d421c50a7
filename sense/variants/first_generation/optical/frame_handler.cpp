// Handles every frame of the front end, and the work between two frames: switches of modes and algorithms, and new
// settings of the chip.
#include "sense/accelerometer/accelerometer.h"
#include "sense/heart_rate/device/gain_steps.h"
#include "sense/optical/algorithm.h"
#include "sense/optical/events.h"
#include "sense/optical/features/features.h"
#include "sense/optical/frame_lock.h"
#include "sense/optical/frame_queue.h"
#include "sense/optical/front_end.h"
#include "sense/optical/gain_control/gain_control.h"
#include "sense/optical/gain_control/settings.h"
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
#include "sense/skin_contact/episodes/pimbo.h"
#include "sense/variants/first_generation/optical/algorithm_runs.h"
#include "sense/variants/first_generation/optical/arbiter.h"
#include "sense/variants/first_generation/optical/frame_builder.h"
#include "sense/variants/first_generation/optical/scan_patterns.h"
#include "sense/variants/first_generation/orvane/orvane_pri.h"

namespace {
FrameQueue<OpticalFrame, 40> frames;

// Passes waiting frames to the algorithms. Frames wait for their motion data, except before a change of algorithms or
// modes (`is_last`).
void run_algorithms(bool is_last) {
  frames.release(algorithms_need_motion(), !is_last, [](OpticalFrame& frame, const MotionSample& motion) {
    frame.motion_section.time = optical_report_time(frame.sample_section.time);
    optical_features_step({.time = frame.sample_section.time,
                           .samples = frame.sample,
                           .codes = std::span(frame.sample_codes.codes).first(frame.sample_codes.count),
                           .context = frame.context,
                           .motion = motion,
                           .temperature = frame.temperature});
    hw_arbiter_run_lists(&frame);
    motion_update_statistics(frame.context);
  });
}

void optical_event_send(u64 time, u8 on) {
  const struct [[gnu::packed]] {
    u8 report = 0x33;
    u64 time;
    u8 on;
    u32 running, enabled;
  } event{.time = time,
          .on = on,
          .running = optical_alg_running_mask_all(),
          .enabled = optical_alg_enabled_mask_all()};
  static_assert(sizeof event == 18);
  static constinit StateReport state_report(kOptical);
  optical_send_state_report(state_report, &event, sizeof event);
}

// Called when the front end measures with the latest configuration: starts the modes and algorithms that have waited
// for it.
void on_configuration_confirmed(u32* flags) {
  hw_arbiter_confirm_configuration();
  if (front_end_state() == FrontEndState::idle)
    latest_optical_frame_state.state = LatestOpticalFrameState::kIdle;
  set_expected_scan_pattern(hw_arbiter_in_force.pattern);
  if (optical_is_mode_switch_waiting()) optical_mode_switch_end(flags);
  if (optical_switch.waits) optical_alg_switch(flags);
  optical_event_send(_ksq_timebase_now(), orvane_pri.saturation.is_monitored());
}

void record_usage(const OpticalFrame& frame) {
  const u64 requests = frame.sample_codes.requests;
  latest_optical_frame_state = {frame.sample_section.time, requests, LatestOpticalFrameState::kMeasuring};
  optical_record_usage(
      frame.context.running, frame.context.enabled,
      {hw_arbiter_rate(kHeartRateGroup, requests, false), hw_arbiter_rate(kFerraneGroup, requests, false)},
      std::span(frame.sample).first(frame.sample_codes.count));
}

RunningOpticalModes running_modes;

// FrameStatus flags for the next frame; they report changes of algorithms or modes since the previous one.
u32 pending_flags;

// During an episode of Pimbo, requests the measurements whose LEDs gain control adjusts, even if no algorithm needs
// them.
void request_gain_control() {
  constexpr u32 kPimboClients[] = {kAgcFirstPimboClient, kAgcSecondPimboClient, kAgcThirdPimboClient};
  pimbo.requests = 0;
  for (const u32 client : kPimboClients)
    if (agc_active_client_mask() >> client & 1)
      pimbo.requests = agc_client_key(client, optical_shared_sample_rate());
}

// Programs the front end with the requests made since the last frame.
void program_front_end(bool may_switch) {
  if (!front_end_may_be_programmed()) return;
  optical_apply_settings();
  request_gain_control();
  if (may_switch) optical_begin_mode_switches(&pending_flags);
  hw_arbiter_apply();
  hw_arbiter_write_deferred_settings();
  hw_arbiter_update_leds();
}

void optical_frame_handler(const OrvaneFrame& measured) {
  const LockGuard guard(optical_frame_lock);
  if (optical_modes_are_suspended()) return;
  hw_arbiter_frame_is_stable = !(measured.flags & kOrvaneSettingsPending);
  u32 flags = pending_flags;
  pending_flags = 0;
  if (measured.flags & kOrvaneRestarted) flags |= kFrameRestarted;
  if (!hw_arbiter_frame_is_stable) flags |= kFrameUnstable;
  if (measured.flags & kOrvaneConfigured) {
    flags |= kFrameConfigurationApplied;
    on_configuration_confirmed(&flags);
  }
  const bool is_measured = orvane_pri.is_measuring() && hw_arbiter_in_force.pattern != kNoScanPattern;
  const u32 endings = front_end_may_be_programmed() ? optical_flags_of_ending_modes() : 0;
  if (is_measured) {
    OpticalFrame& frame = frames.next();
    if (!build_optical_frame(measured, flags | endings, frame)) {
      pending_flags = flags;  // the next frame reports the flags of this discarded one
      orvane_pri_reset();
      return;
    }
    if (optical_settings.enables[kFrameRecords])
      optical_iface_send(&orvane_pri.build_host_frame(), sizeof measured);
    {
      const ProbedScope probe(kGainControlProbe);
      const auto codes = std::span(frame.sample_codes.codes).first(frame.sample_codes.count);
      agc_step(std::span(frame.sample).first(codes.size()), codes, frame.sample_section.time);
      record_gain_steps(codes, frame.sample_section.time);
      frame.context.gain_flags = agc_unsettled_measurement_mask();
    }
    record_usage(frame);
    if (running_modes.update(flags | endings)) restart_frame_numbers_of_algorithms();
    frames.add();
    run_algorithms(endings != 0);
  } else {
    // The algorithms of a new mode wait for its first frame with samples.
    pending_flags = running_modes_after_frame(0, flags);
  }
  program_front_end(endings != 0 || !is_measured);
}

// A silent chip sends no frame that confirms a change of modes, or that could be the last one of a mode.
void change_modes_of_unresponsive_chip() {
  on_configuration_confirmed(&pending_flags);
  const u32 endings = optical_flags_of_ending_modes();
  run_algorithms(true);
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

void optical_frame_restart() { optical_send_ready_reports({kOptical, kTelurix, kFerrane, kVandrel}); }

bool start_optical_core() {
  comm_stats_add(kOptical, frames.statistics);
  comm_stats_add(kOptical, orvane_pri.errors.statistics);
  comm_stats_add(kOptical, optical_led_switch_statistics);
  for (const u32 mode : {kHeartRateIdleKey, kFerraneIdleKey, kVandrelIdleKey}) hw_arbiter_reset(mode);
  optical_usage_clear();
  orvane_pri.saturation.on_changed = optical_event_send;
  // The movement statistics always run. The second generation's continuous heart rate switches them on and off.
  accel_svc_set_client_field(kAccelStatisticsClientId, kAccelClientEnabled, 1);
  return orvane_pri.add_client({optical_frame_handler, optical_frame_restart, optical_handle_request});
}
}  // namespace

REGISTER_START(optical_core, start_optical_core);
