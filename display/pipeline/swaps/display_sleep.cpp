#include "display/pipeline/swaps/display_sleep.h"

#include <utility>

namespace GXV {

void DisplaySleep::request_sleep(bool on) {
  is_requested_ = on;
  changed_.trigger();
}

// Called while the end of a frame is being handled. This function must not switch the display off itself, because that
// would wait until the frame has been handled. update_state() does it later.
void DisplaySleep::on_swap_completed() {
  if (is_requested_) changed_.trigger();
}

void DisplaySleep::update_state() {
  if (!display_.is_host_asleep()) return;
  if (!was_enabled_) was_enabled_ = display_.is_enabled();
  if (!is_requested_) {
    keep_core_awake(true);
    if (display_.is_asleep()) display_.set_enabled(true);
  } else if (!display_.is_swap_pending() && !display_.has_new_settings()) {
    display_.set_enabled(false);
    keep_core_awake(false);
  }
}

// Enables the display again, unless the host itself has disabled it.
void DisplaySleep::on_host_awake() {
  is_requested_ = false;
  if (std::exchange(was_enabled_, std::nullopt).value_or(false) && !display_.is_enabled())
    display_.set_enabled(true);
  keep_core_awake(false);  // while the host is awake, the host itself keeps the core awake
}

void DisplaySleep::keep_core_awake(bool on) {
  if (std::exchange(holds_core_, on) != on) display_.keep_core_awake(on);
}

}  // namespace GXV
