#include "display/pipeline/pipe/run_modes.h"

#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/platform/gxv_boot_args.h"
#include "kernel/crash.h"

namespace GXV {

RunModeManager::RunModeManager(UnifiedPipeline& framebuffer, PipeServices& pipe,
                               const ControllerSettings::Blocks& blocks)
    : framebuffer_(framebuffer),
      pipe_(pipe),
      panel_settings_(blocks.panel_settings),
      settings_(pipe, blocks, current_),
      frames_(pipe, *this),
      normal_mode_(pipe.properties, *this, false) {}

// --- The requested mode ----------------------------------------------------------------------------------------------

void RunModeManager::did_boot() {
  has_timeout_ = gxv_boot_arg("gxv_mode_change_timeout", true);
  allows_normal_ = !gxv_boot_arg("gxv_disallow_normal_mode", pipe_.system_type == kSecondaryDisplaySystem);
  frames_.did_boot();
  timeout_.init<&RunModeManager::reset_display>(*this, framebuffer_.workloop);
}

void RunModeManager::select_mode() {
  if (!settings_.init_m3_timing_params()) {
    log_error("GXV Vx10 %s: init_m3_timing_params failed\n", "late_init_tarmac");
    is_unavailable_ = true;
  }
  const bool is_usual = allows_normal_ && !pipe_.is_headless && !pipe_.system_type;
  const bool is_wanted = gxv_boot_arg("gxv_force_normal_mode", is_usual) && !is_unavailable_;
  target_ = is_wanted ? RunMode::normal : RunMode::automatic;
  if (framebuffer_.is_refreshing_panel()) static_cast<void>(set_run_mode_safe(target_));
  normal_mode_.set_and_notify_host(pipe_.properties, target_ == RunMode::normal);
}

GXVStatus RunModeManager::apt_normal_mode_changed() {
  const RunMode wanted = normal_mode_ ? RunMode::normal : RunMode::automatic;
  if (normal_mode_ && (is_unavailable_ || !allows_normal_ || pipe_.is_headless)) return GXV_UNSUPPORTED;
  if (target_ == wanted) return GXV_OK;
  if (is_changing_ || is_entering_target_) {
    log_error("GXV %s: run mode change already pending\n", __func__);
    return GXV_BUSY;
  }
  const RunMode before = std::exchange(target_, wanted);
  if (!framebuffer_.is_refreshing_panel())
    return GXV_OK;  // the mode is applied when the panel's timings start
  log_error("GXV %s: requesting transtition to %s mode\n", __func__, normal_mode_ ? "normal" : "auto");
  const GXVStatus status = set_run_mode_safe(wanted);
  if (status == GXV_OK) return status;
  log_error("GXV %s: transition to %u failed with 0x%x\n", __func__, static_cast<u32>(wanted), status);
  if (normal_mode_) target_ = before;
  return status;
}

// --- Changes of the mode between two frames --------------------------------------------------------------------------

// Limits the total time for which a call waits for changes of the mode.
class RunModeManager::Timeout {
 public:
  explicit Timeout(RunModeManager& modes) : modes_(modes) {}

  GXVStatus sleep() {
    // `kFrame` is in microseconds; the wait ends after `kFrames` frames.
    constexpr u32 kFrame = 32'000, kFrames = 19;
    modes_.framebuffer_.workloop.commandSleep(&modes_.is_changing_,
                                              _ksq_timebase_now() + _ksq_timer_us_to_ticks(kFrame));
    if (++frames_ < kFrames || !modes_.has_timeout_) return GXV_OK;
    log_error("GXV %s: run mode change timed out\n", "set_run_mode_safe");
    return GXV_TIMED_OUT;
  }

 private:
  RunModeManager& modes_;
  u32 frames_ = 0;
};

GXVStatus RunModeManager::set_run_mode_safe(RunMode target) {
  if (target == RunMode::normal && is_unavailable_) return GXV_UNSUPPORTED;
  const TracedScope traced(TraceCode::mode_change_begin, static_cast<u32>(current_),
                           static_cast<u32>(target));
  Timeout timeout(*this);
  while (is_changing_)
    if (const GXVStatus status = timeout.sleep(); status != GXV_OK) return status;
  if (current_ == target) return GXV_OK;
  if (is_outside_normal_mode() && target != RunMode::normal) return set_run_mode(target);
  is_changing_ = true;
  requested_ = target;
  framebuffer_.swap_begin_gated();
  GXVStatus status = GXV_OK;
  while (is_changing_ && status == GXV_OK) status = timeout.sleep();
  if (status == GXV_OK) return status_;
  is_changing_ = false;
  requested_.reset();
  UPWorkloop::commandWakeup(&is_changing_);
  return is_outside_normal_mode() || target == RunMode::normal ? status : reset_and_set_mode(target);
}

GXVStatus RunModeManager::reset_and_set_mode(RunMode target) {
  log_error("set_run_mode_safe failed -- attempting emergency shutdown\n");
  framebuffer_.emergency_shutdown_gated();
  return set_run_mode(target);
}

GXVStatus RunModeManager::ready_for_run_mode_change() {
  if (!is_changing_) return GXV_ERROR;
  return change_mode_gated() ? GXV_OK : GXV_NOT_READY;
}

bool RunModeManager::change_mode_gated() {
  if (!is_changing_ && !needs_reset_) return true;
  if (framebuffer_.is_swap_pending() || is_resetting_) return false;
  reset_display();
  if (!is_changing_) return true;
  if (!requested_) return false;
  status_ = enter_mode_or_fall_back(*std::exchange(requested_, std::nullopt));
  is_changing_ = false;
  UPWorkloop::commandWakeup(&is_changing_);
  return true;
}

void RunModeManager::will_power_off() {
  needs_reset_ = false;
  static_cast<void>(set_run_mode(RunMode::immediate));
  if (is_resetting_ || !std::exchange(is_changing_, false)) return;
  requested_.reset();
  status_ = GXV_ERROR;
  UPWorkloop::commandWakeup(&is_changing_);
}

// Called when the display's controller reports that the pipe does not work correctly. The reset waits for a short time,
// so that the current frame can be completed.
void RunModeManager::request_pipe_reset() {
  constexpr u32 kTimeout = 100;  // longest wait for the current frame, in milliseconds
  if (!creates_frames(current_)) {
    log_error("GXV %s: unexpected run mode %d\n", "reset_display", static_cast<u32>(current_));
    return;
  }
  needs_reset_ = true;
  static_cast<void>(timeout_.set_timeout_ms(kTimeout));
  framebuffer_.swap_begin_gated();
}

// Resets the display if this was requested. Calls that wait for a change of the mode continue to wait.
void RunModeManager::reset_display() {
  if (!std::exchange(needs_reset_, false)) return;
  timeout_.cancel();
  is_resetting_ = true;
  framebuffer_.reset_display_gated();
  is_resetting_ = false;
  framebuffer_.kick_swap_begin();  // other swaps may have waited for the frame that the reset has ended
}

// --- Steps from mode to mode -----------------------------------------------------------------------------------------

GXVStatus RunModeManager::set_run_mode(RunMode target) {
  while (current_ != target) {
    const RunMode next = next_state(current_, target);
    if (const GXVStatus status = enter_mode(next); status != GXV_OK) return status;
    current_ = next;
  }
  if (creates_frames(target) && !framebuffer_.aot_enabled() &&
      std::exchange(was_normal_, is_normal()) != is_normal())
    framebuffer_.setPropertyBool("NormalModeActive", is_normal());
  return GXV_OK;
}

GXVStatus RunModeManager::enter_mode(RunMode next) {
  switch (next) {
    case RunMode::off: return GXV_OK;
    case RunMode::immediate:
      if (is_normal()) leave_normal_mode();
      pipe_.stream.write_base = VelkoRegisterStream::kImmediateWriteOffset;
      return GXV_OK;
    case RunMode::automatic:
      frames_.release_engine();
      pipe_.stream.write_base = 0;
      return GXV_OK;
    case RunMode::streamed:
      if (!frames_.start_engine()) return GXV_UNSUPPORTED;
      frames_.start_timebase();
      return GXV_OK;
    case RunMode::normal: return request_normal_mode();
  }
  return GXV_ERROR;
}

// Changes the mode. If this fails, selects the mode in which this core creates the frames.
GXVStatus RunModeManager::enter_mode_or_fall_back(RunMode target) {
  const GXVStatus status = set_run_mode(target);
  if (status == GXV_OK) return status;
  log_error("GXV %s: set_run_mode failed with 0x%x\n", "ready_for_run_mode_change", status);
  target_ = RunMode::automatic;
  static_cast<void>(set_run_mode(target_));
  return status;
}

// The firmware may call the host during this change. The host must not change the mode before it answers.
GXVStatus RunModeManager::enter_target_run_mode() {
  is_entering_target_ = true;
  const GXVStatus status = enter_mode_or_fall_back(target_);
  is_entering_target_ = false;
  return status;
}

GXVStatus RunModeManager::request_normal_mode() {
  // The engine needs memory from the host's driver. If it gets none, normal mode is not marked as unavailable, because
  // the driver may provide the memory later.
  if (is_unavailable_ || !frames_.start_engine()) return GXV_UNSUPPORTED;
  pipe_.stream.write_base = 0;
  GXVStatus status = frames_.power_up_ctrl_cpu(settings_);
  if (status == GXV_OK) status = frames_.wait_for_mode_change(true);
  if (status == GXV_OK) {
    log_error("GXV: switch to normal mode succeeded\n");
    pipe_.on_run_mode_changed(true);
    return status;
  }
  log_error("%s: switch to normal mode failed with 0x%x\n", __func__, status);
  frames_.power_down_M3();
  frames_.release_engine();
  pipe_.stream.write_base = VelkoRegisterStream::kImmediateWriteOffset;
  pipe_.on_run_mode_changed(false);
  is_unavailable_ = true;
  return status;
}

void RunModeManager::leave_normal_mode() {
  panel_settings_.deactivate();
  log_error("%s: request mode change: Auto\n", "set_run_mode");
  if (const GXVStatus status = frames_.wait_for_mode_change(false); status != GXV_OK)
    KSQ_abort("%s: auto_mode_change failed with 0x%x\n", "set_run_mode", status);
  log_error("%s: disabling M3\n", "set_run_mode");
  frames_.power_down_M3();
  frames_.release_engine();
  pipe_.on_run_mode_changed(false);
}

void RunModeManager::stop_ctrl_cpu() {
  frames_.stop_M3();
  static_cast<void>(set_run_mode(RunMode::immediate));
}

// --- Events of the controller ----------------------------------------------------------------------------------------

void RunModeManager::activeq_callback_gated(u32 frame, u64 time) {
  framebuffer_.workloop.runAction([&] {
    if (!is_normal()) return;
    frames_.retire_frames();
    framebuffer_.pipe().frame_presented(frames_.to_local_time(time));
    framebuffer_.frame_done_gated(frame);
    if (is_normal()) panel_settings_.activate();
  });
}

void RunModeManager::m3_info_callback_gated(const FrameInfo& info) {
  framebuffer_.workloop.runAction([&] { framebuffer_.add_frame_info(info); });
}

void RunModeManager::m3_event_callback_gated(const ControllerEvent& event) {
  constexpr u32 kFailedStatistics = 3, kStatistics = 15, kNeedsReset = 16;
  if (event.kind == ControllerSettings::kPipeEventKind) {
    if (event.code == kNeedsReset)
      framebuffer_.workloop.runAction([this] { request_pipe_reset(); });
    else
      log_error("GXV %s: unexpected signal %d\n", "m3_event_callback_gated", event.code);
  } else if (event.kind == ControllerSettings::kBurnInEventKind && event.code == kFailedStatistics) {
    log_error("GXV %s: BIS WB FAIL %llu\n", "m3_event_callback_gated",
              static_cast<unsigned long long>(event.value));
  } else if (event.kind == ControllerSettings::kBurnInEventKind && event.code == kStatistics) {
    framebuffer_.workloop.runAction([&] { framebuffer_.pipe().account_aot_time(); });
  }
}

}  // namespace GXV
