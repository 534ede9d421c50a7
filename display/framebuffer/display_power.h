// Switches the display on and off. Callers request a state, and the steps to reach it follow, one change after the
// other:
//
//   enabled, and (powered, or a frame is still being shown) -> timings run
//   timings run, and powered                                -> the display is visible
//
// In always-on mode, the panel refreshes itself between two frames. Then the display sleeps: its timings stop, but the
// panel keeps its picture.
//
// The host may request another state while it is notified of a change. The change waits for the host's answer, so the
// request is stored until the change is complete.
#pragma once
#include <optional>

#include "display/library/workloop.h"

// The requested state of the display. Values that are not set stay as they are.
struct DisplayStateRequest {
  std::optional<u32> enabled, powered;  // 0: off
  bool only_if_changed = true;
  bool waits_for_idle = true;  // waits until no swap is pending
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
    virtual void end_frame_pacing() = 0;
    // The steps of a change. Each change calls only the steps that it needs, in this order. Exception:
    // `set_asleep(false)` is called after `unblank_panel`.
    virtual void set_asleep(bool on) = 0;
    virtual void blank_panel() = 0;
    virtual void start_timing_generator() = 0;
    virtual void stop_timing_generator() = 0;
    virtual void on_timing_generator_stopped() = 0;
    virtual void unblank_panel() = 0;
    virtual void on_light_up_allowed() = 0;
    virtual void on_display_state_changed(bool has_timings, bool is_visible) = 0;
    virtual void on_ready_for_next_swap() = 0;  // called when the next swap may begin

   protected:
    ~Display() = default;
  };

  DisplayPower(UPWorkloop& workloop, Display& display) : workloop_(workloop), display_(display) {}

  GXVStatus set_display_state_gated(const DisplayStateRequest& request);
  // Changes the state even if the host controls the power.
  void force_display_state(const DisplayStateRequest& request);
  void change_display_state(const DisplayStateRequest& request);  // must be called within a PowerSequence
  // Whether this firmware controls the power of the display; otherwise the host does.
  bool controls_power = false;

  // While the display is not enabled, swaps are completed immediately.
  bool is_enabled() const { return enabled_; }
  u32 enabled() const { return enabled_; }
  u32 level() const { return level_; }  // the requested level; 0: off
  // Returns the level after the current change.
  u32 next_power_level() const {
    return pending_request_ ? pending_request_->powered.value_or(level_) : level_;
  }
  bool has_timings() const { return state_ >= State::going_to_sleep; }
  // While the display is asleep, the panel refreshes itself.
  bool is_asleep() const { return state_ >= State::asleep && state_ <= State::waking; }

  // Changes of the display's power run one after the other. The constructor waits until the previous change has ended.
  // No swap begins during a change.
  class PowerSequence {
   public:
    explicit PowerSequence(DisplayPower& power) : power_(power) { power_.queue_power_state_change(); }
    ~PowerSequence() { power_.end_power_sequence(); }
    PowerSequence(const PowerSequence&) = delete;

   private:
    DisplayPower& power_;
  };
  bool is_changing() const { return served_ticket_ != last_ticket_; }
  // Returns whether the caller may wait for a power change or a swap; false if the current change waits for the caller.
  bool caller_may_wait() const;

 private:
  enum class State : u8 {
    off,
    asleep,
    going_to_sleep,  // the timings still run
    waking,          // the timings already run
    blank,           // the timings run, but the panel shows nothing
    visible,
  };

  void queue_power_state_change();
  void end_power_sequence();
  void merge_request(const DisplayStateRequest& request);

  UPWorkloop& workloop_;
  Display& display_;
  u32 enabled_ = 0, level_ = 0;
  State state_ = State::off;
  // Requests run in the order of their numbers. These are the numbers of the last request and of the last one that is
  // complete.
  u32 last_ticket_ = 0, served_ticket_ = 0;
  std::optional<DisplayStateRequest> pending_request_;  // carried out after the current change
};

}  // namespace GXV
