#include "sense/touch/raw/device/controller_mode.h"

#include <utility>

#include "sense/touch/device/controller.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/device/settings.h"
#include "sense/touch/raw/device/state.h"

u8 mode_word_flag;

namespace {
constexpr u32 kNeverSent = ~u32{0};
u32 last_mode = kNeverSent;

// Returns the mode word, which determines how the controller scans the glass.
u32 requested_mode_word() {
  const u32 hold = touch_settings.mode.hold & 3u, flag = mode_word_flag != 0;
  return (touch_mode_of(touch_settings.mode) == TouchMode::contacts) | hold << 1 | flag << 3 | flag << 4 |
         (touch_settings.changes >> 4 & 1u) << 5;
}

// Not inlined: otherwise, the caller's stack frame would contain several requests at once.
[[gnu::noinline]] bool tulvo_mode_enable(bool on) {
  ControllerRequest request;
  return request.set(0x5C, {3, 0}) && request.set(0x5B, {u8{on}});
}
// Measures the glass at rest again if the new mode changes whether a hand is expected, which changes these values.
void relearn_baseline_if_needed(u32 mode) {
  constexpr u32 kHold = 6;
  // After a restart, the controller's mode is 0.
  const u32 valid = last_mode == kNeverSent ? 0 : last_mode;
  if ((mode ^ valid) & kHold) touch_state.images.request_new_baseline();
}
}  // namespace

void reset_controller_mode() {
  mode_word_flag = 0;
  last_mode = kNeverSent;
}

void tulvo_mode_update() {
  const u32 mode = requested_mode_word();
  if (mode == last_mode) return;
  relearn_baseline_if_needed(mode);
  ControllerRequest request;
  if (request.set(0x5A, mode))
    last_mode = mode;
  else if (tulvo_sensor_up && request.status != IoStatus::no_device)
    tulvo_reset_request();
}

bool tulvo_mode_write(bool is_capturing, u32 more) {
  u32 mode, previous;
  {
    // Applies waiting settings first, and regards their mode as sent. Otherwise, the touch thread would later send a
    // mode without `more`.
    const LockGuard guard(touch_state_lock);
    apply_settings();
    mode = requested_mode_word();
    relearn_baseline_if_needed(mode);
    previous = std::exchange(last_mode, mode);
  }
  if (!tulvo_mode_enable(false) || !ControllerRequest().set(0x5A, mode | more)) {
    if (last_mode == mode) last_mode = previous;  // else, the controller has restarted since
    return false;
  }
  return !is_capturing || tulvo_mode_enable(true);
}
