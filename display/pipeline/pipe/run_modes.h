// Who runs the frames. As long as the host says nothing this core does: it writes the registers of each and waits for its
// end. In normal mode the display's own controller does it (frame_manager.h): a frame's registers are written by an engine,
// out of a command that the controller starts when the frame's time has come, and this core may sleep.
//
// The mode changes between two frames. All of it belongs to the framebuffer's gate.
#pragma once
#include <optional>

#include "display/library/event_source.h"
#include "display/pipeline/pipe/frame_manager.h"

class UnifiedPipeline;

namespace GXV {

class RunModes final : public PropertyOwner, UPTSQManager::Listener {
 public:
  RunModes(UnifiedPipeline& framebuffer, PipeServices& pipe, const ControllerSettings::Blocks& blocks);

  RunMode current() const { return current_; }
  bool is_normal() const { return current_ == RunMode::normal; }
  bool is_not_normal() const { return !is_normal(); }
  bool fill_frame_periods(FrameTiming* timing) const { return settings_.fill_frame_periods(timing); }

  // A change waits until no frame is under way.
  GXVStatus set_run_mode_safe(RunMode target);
  GXVStatus leave_lost_frames(RunMode target);  // which the controller will never end
  bool run_mode_change_pending() const { return is_changing_; }
  GXVStatus ready_for_run_mode_change();
  bool change_gated();  // if somebody waits for it. False: no swap may begin yet

  // As the pipe goes on and off. What was chosen comes back with the power.
  void did_boot();
  void choose();  // the host's driver is there: normal, if that is possible
  void will_power_on() { static_cast<void>(set_run_mode(RunMode::direct)); }
  void did_power_on() { static_cast<void>(set_run_mode(RunMode::automatic)); }
  // The controller takes over and hands back only while the panel is being refreshed.
  GXVStatus set_target_run_mode() { return enter_or_fall_back(target_); }
  void will_stop_timings() {
    if (is_normal()) static_cast<void>(set_run_mode(RunMode::automatic));
  }
  void will_power_off();
  void did_power_off() { static_cast<void>(set_run_mode(RunMode::off)); }
  void stop_ctrl_cpu();  // whatever it is doing

  void queue_frame(u64 due, u32 frame, bool counts_always_on) {  // if the engine writes its registers
    if (uses_engine(current_)) frames_.queue_frame(due, frame, counts_always_on);
  }
  void frame_done() { frames_.retire_frames(); }

 private:
  class Patience;

  GXVStatus apt_normal_mode_changed();
  GXVStatus set_run_mode(RunMode target);
  GXVStatus enter(RunMode next);
  GXVStatus enter_or_fall_back(RunMode target);
  GXVStatus request_normal_mode();
  void leave_normal();
  void request_reset();
  void reset_display();

  GXVStatus property_changed(RuntimeProperty, bool) override { return apt_normal_mode_changed(); }
  void activeq_callback_gated(u32 frame, u64 time) override;
  void m3_info_callback_gated(const FrameInfo& info) override;
  void m3_event_callback_gated(const ControllerEvent& event) override;

  UnifiedPipeline& framebuffer_;
  PipeServices& pipe_;
  UPBlock_SWMPR& panel_settings_;

  RunMode current_ = RunMode::off, target_ = RunMode::automatic;
  ControllerSettings settings_;
  UPTSQManager frames_;
  bool allows_normal_ = true, is_unavailable_ = false;  // the host may ask for normal mode; it does not work
  std::optional<bool> was_normal_;                      // as the host's registry has it

  bool is_changing_ = false, gives_up_ = true;
  std::optional<RunMode> requested_;  // none: it is being made
  GXVStatus status_{};                // of the last change
  bool needs_reset_ = false, is_resetting_ = false;
  UPTimerEventSource patience_;  // with the frame that a reset waits for

  Property<RuntimeProperty::enableNormalMode> normal_mode_;
};

}  // namespace GXV
