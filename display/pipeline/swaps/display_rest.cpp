#include "display/pipeline/swaps/display_rest.h"

#include <utility>

namespace GXV {

void DisplayRest::want(bool rest) {
  is_wanted_ = rest;
  changed_.trigger();
}

// Called while the end of a frame is being handled. This function must not switch the display off itself, because that
// would wait until the frame has been handled. follow() does it later.
void DisplayRest::swap_is_over() {
  if (is_wanted_) changed_.trigger();
}

void DisplayRest::follow() {
  if (!display_.is_host_asleep()) return;
  if (!is_wanted_) {
    hold_core(true);
    end();
  } else if (!display_.is_swap_pending() && !display_.has_new_settings()) {
    is_resting_ = true;
    display_.set_enabled(false);
    hold_core(false);
  }
}

void DisplayRest::host_woke_up() {
  is_wanted_ = false;
  end();
  hold_core(false);  // while the host is awake, the host itself keeps the core awake
}

void DisplayRest::end() {
  if (std::exchange(is_resting_, false)) display_.set_enabled(true);
}

void DisplayRest::hold_core(bool on) {
  if (std::exchange(holds_core_, on) != on) display_.hold_core(on);
}

}  // namespace GXV
