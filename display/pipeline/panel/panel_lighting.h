// When the panel lights up: once its link is ready, and there is something to see. Some panels flash if that goes too fast.
// Then each step takes its time, and frames wait for the last one:
//
//   dark -> powered -> link ready -(109 ms)-> may light -> lit -(20 ms)-> steady
//
// All others are always steady.
#pragma once
#include "display/library/event_monitor.h"

namespace GXV {

class PanelLighting {
 public:
  class Panel {
   public:
    virtual bool can_be_lit() const = 0;       // its link is ready
    virtual bool shows_something() const = 0;  // a frame has brought it
    virtual bool is_lit_by_host() = 0;         // whose driver is asked each time
    virtual void set_display_visible_gated(bool on) = 0;
    virtual void became_steady() = 0;

   protected:
    ~Panel() = default;
  };

  explicit PanelLighting(Panel& panel) : panel_(panel) {}
  void init(KSQ_workloop& workloop) {
    next_step_.init<&PanelLighting::flash_protection_step>(*this, workloop);
  }

  void protect_from_flash(bool is_lit);  // from now on; by the boot loader it may be lit already
  bool is_steady() const { return step_ == kSteady; }

  void turn_on(u64 earliest);  // ticks, from when on it may be lit; 0: at once
  void may_light_from(u64 earliest) { earliest_ = earliest; }
  void link_ready();
  void frame_shown() {
    if (waits_for_frame_) update_display_visible();
  }
  void turn_off();
  void lost_power();

 private:
  enum Step : u32 { kDark, kPowered, kLinkReady, kMayLight, kLit, kSteady };

  void enter(Step step, u32 microseconds);
  void flash_protection_step();
  void update_display_visible();

  Panel& panel_;
  Step first_step_ = kSteady, step_ = kSteady;  // without power; now
  bool is_wanted_ = false, waits_for_frame_ = false;
  u64 earliest_ = 0;
  UPEventMonitor next_step_;
};

}  // namespace GXV
