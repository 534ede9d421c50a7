// Frames whose registers the engine writes out of commands, and the display's own controller, which starts them when their
// time has come. It runs only in normal mode; without it a command is carried out as soon as it is due.
#pragma once
#include "display/cpu/frame_controller.h"
#include "display/cpu/timestamp_queue.h"
#include "display/pipeline/pipe/controller_settings.h"
#include "display/pipeline/pipe/controller_switches.h"
#include "display/stream/commands.h"

namespace GXV {

class UPTSQManager final : PropertyOwner {
 public:
  class Listener {  // on a thread of the controller's own
   public:
    virtual void m3_event_callback_gated(const ControllerEvent& event) = 0;
    virtual void activeq_callback_gated(u32 frame, u64 time) = 0;  // of its clock
    virtual void m3_info_callback_gated(const FrameInfo& info) = 0;

   protected:
    ~Listener() = default;
  };

  UPTSQManager(PipeServices& pipe, Listener& listener);

  void did_boot();

  // The engine. From its start to its end all frames go through it.
  bool start_engine();
  void start_timebase() { queue_.start_timebase(); }  // by which frames are due
  void release_engine() { pipe_.stream.attachBackEnd(nullptr); }
  void queue_frame(u64 due, u32 frame, bool counts_always_on);  // whose registers have been written
  void retire_frames();                                         // those that were queued are over

  // The controller
  GXVStatus power_up_ctrl_cpu(ControllerSettings& settings);
  GXVStatus wait_for_mode_change(bool normal);  // that it asks for
  void stop_M3();                               // whatever it is doing
  void power_down_M3();
  u64 local_time(u64 controllers) const { return controllers + static_cast<u64>(queue_.offset()); }

 private:
  void init_mailboxes();
  void listen_to_controller(bool on);
  GXVStatus property_changed(RuntimeProperty id, bool is_new) override;

  PipeServices& pipe_;
  Listener& listener_;
  Ref<GXVPIODMAManager> engine_;
  Ref<GXVVelkoRegStmAPIODMA> commands_;
  APTM3Hal_v1 controller_;
  UPTSQ_Hal_v1 queue_;
  Ref<CmdModeMailboxHandler> mailboxes_;
  u32 queued_ = 0;          // frames that are not over
  bool is_normal_ = false;  // as the controller says
  bool gives_up_ = true;    // on one that does not answer
  Property<RuntimeProperty::enableAPTLogs> logs_;
  ControllerSwitches switches_{pipe_.properties};
};

}  // namespace GXV
