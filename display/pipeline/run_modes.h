// Who runs the frames. As long as the host says nothing this core does: it writes the registers of each and waits for its
// end. In normal mode the display's own controller does it (display/cpu/frame_controller.h): a frame's registers are written
// by an engine, out of a command that the controller starts when the frame's time has come, and this core may sleep.
//
// The mode changes between two frames. All of it belongs to the framebuffer's gate.
#pragma once
#include "display/cpu/frame_controller.h"
#include "display/library/event_source.h"
#include "display/protocol/host_figures.h"
#include "display/registry/runtime_properties.h"
#include "display/stream/commands.h"

class UnifiedPipeline;

namespace GXV {

struct PipeServices;
class UPBlock_SWMPR;

class RunModes final : public PropertyOwner, CmdModeMailboxHandler::Listener, GXVPIODMAManager::Submitter {
 public:
  RunModes(UnifiedPipeline& framebuffer, PipeServices& pipe, UPBlock_SWMPR& panel_settings);

  bool is_normal() const { return is_normal_; }
  bool is_not_normal() const { return !is_normal_; }
  bool run_mode_change_pending() const { return is_changing_; }
  GXVStatus ready_for_run_mode_change() { return change_gated(false) ? GXV_OK : GXV_NOT_READY; }
  bool fill_frame_periods(FrameTiming* timing) const;  // false: the controller does not know them

  void choose();        // the host's driver is there: normal, if that is possible
  void did_power_on();  // back to what was chosen
  void will_power_off();
  bool change_gated(bool is_busy);  // if somebody waits for it. False: no swap may begin yet

  void queue_frame(u64 due, u32 frame);  // whose registers have been written

 private:
  GXVStatus set_run_mode_safe(bool normal);
  GXVStatus switch_to(bool normal);
  GXVStatus enter_normal();
  void leave_normal();
  bool start_engine();
  GXVStatus power_up_ctrl_cpu();
  GXVStatus program_M3_SW_regs();
  bool init_m3_timing_params();
  bool wait_for_mode_change(bool normal);
  void release_controller();
  void request_reset();
  void reset_display();

  GXVStatus property_changed(RuntimeProperty id, bool is_new) override;
  void submit(u64 address, u32 push_word) override;  // in the engine's gate
  void frame_shown(u32 frame, u64 time) override;
  void frame_info(const FrameInfo& info) override;
  void controller_event(const ControllerEvent& event) override;

  UnifiedPipeline& framebuffer_;
  PipeServices& pipe_;
  UPBlock_SWMPR& panel_settings_;

  Ref<GXVPIODMAManager> engine_;
  Ref<GXVVelkoRegStmAPIODMA> commands_;
  M3Hal_v1 controller_;
  UPTSQ_Hal_v1 queue_;
  Ref<CmdModeMailboxHandler> mailboxes_;
  UPTSQ_Hal_v1::Entry next_{};  // whose command is submitted now

  struct {
    u32 engine = 42'000, link = 0, frame = 0;  // cycles of the controller
    bool are_valid = false;
  } times_;

  bool is_normal_ = false, is_chosen_ = false, is_unavailable_ = false;
  bool is_changing_ = false, wants_normal_ = false;
  GXVStatus status_{};  // of the last change
  bool needs_reset_ = false;
  UPTimerEventSource patience_;  // with the frame that a reset waits for

  Property<RuntimeProperty::enableNormalMode> normal_mode_;
  Property<RuntimeProperty::enableAPTLogs> logs_;
  Property<RuntimeProperty::enableAPTEvents> tells_events_;
  Property<RuntimeProperty::aptEventsMask> events_;
  Property<RuntimeProperty::enableAPTDefaultGray> has_default_gray_;
};

}  // namespace GXV
