// The display goes on and off. Whoever wants another state says so, and the rest follows, one change after the other:
//
//   it is enabled, and has power or still a frame under way -> timings
//   it has timings, and power                               -> something to see
//
// In always-on mode the panel refreshes itself between two frames: then the display rests, without timings but as it was.
//
// The host may ask for another state while it is told of a change. That is kept until the change is over, as it waits for the
// host's answer.
#pragma once
#include <optional>

#include "display/library/workloop.h"

// What the display is to do. States that are to stay as they are, are not given.
struct DisplayStateRequest {
  std::optional<u32> enabled, powered;  // 0: off
  bool only_if_changed = true;
  bool waits_for_idle = true;  // until no swap is pending
};

namespace GXV {

class DisplayPower {
 public:
  class Display {
   public:
    virtual void await_pending_swap() = 0;
    virtual bool is_swap_pending() const = 0;
    virtual bool can_use_link() const = 0;
    virtual bool aot_enabled() const = 0;
    virtual void end_pacing() = 0;
    // What a change takes, in this order
    virtual void set_resting(bool on) = 0;  // the end of it comes after `show`
    virtual void hide() = 0;
    virtual void start_timings() = 0;
    virtual void stop_timings() = 0;
    virtual void did_stop_timings() = 0;
    virtual void show() = 0;
    virtual void may_light_up() = 0;
    virtual void display_state_changed(bool has_timings, bool is_visible) = 0;
    virtual void may_begin_next() = 0;  // swap

   protected:
    ~Display() = default;
  };

  DisplayPower(UPWorkloop& workloop, Display& display) : workloop_(workloop), display_(display) {}

  GXVStatus set_display_state_gated(const DisplayStateRequest& request);
  void force_display_state(const DisplayStateRequest& request);   // even if the host handles the power
  void change_display_state(const DisplayStateRequest& request);  // within a sequence
  bool is_handled_here = false;                                   // since the start, if not by the host

  bool is_enabled() const { return enabled_; }  // else swaps are over at once
  u32 enabled() const { return enabled_; }
  u32 level() const { return level_; }  // as wanted; 0: off
  u32 next_level() const { return kept_ ? kept_->powered.value_or(level_) : level_; }  // after the change
  bool has_timings() const { return has_timings_; }
  bool is_resting() const { return is_resting_; }

  // Whoever changes the display's power waits for his turn. No swap begins meanwhile.
  class PowerSequence {
   public:
    explicit PowerSequence(DisplayPower& power) : power_(power) { power_.queue_power_state_change(); }
    ~PowerSequence() { power_.end_power_sequence(); }
    PowerSequence(const PowerSequence&) = delete;

   private:
    DisplayPower& power_;
  };
  bool is_changing() const { return served_ticket_ != last_ticket_; }
  bool may_wait() const;  // the caller, for his turn or a swap's: no change waits for him

 private:
  void queue_power_state_change();
  void end_power_sequence();
  void keep(const DisplayStateRequest& request);

  UPWorkloop& workloop_;
  Display& display_;
  u32 enabled_ = 0, level_ = 0;
  bool has_timings_ = false, is_visible_ = false, is_resting_ = false;
  u32 last_ticket_ = 0, served_ticket_ = 0;  // of sequences; equal: there is none
  std::optional<DisplayStateRequest> kept_;  // until the end of this one
};

}  // namespace GXV
