#include "sense/variants/first_generation/optical/requests.h"

#include "sense/optical/front_end.h"
#include "sense/optical/modes.h"
#include "sense/skin_contact/episodes/pimbo.h"
#include "sense/variants/first_generation/optical/arbiter.h"
#include "sense/variants/first_generation/optical/measurements.h"

namespace {
// What the host can read and set of the arbiter, which programs the front end for all algorithms: the scan pattern in
// force, which set of photodiodes is used, and whether the arbiter is suspended. The photodiodes can only be changed
// while no frames arrive, since a frame must be read in the way it was measured.
struct [[gnu::packed]] ArbiterState {
  u16 pattern;
  u8 choices;
};
ArbiterState arbiter_state() {
  return {static_cast<u16>(hw_arbiter_in_force.pattern),
          static_cast<u8>(uses_other_photodiodes | hw_arbiter_is_suspended << 1)};
}
struct ArbiterOption {
  u8 which, value;
};
IoStatus set_arbiter_option(const ArbiterOption& option) {
  constexpr u8 kSecond = 2;
  if (option.which > 1 || option.value > kSecond) return IoStatus::bad_argument;
  if (!option.value || hw_arbiter_programmed.pattern != kNoScanPattern) return IoStatus::error;
  (option.which ? hw_arbiter_is_suspended : uses_other_photodiodes) = option.value == kSecond;
  front_end_wake();  // if the suspension has ended, programs what algorithms requested meanwhile
  return IoStatus::ok;
}

// Selects the low drive current of the LEDs, which applies from the next configuration on.
IoStatus set_low_led_drive(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  if (optical_is_streaming() || optical_is_mode_change_pending()) return IoStatus::error;
  uses_low_drive = on;
  return IoStatus::ok;
}

constexpr HidRequest kRequestTable[] = {{0x25, reads<arbiter_state>(), writes<set_arbiter_option>()},
                                        {0xA1, reads(uses_low_drive), writes<set_low_led_drive>()}};
}  // namespace

constinit const HidRequests kOpticalCoreRequests{kRequestTable, &kPimboRequests};
