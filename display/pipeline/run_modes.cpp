#include "display/pipeline/run_modes.h"

#include "display/blocks/swmpr.h"
#include "display/library/boot_arg.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/main/devices.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/registry/publications.h"
#include "kernel/threads/wait.h"

namespace GXV {
namespace {
union ModeState {
  static constexpr u32 offset = 0x4'5808;
  u32 word = 0;
  Bit32<0> is_normal;
};
union ModeChanged {
  static constexpr u32 offset = 0x4'5828;  // the pipe's interrupts
  u32 word = 0;
  Bit32<0> is_done;
};
union StopRequest {
  static constexpr u32 offset = 0x8E18;
  u32 word = 0;
  Bit32<0> stops;
  Bit32<3> has_stopped;
};
enum EventKind : u32 { kBurnInEvent = 3, kPipeEvent = 20 };
}  // namespace

RunModes::RunModes(UnifiedPipeline& framebuffer, PipeServices& pipe, UPBlock_SWMPR& panel_settings)
    : framebuffer_(framebuffer),
      pipe_(pipe),
      panel_settings_(panel_settings),
      controller_(M3Hal_v1::kFrames, pipe.stream),
      queue_(pipe.stream),
      normal_mode_(pipe.properties, *this, false),
      logs_(pipe.properties, *this, false),
      tells_events_(pipe.properties, *this, false),
      events_(pipe.properties, *this, 0),
      has_default_gray_(pipe.properties, *this, false) {}

// --- What is wanted --------------------------------------------------------------------------------------------------

void RunModes::choose() {
  if (!init_m3_timing_params()) {
    log_error("GXV Vx10 %s: init_m3_timing_params failed\n", "late_init_tarmac");
    is_unavailable_ = true;
  }
  is_chosen_ = gxv_boot_arg("gxv_force_normal_mode", !pipe_.is_headless) && !is_unavailable_;
  static_cast<void>(set_run_mode_safe(is_chosen_));
  normal_mode_.reset(is_normal_);
}

GXVStatus RunModes::property_changed(RuntimeProperty id, bool) {
  if (id == RuntimeProperty::enableAPTLogs && mailboxes_) mailboxes_->prints = logs_;
  if (id != RuntimeProperty::enableNormalMode || normal_mode_ == is_chosen_) return GXV_OK;
  if (normal_mode_ && is_unavailable_) return GXV_UNSUPPORTED;
  if (is_changing_) {
    log_error("GXV %s: run mode change already pending\n", "apt_normal_mode_changed");
    return GXV_BUSY;
  }
  const GXVStatus status = set_run_mode_safe(normal_mode_);
  if (status == GXV_OK) is_chosen_ = normal_mode_;
  return status;
}

// --- Between two frames ----------------------------------------------------------------------------------------------

GXVStatus RunModes::set_run_mode_safe(bool normal) {
  auto& gate = framebuffer_.workloop;
  while (is_changing_) gate.commandSleep(&is_changing_);
  if (normal == is_normal_) return GXV_OK;
  if (normal && is_unavailable_) return GXV_UNSUPPORTED;
  const TracedScope traced(0x3180'0150, is_normal_, normal);
  if (!framebuffer_.has_timings()) return normal ? GXV_OK : switch_to(false);  // did_power_on will do it
  is_changing_ = true;
  wants_normal_ = normal;
  framebuffer_.swap_begin_gated();
  while (is_changing_) gate.commandSleep(&is_changing_);
  return status_;
}

bool RunModes::change_gated(bool is_busy) {
  if (!is_changing_ && !needs_reset_) return true;
  if (is_busy) return false;
  reset_display();
  if (!is_changing_) return true;
  status_ = switch_to(wants_normal_);
  is_changing_ = false;
  UPWorkloop::commandWakeup(&is_changing_);
  return true;
}

void RunModes::did_power_on() {
  if (is_chosen_ && !is_unavailable_) static_cast<void>(switch_to(true));
}
void RunModes::will_power_off() {
  needs_reset_ = false;
  if (is_normal_) leave_normal();
  if (!std::exchange(is_changing_, false)) return;
  status_ = GXV_ERROR;
  UPWorkloop::commandWakeup(&is_changing_);
}

GXVStatus RunModes::switch_to(bool normal) {
  if (normal == is_normal_) return GXV_OK;
  if (!normal) return leave_normal(), GXV_OK;
  const GXVStatus status = enter_normal();
  if (status == GXV_OK) return status;
  log_error("%s: switch to normal mode failed with 0x%x\n", "request_normal_mode", static_cast<u32>(status));
  release_controller();
  pipe_.run_mode_changed(false);
  is_unavailable_ = true;
  return status;
}

// The controller has found that the pipe does not work as it should. The frame under way may still get to the glass.
void RunModes::request_reset() {
  constexpr u32 kPatience = 100;  // milliseconds
  if (!is_normal_) return log_error("GXV %s: unexpected run mode %d\n", "reset_display", 0);
  needs_reset_ = true;
  static_cast<void>(patience_.setTimeoutMS(kPatience));
  framebuffer_.swap_begin_gated();
}

// Whoever waits for another mode goes on waiting.
void RunModes::reset_display() {
  if (!std::exchange(needs_reset_, false)) return;
  patience_.cancel();
  const bool was_changing = std::exchange(is_changing_, false);
  framebuffer_.reset_display_gated();
  is_changing_ = was_changing;
}

// --- The controller --------------------------------------------------------------------------------------------------

bool RunModes::start_engine() {
  constexpr u32 kWords = 32'768;
  if (!engine_) engine_ = GXVPIODMAManager::create({.registers = pipe_.stream.window(), .submitter = this});
  if (engine_ && !commands_)
    commands_ = GXVVelkoRegStmAPIODMA::create(engine_, {.words = kWords, .keeps_whole = true});
  if (!commands_) return false;
  engine_->gate.runAction([this] { commands_->reset_gated(); });
  return true;
}

GXVStatus RunModes::enter_normal() {
  if (!start_engine()) return GXV_UNSUPPORTED;
  if (const GXVStatus status = power_up_ctrl_cpu(); status != GXV_OK) return status;
  queue_.request_mode_change();
  if (!wait_for_mode_change(true)) return GXV_TIMED_OUT;
  log_error("GXV: switch to normal mode succeeded\n");
  pipe_.stream.sink = commands_.get();
  is_normal_ = true;
  panel_settings_.set_running(true);
  framebuffer_.let_controller_speak(true);
  pipe_.run_mode_changed(true);
  return GXV_OK;
}

void RunModes::leave_normal() {
  constexpr u32 kTries = 100, kPause = 10'000;  // microseconds
  log_error("%s: request mode change: Auto\n", "set_run_mode");
  panel_settings_.set_running(false);
  framebuffer_.let_controller_speak(false);
  pipe_.stream.sink = nullptr;
  queue_.request_mode_change();
  if (!wait_for_mode_change(false))
    KSQ_abort("%s: auto_mode_change failed with 0x%x\n", "set_run_mode", GXV_TIMED_OUT);
  log_error("%s: disabling M3\n", "set_run_mode");
  StopRequest request;
  request.stops = 1;
  pipe_.stream.write_direct(request);
  for (u32 i = 0; i < kTries && !pipe_.stream.read<StopRequest>().has_stopped; ++i) sleep_for(kPause);
  is_normal_ = false;
  pipe_.run_mode_changed(false);
  release_controller();
}

void RunModes::release_controller() {
  if (mailboxes_) mailboxes_->set_enable(false);
  controller_.set_state(M3Hal_v1::State::stopped);
  pipe_.stream.sink = nullptr;
}

bool RunModes::wait_for_mode_change(bool normal) {
  constexpr u32 kTries = 100, kPause = 5000;  // microseconds
  log_error("GXV wait_for_mode_change\n");
  for (u32 i = 0; i < kTries; ++i) {
    if (pipe_.stream.read<ModeChanged>().is_done) {
      pipe_.stream.write_direct(ModeChanged{1});
      return pipe_.stream.read<ModeState>().is_normal == normal;
    }
    sleep_for(kPause);
  }
  return false;
}

GXVStatus RunModes::power_up_ctrl_cpu() {
  if (!mailboxes_) {
    CmdModeMailboxHandler::Listener& listener = *this;
    mailboxes_ = make<CmdModeMailboxHandler>(listener);
    mailboxes_->init(controller_, display_controller_line);
    patience_.init<&RunModes::reset_display>(*this, framebuffer_.workloop);
    mailboxes_->set_event_mask(1 << kBurnInEvent | 1 << kPipeEvent);
  }
  mailboxes_->prints = logs_;
  mailboxes_->set_enable(true);
  controller_.set_state(M3Hal_v1::State::held_in_reset);
  if (const GXVStatus status = controller_.program_mems(true); status != GXV_OK) return status;
  if (const GXVStatus status = program_M3_SW_regs(); status != GXV_OK) return status;
  log_error("GXV: clearing M3 reset\n");
  controller_.set_state(M3Hal_v1::State::running);
  queue_.start_timebase();
  mailboxes_->set_time_offset(queue_.offset());
  return GXV_OK;
}

// The frame's length is the panel's, and how long its link and the engine take is the board's.
bool RunModes::init_m3_timing_params() {
  times_.are_valid = pipe_.read_node_u32_array("swmpr-t-nclks", {&times_.link, 1}) &&
                     pipe_.read_node_u32_array("frame-duration-nclks", {&times_.frame, 1});
  if (!times_.are_valid) return false;
  const auto shown = make<OSDictionary>();
  shown->setObject("frame-duration-nclks", OSNumber::withNumber(times_.frame, 32));
  shown->setObject("piodma-t-nclks", OSNumber::withNumber(times_.engine, 32));
  shown->setObject("swmpr-t-nclks", OSNumber::withNumber(times_.link, 32));
  publish_named_os_dictionary("M3TimingParameters", shown.get());
  return true;
}

bool RunModes::fill_frame_periods(FrameTiming* timing) const {
  constexpr u64 kSecond = 1'000'000'000;
  if (!times_.are_valid) return false;
  const u64 nanoseconds = _ksq_timer_ticks_to_us(times_.frame) * 1000;
  if (timing) *timing = {(nanoseconds << 32) / kSecond, times_.frame, 0, 0, 0, 0};
  return true;
}

GXVStatus RunModes::program_M3_SW_regs() {
  if (!times_.are_valid && !init_m3_timing_params()) {
    log_error("%s: init_m3_timing_params failed\n", __func__);
    return GXV_REFUSED;
  }
  constexpr u32 kDefaultGray = 0x400'0000, kEvents = 1 << kBurnInEvent | 1 << kPipeEvent;
  const struct {
    u32 offset, value;
  } words[] = {{0x8000, 7},
               {0x8014, 10},
               {0x8018, 12},
               {0x801C, 16},
               {0x8020, 24},
               {0x8024, 30},
               {0x8008, times_.engine},
               {0x800C, times_.link},
               {0x8004, times_.frame},
               {0x8010, 0},
               {0x8028, 1},
               {0x802C, 6},
               {0x80DC, 0x8000 | (has_default_gray_ ? kDefaultGray : 0)},
               {0x8680, kEvents | (tells_events_ ? events_ : 0)},
               {0x80E4, 0xC}};
  for (const auto& [offset, value] : words) pipe_.stream.write_direct(offset, {&value, 1});
  return GXV_OK;
}

// --- Frames ----------------------------------------------------------------------------------------------------------

void RunModes::queue_frame(u64 due, u32 frame) {
  next_ = {.due = due, .frame = frame};
  commands_->flush();
}

void RunModes::submit(u64 address, u32 push_word) {
  next_.command = address;
  next_.push_word = push_word;
  queue_.post(next_);
}

void RunModes::frame_shown(u32 frame, u64 time) {
  framebuffer_.workloop.runAction([&] {
    if (!is_normal_) return;
    engine_->gate.runAction([this] { engine_->retire_commands(1); });
    framebuffer_.pipe().frame_presented(time + static_cast<u64>(queue_.offset()));
    framebuffer_.frame_done_gated(frame);
  });
}

void RunModes::frame_info(const FrameInfo& info) {
  framebuffer_.workloop.runAction([&] { framebuffer_.note_frame_info(info); });
}

void RunModes::controller_event(const ControllerEvent& event) {
  constexpr u32 kFailedStatistics = 3, kStatistics = 15, kNeedsReset = 16;
  if (event.kind == kBurnInEvent && event.code == kFailedStatistics)
    log_error("GXV %s: BIS WB FAIL %u\n", "m3_event_callback_gated", event.value);
  else if (event.kind == kBurnInEvent && event.code == kStatistics)
    framebuffer_.workloop.runAction([&] { framebuffer_.pipe().burn_in().frame_done(event.value); });
  else if (event.kind == kPipeEvent && event.code == kNeedsReset)
    framebuffer_.workloop.runAction([this] { request_reset(); });
  else if (event.kind == kPipeEvent)
    log_error("GXV %s: unexpected signal %d\n", "m3_event_callback_gated", event.code);
}

}  // namespace GXV
