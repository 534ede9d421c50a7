// Queues frames for the engine that writes their registers, and controls the display's own controller, which starts
// each frame at its time. The controller runs only in normal mode. In streamed mode, the engine executes a frame's
// command as soon as it is due.
#pragma once
#include "display/cpu/frame_controller.h"
#include "display/cpu/timestamp_queue.h"
#include "display/pipeline/pipe/controller_properties.h"
#include "display/pipeline/pipe/controller_settings.h"
#include "display/stream/commands.h"

namespace GXV {

class UPTSQManager final : PropertyOwner {
 public:
  class Listener {  // called on the thread that handles the controller's messages
   public:
    virtual void m3_event_callback_gated(const ControllerEvent& event) = 0;
    // Called when a frame is displayed. `time` is the time of the controller's clock.
    virtual void activeq_callback_gated(u32 frame, u64 time) = 0;
    virtual void m3_info_callback_gated(const FrameInfo& info) = 0;

   protected:
    ~Listener() = default;
  };

  UPTSQManager(PipeServices& pipe, Listener& listener);

  void did_boot();

  // Between start_engine() and release_engine(), the engine writes the registers of all frames.
  bool start_engine();
  void start_timebase() { queue_.start_timebase(); }  // starts the clock that determines when frames are due
  void release_engine() { pipe_.stream.attachBackEnd(nullptr); }
  // Queues a frame whose register values have been written to the stream.
  void queue_frame(u64 due, u32 frame, bool measures_wear_in_always_on_mode);
  void retire_frames();  // called when all queued frames are complete

  // These functions control the display's controller.
  GXVStatus power_up_ctrl_cpu(ControllerSettings& settings);
  GXVStatus wait_for_mode_change(bool normal);  // waits until the controller has entered or left normal mode
  void stop_M3();                               // stops the controller regardless of its state
  void power_down_M3();
  u64 to_local_time(u64 controller_time) const { return controller_time + static_cast<u64>(queue_.offset()); }

 private:
  void end_previous_normal_mode();
  void init_mailboxes();
  void set_mailboxes_enabled(bool on);
  GXVStatus on_property_changed(RuntimeProperty id, bool is_new) override;

  PipeServices& pipe_;
  Listener& listener_;
  Ref<GXVPIODMAManager> engine_;
  Ref<GXVVelkoRegStmAPIODMA> commands_;
  APTM3Hal_v1 controller_;
  UPTSQ_Hal_v1 queue_;
  Ref<CmdModeMailboxHandler> mailboxes_;
  u32 queued_ = 0;           // number of queued frames that are not complete
  bool is_normal_ = false;   // the mode that the controller has reported
  bool has_timeout_ = true;  // whether `wait_for_mode_change` times out if the controller does not answer
  Property<RuntimeProperty::enableAPTLogs> logs_;
  ControllerProperties controller_properties_{pipe_.properties};
};

}  // namespace GXV
