// Selects how frames are shown. By default, this core writes the registers of each frame itself and waits for the end
// of the frame. In normal mode, this core only stores the register values of each frame in a command, and may then
// sleep. At the time of the frame, the display's own controller starts the command, and a separate engine writes the
// registers (frame_manager.h).
//
// The mode changes between two frames. All functions must be called in the gate of the framebuffer.
#pragma once
#include <optional>

#include "display/library/event_source.h"
#include "display/pipeline/pipe/frame_manager.h"

class UnifiedPipeline;

namespace GXV {

class RunModeManager final : public PropertyOwner, UPTSQManager::Listener {
 public:
  RunModeManager(UnifiedPipeline& framebuffer, PipeServices& pipe, const ControllerSettings::Blocks& blocks);

  RunMode current() const { return current_; }
  bool is_normal() const { return current_ == RunMode::normal; }
  bool is_outside_normal_mode() const { return !is_normal(); }
  bool fill_frame_periods(FrameTiming* timing) const { return settings_.fill_frame_periods(timing); }

  // Changes the mode as soon as no frame is being shown.
  GXVStatus set_run_mode_safe(RunMode target);
  GXVStatus reset_and_set_mode(RunMode target);  // discards frames that the controller will never complete
  bool run_mode_change_pending() const { return is_changing_; }
  GXVStatus ready_for_run_mode_change();
  // Performs a requested change of the mode; returns false if no swap may begin yet.
  bool change_mode_gated();

  // These functions are called when the pipe is started, switched on and switched off. After the pipe was switched on,
  // enter_target_run_mode() restores the selected mode.
  void did_boot();
  void select_mode();  // called when the host's driver has started; selects normal mode if it is possible
  void will_power_on() { static_cast<void>(set_run_mode(RunMode::immediate)); }
  void did_power_on() { static_cast<void>(set_run_mode(RunMode::automatic)); }
  // Enters the selected mode. To enter or leave normal mode, the panel's timings must run, because only then can the
  // display's controller take over the frames from this core or return them.
  GXVStatus enter_target_run_mode();
  void prepare_to_stop_timing_generator() {
    if (is_normal()) static_cast<void>(set_run_mode(RunMode::automatic));
  }
  void will_power_off();
  void did_power_off() { static_cast<void>(set_run_mode(RunMode::off)); }
  void stop_ctrl_cpu();  // stops the controller regardless of its state

  // Queues a frame whose registers are written by the engine (display/stream/engine.h). Does nothing in modes in which
  // this core writes the registers itself.
  void queue_frame(u64 due, u32 frame, bool measures_wear_in_always_on_mode) {
    if (engine_writes_registers(current_)) frames_.queue_frame(due, frame, measures_wear_in_always_on_mode);
  }
  void frame_done() { frames_.retire_frames(); }

 private:
  class Timeout;

  GXVStatus apt_normal_mode_changed();
  GXVStatus set_run_mode(RunMode target);
  GXVStatus enter_mode(RunMode next);
  GXVStatus enter_mode_or_fall_back(RunMode target);
  GXVStatus request_normal_mode();
  void leave_normal_mode();
  void request_pipe_reset();
  void reset_display();

  GXVStatus on_property_changed(RuntimeProperty, bool) override { return apt_normal_mode_changed(); }
  void activeq_callback_gated(u32 frame, u64 time) override;
  void m3_info_callback_gated(const FrameInfo& info) override;
  void m3_event_callback_gated(const ControllerEvent& event) override;

  UnifiedPipeline& framebuffer_;
  PipeServices& pipe_;
  UPBlock_SWMPR& panel_settings_;

  RunMode current_ = RunMode::off, target_ = RunMode::automatic;
  ControllerSettings settings_;
  UPTSQManager frames_;
  // `allows_normal_`: the host may request normal mode. `is_unavailable_`: normal mode has failed.
  bool allows_normal_ = true, is_unavailable_ = false;
  std::optional<bool> was_normal_;  // last value of "NormalModeActive" in the host's registry

  bool is_changing_ = false;         // whether a change of the mode was requested and is not complete yet
  bool has_timeout_ = true;          // whether calls that wait for a change give up after a while
  bool is_entering_target_ = false;  // whether enter_target_run_mode() is active
  // The mode that was requested; empty again while the change to it is being made.
  std::optional<RunMode> requested_;
  GXVStatus status_{};  // result of the last change of the mode
  // A reset can become necessary again while the display is being reset.
  bool needs_reset_ = false, is_resetting_ = false;
  UPTimerEventSource timeout_;  // limits the time for which a reset waits for the current frame

  Property<RuntimeProperty::enableNormalMode> normal_mode_;
};

}  // namespace GXV
