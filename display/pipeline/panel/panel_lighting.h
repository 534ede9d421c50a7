// Decides when the panel lights up: when its link is ready and there is a picture. Some panels flash if this happens
// too fast. For these, each step takes some time, and frames wait for the last step:
//
//   dark -> powered -> link ready -(109 ms)-> may light -> lit -(20 ms)-> steady
//
// Other panels are always steady.
#pragma once
#include "display/library/event_monitor.h"

namespace GXV {

class PanelLightUpSequence {
 public:
  class Panel {
   public:
    virtual bool can_be_lit() const = 0;           // whether the panel's link is ready
    virtual bool has_displayed_layer() const = 0;  // whether a frame was displayed
    // Returns whether the host lights the panel; asks the host's driver each time.
    virtual bool is_panel_lit_by_host() = 0;
    virtual void set_display_visible_gated(bool on) = 0;
    virtual void on_panel_light_steady() = 0;

   protected:
    ~Panel() = default;
  };

  explicit PanelLightUpSequence(Panel& panel) : panel_(panel) {}
  void init(KSQ_workloop& workloop) {
    next_step_.init<&PanelLightUpSequence::flash_protection_step>(*this, workloop);
  }

  // Enables the delays between the steps, for panels that could flash. `is_lit` is true if the boot loader has already
  // lit the panel.
  void protect_from_flashing(bool is_lit);
  bool is_panel_light_steady() const { return step_ == kSteady; }

  void turn_on(u64 earliest);  // `earliest`: time in ticks from which the panel may be lit; 0: immediately
  void set_earliest_light_up_time(u64 earliest) { earliest_ = earliest; }
  void on_link_ready();
  void on_frame_shown() {
    if (waits_for_frame_) update_display_visible();
  }
  void turn_off();
  void on_power_lost();

 private:
  enum Step : u32 { kDark, kPowered, kLinkReady, kReadyToLight, kLit, kSteady };

  void enter_step(Step step, u32 microseconds);
  void flash_protection_step();
  void update_display_visible();

  Panel& panel_;
  Step first_step_ = kSteady, step_ = kSteady;  // the step while the panel has no power, and the current step
  bool is_wanted_ = false, waits_for_frame_ = false;
  u64 earliest_ = 0;
  UPEventMonitor next_step_;
};

}  // namespace GXV
