// While the host is asleep, switches the display and this core off until the next frame is due.
#pragma once
#include "display/library/event_source.h"

namespace GXV {

class DisplayRest {
 public:
  class Display {
   public:
    virtual bool is_host_asleep() const = 0;
    virtual bool is_swap_pending() const = 0;
    virtual bool has_new_settings() const = 0;  // whether there are settings that need another frame
    virtual void set_enabled(bool on) = 0;
    virtual void hold_core(bool on) = 0;  // keeps the core awake

   protected:
    ~Display() = default;
  };

  explicit DisplayRest(Display& display) : display_(display) {}
  void init(KSQ_workloop& workloop) { changed_.init<&DisplayRest::follow>(*this, workloop); }

  // The display is switched off after the current frame; has no effect while the host is awake.
  void rest_until_next_frame() { want(true); }
  void come_back() { want(false); }  // called when a frame is due
  void swap_is_over();
  void host_woke_up();

  // Must be triggered when this core wakes up.
  UPInterruptEventSource& power_changes() { return changed_; }

 private:
  void want(bool rest);
  void follow();
  void end();
  void hold_core(bool on);

  Display& display_;
  UPInterruptEventSource changed_;
  bool is_wanted_ = false, is_resting_ = false, holds_core_ = false;
};

}  // namespace GXV
