// While the host is asleep, switches the display and this core off until the next frame is due.
#pragma once
#include <optional>

#include "display/library/event_source.h"

namespace GXV {

class DisplaySleep {
 public:
  class Display {
   public:
    virtual bool is_host_asleep() const = 0;
    virtual bool is_swap_pending() const = 0;
    virtual bool has_new_settings() const = 0;  // whether there are settings that need another frame
    virtual bool is_enabled() const = 0;
    virtual bool is_asleep() const = 0;  // whether the panel refreshes itself
    virtual void set_enabled(bool on) = 0;
    virtual void keep_core_awake(bool on) = 0;  // keeps the core awake

   protected:
    ~Display() = default;
  };

  explicit DisplaySleep(Display& display) : display_(display) {}
  void init(KSQ_workloop& workloop) { changed_.init<&DisplaySleep::update_state>(*this, workloop); }

  // The display is switched off after the current frame; has no effect while the host is awake.
  void sleep_until_next_frame() { request_sleep(true); }
  void wake_for_frame() { request_sleep(false); }  // called when a frame is due
  void on_swap_completed();
  // Called when the host enables or disables the display. It may do this before on_host_awake() is called, which must not
  // change the display again.
  void on_host_request() { was_enabled_.reset(); }
  void on_host_awake();

  // Must be triggered when this core wakes up.
  UPInterruptEventSource& power_change_event() { return changed_; }

 private:
  void request_sleep(bool on);
  void update_state();
  void keep_core_awake(bool on);

  Display& display_;
  UPInterruptEventSource changed_;
  bool is_requested_ = false, holds_core_ = false;
  // Whether the display was enabled when the host went to sleep; empty while the host is awake.
  std::optional<bool> was_enabled_;
};

}  // namespace GXV
