// While the host sleeps, the display rests until its next frame is due, and this core with it.
#include "display/expert/platform_expert.h"
#include "display/framebuffer/gexpo.h"
#include "display/link/link.h"
#include "display/link/power.h"

void Gexpo::watch_power() {
  local_power_.init<&Gexpo::local_power_changed>(*this, workloop);
  remote_power_.init<&Gexpo::remote_power_changed>(*this, workloop);
  link_register_power_callbacks(&local_power_, &remote_power_);
}

void Gexpo::rest_until_next_frame() {
  wants_rest_ = true;
  local_power_.trigger();
}
void Gexpo::come_back() {
  wants_rest_ = false;
  local_power_.trigger();
}

// The end of a frame that is under way comes to this thread, too, so nothing here waits for it: it triggers this once more.
void Gexpo::local_power_changed() {
  if (!is_ready_ || !defer_swap_reports()) return;
  if (!wants_rest_) {
    hold_core(true);
    end_rest();
  } else if (!pending_swap_) {
    is_resting_ = true;
    static_cast<void>(set_display_state_gated({.enabled = 0}));
    hold_core(false);
  }
}

void Gexpo::end_rest() {
  if (std::exchange(is_resting_, false)) static_cast<void>(set_display_state_gated({.enabled = 1}));
}

void Gexpo::hold_core(bool on) {
  PYXExpert& expert = *PYXExpert::instance();
  if (std::exchange(holds_core_, on) != on) ignore(expert.requestPowerAssertion(on, expert));
}

void Gexpo::remote_power_changed() {
  if (!is_ready_ || !link_resumed) return;
  wants_rest_ = false;
  end_rest();
  hold_core(false);  // it stays awake for the host
  reports_.send();
  tell_keeps_on_screen();
  host_woke_up();
}
