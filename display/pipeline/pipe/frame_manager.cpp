#include "display/pipeline/pipe/frame_manager.h"

#include "display/library/log.h"
#include "display/library/wait.h"
#include "display/platform/devices.h"
#include "display/platform/gxv_boot_args.h"

namespace GXV {
namespace {
union RunModeStatus {
  static constexpr u32 offset = 0x4'5808;
  u32 word = 0;
  Bit32<0> is_normal;
};
union ModeChangeStatus {
  static constexpr u32 offset = 0x4'5828;  // interrupt status, which includes the end of a mode change
  u32 word = 0;
  Bit32<0> is_done;
};
union StopRequest {
  static constexpr u32 offset = 0x8E18;
  u32 word = 0;
  Bit32<0> stops;
  Bit32<3> has_stopped;
};
}  // namespace

UPTSQManager::UPTSQManager(PipeServices& pipe, Listener& listener)
    : pipe_(pipe),
      listener_(listener),
      controller_(pipe.stream),
      queue_(pipe.stream),
      logs_(pipe.properties, *this, false) {}

void UPTSQManager::did_boot() {
  has_timeout_ = gxv_boot_arg("gxv_mode_change_timeout", true);
  logs_.reset(gxv_boot_arg("gxv_apt_logs", false));
  controller_properties_.did_boot();
  end_previous_normal_mode();
}

// If only this image has restarted, the controller can still be in normal mode. It can also be about to enter or leave
// this mode, which it does after the current frame. Each request switches to the other mode, so this function must not
// send one before that.
void UPTSQManager::end_previous_normal_mode() {
  constexpr u32 kTwoFrames = 34'000;  // in microseconds
  const bool is_running = controller_.get_state() == M3Hal_v1::State::running;
  if (is_running) sleep_for(kTwoFrames);
  is_normal_ = pipe_.stream.read<RunModeStatus>().is_normal;
  if (is_normal_) static_cast<void>(wait_for_mode_change(false));
  if (is_running) controller_.set_state(M3Hal_v1::State::stopped);
}

GXVStatus UPTSQManager::on_property_changed(RuntimeProperty, bool) {
  if (mailboxes_) mailboxes_->prints = logs_;
  return GXV_OK;
}

// --- The engine ------------------------------------------------------------------------------------------------------

// Starts the engine, which writes the registers of each frame from a command. Each command must be contiguous, even at
// the end of the ring, because the engine must never execute only a part of it.
bool UPTSQManager::start_engine() {
  constexpr u32 kWords = 32'768;
  if (!engine_) engine_ = GXVPIODMAManager::create({.registers = pipe_.stream.window()});
  if (engine_ && !commands_)
    commands_ = GXVVelkoRegStmAPIODMA::create(engine_, {.words = kWords, .has_contiguous_commands = true});
  // The host may have switched the display off before it provided the memory for the commands.
  if (!commands_ || !pipe_.stream.has_power) return false;
  engine_->gate.runAction([this] { commands_->discard_commands_gated(); });
  queued_ = 0;
  pipe_.stream.attachBackEnd(commands_.get());
  return true;
}

void UPTSQManager::queue_frame(u64 due, u32 frame, bool measures_wear_in_always_on_mode) {
  UPTSQ_Hal_v1::Entry entry{
      .due = due, .frame = frame, .measures_wear_in_always_on_mode = measures_wear_in_always_on_mode};
  ++queued_;
  commands_->flush([this, &entry](u64 command, u32 push_command) {
    entry.command = command;
    entry.push_command = push_command;
    queue_.post(entry);
  });
}

void UPTSQManager::retire_frames() {
  if (const u32 count = std::exchange(queued_, 0))
    engine_->gate.runAction([&] { engine_->retire_commands(count); });
}

// --- The controller --------------------------------------------------------------------------------------------------

void UPTSQManager::init_mailboxes() {
  mailboxes_ = make<CmdModeMailboxHandler>();
  mailboxes_->set_event_callback(
      [this](const ControllerEvent& event) { listener_.m3_event_callback_gated(event); });
  mailboxes_->set_info_callback([this](const FrameInfo& info) { listener_.m3_info_callback_gated(info); });
  mailboxes_->set_active_callback(
      [this](u32 frame, u64 time) { listener_.activeq_callback_gated(frame, time); });
  mailboxes_->init(controller_, display_controller_line);
  mailboxes_->gate.runAction(
      [&] { mailboxes_->set_event_mask_gated(ControllerSettings::kRequiredEventMask); });
  mailboxes_->prints = logs_;
  queue_.on_offset_measured = [this](s64 ticks) { mailboxes_->set_time_offset(ticks); };
}

// Enables or disables the mailboxes of the display's controller. Its outbox, which contains the messages to this core,
// is disabled last, so that the last messages are still received.
void UPTSQManager::set_mailboxes_enabled(bool on) {
  mailboxes_->gate.runAction([&] {
    if (on) mailboxes_->set_outbox_enabled_gated(true);
    mailboxes_->set_enable_gated(on);
    if (!on) mailboxes_->set_outbox_enabled_gated(false);
  });
}

GXVStatus UPTSQManager::power_up_ctrl_cpu(ControllerSettings& settings) {
  if (!mailboxes_) init_mailboxes();
  set_mailboxes_enabled(true);
  controller_.set_state(M3Hal_v1::State::held_in_reset);
  if (const GXVStatus status = controller_.program_mems(true); status != GXV_OK) {
    log_error("%s: program_M3_mems failed: 0x%x\n", __func__, status);
    return status;
  }
  if (const GXVStatus status = settings.program_M3_SW_regs(); status != GXV_OK) {
    log_error("%s: program_M3_SW_regs failed with 0x%x\n", __func__, status);
    return status;
  }
  log_error("GXV: clearing M3 reset\n");
  controller_.set_state(M3Hal_v1::State::running);
  queue_.start_timebase();
  return GXV_OK;
}

GXVStatus UPTSQManager::wait_for_mode_change(bool normal) {
  constexpr u32 kTries = 600, kPause = 5000;  // the pause is in microseconds
  log_error("GXV wait_for_mode_change\n");
  queue_.request_mode_change();
  GXVStatus status = GXV_OK;
  for (u32 i = 0; is_normal_ != normal && status == GXV_OK;) {
    if (pipe_.stream.read<ModeChangeStatus>().is_done) {
      is_normal_ = pipe_.stream.read<RunModeStatus>().is_normal;
      pipe_.stream.writeDirect(ModeChangeStatus{1});
    } else if (i == kTries && has_timeout_) {
      status = GXV_TIMED_OUT;
    } else {
      ++i;
      sleep_for(kPause);
    }
  }
  log_error("GXV wait_for_mode_change complete [%x]\n", status);
  return status;
}

void UPTSQManager::stop_M3() {
  constexpr u32 kTries = 100, kPause = 10'000;  // the pause is in microseconds
  StopRequest request;
  request.stops = 1;
  pipe_.stream.writeDirect(request);
  wait_for(kTries, kPause, [this] { return pipe_.stream.read<StopRequest>().has_stopped; });
}

void UPTSQManager::power_down_M3() {
  controller_.set_state(M3Hal_v1::State::stopped);
  set_mailboxes_enabled(false);  // after the controller, so that no message is left for its next start
}

}  // namespace GXV
