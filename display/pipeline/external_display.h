// Handles an external display that can be disconnected. The host is notified when it is connected, receives the modes
// that the pipe supports, and selects one.
//
// All functions must be called in the gate of the framebuffer.
#pragma once
#include "display/library/workloop.h"
#include "display/video/video_interface.h"

namespace GXV {

class ExternalDisplay {
 public:
  // The functions of the pipe that an external display needs.
  class Pipe {
   public:
    virtual VideoInterface& video_interface() = 0;  // the link to the display
    // Called when the display was disconnected (`changes_mode` is false), and before the display gets another mode
    // (`changes_mode` is true). Before a change of the mode, the caller has already begun a change of the display's
    // power (DisplayPower::PowerSequence).
    virtual void on_display_lost(bool changes_mode) = 0;
    // Called when the link has a new mode; the display becomes visible again.
    virtual GXVStatus on_mode_changed() = 0;
    virtual void removeProperty(const char* name) = 0;

   protected:
    ~Pipe() = default;
  };

  ExternalDisplay(UPWorkloop& workloop, Pipe& pipe) : workloop_(workloop), pipe_(pipe) {}

  void on_connection_changed(bool is_connected);
  void on_host_started();  // called when the host's driver has started; notifies it if a display is connected

  GXVStatus choose_mode(u32 colour_id, u32 timing_id);
  // The next change of the mode is made even if the link already has this mode.
  void force_next_mode_change() { forces_mode_ = true; }
  bool is_changing_mode() const { return is_changing_mode_; }

  void on_link_ready() { uses_link_ = true; }
  bool has_link() const { return uses_link_ && pipe_.video_interface().is_display_connected(); }

 private:
  void announce_display_to_host();
  void videointerface_filter_modes();  // removes the modes that the pipe does not support
  GXVStatus change_mode(u32 colour_id, u32 timing_id);

  UPWorkloop& workloop_;
  Pipe& pipe_;
  bool is_connected_ = false, is_changing_mode_ = false, forces_mode_ = false;
  bool uses_link_ = false;  // whether the link has become ready since the last change of the mode
};

}  // namespace GXV
