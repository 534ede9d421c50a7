// A display that can be unplugged: the host hears of it, learns which of its modes the pipe can make, and chooses one.
//
// All in the framebuffer's gate.
#pragma once
#include "display/library/workloop.h"
#include "display/video/video_interface.h"

namespace GXV {

class ExternalDisplay {
 public:
  // What it needs of the way to the glass.
  class Pipe {
   public:
    virtual VideoInterface& video() = 0;  // the display's link
    // There is no mode any more. Who changes one has the turn to change the display's power already.
    virtual void go_dark(bool changes_mode) = 0;
    virtual GXVStatus mode_changed() = 0;  // the link has another one, in which the display comes back
    virtual void removeProperty(const char* name) = 0;

   protected:
    ~Pipe() = default;
  };

  ExternalDisplay(UPWorkloop& workloop, Pipe& pipe) : workloop_(workloop), pipe_(pipe) {}

  void plugged(bool is_plugged);
  void host_is_there();  // and hears what it has missed

  GXVStatus choose_mode(u32 colour_id, u32 timing_id);
  void force_next_mode() { forces_mode_ = true; }  // even if the link has it already
  bool is_changing_mode() const { return is_changing_mode_; }

  void link_ready() { uses_link_ = true; }
  bool has_link() const { return uses_link_ && pipe_.video().is_plugged(); }

 private:
  void introduce();
  void videointerface_filter_modes();  // that the pipe can make
  GXVStatus change_mode(u32 colour_id, u32 timing_id);

  UPWorkloop& workloop_;
  Pipe& pipe_;
  bool is_plugged_ = false, is_changing_mode_ = false, forces_mode_ = false;
  bool uses_link_ = false;  // which has been ready since the last change
};

}  // namespace GXV
