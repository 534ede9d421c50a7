#include "sense/variants/second_generation/optical/requests.h"

#include "sense/skin_contact/episodes/pimbo.h"
#include "sense/variants/second_generation/bexite/bexite_pri.h"
#include "sense/variants/second_generation/optical/arbiter.h"

namespace {
// The arbiter programs the front end for all algorithms. The host can read the pattern of measurements in force, and
// can suspend the arbiter. Unlike in the first generation, the host cannot choose photodiodes.
struct [[gnu::packed]] ArbiterState {
  u16 pattern;
  u8 choices;
};
ArbiterState arbiter_state() {
  return {static_cast<u16>(hw_arbiter_in_force[0].pattern), static_cast<u8>(hw_arbiter_is_suspended << 1)};
}
struct ArbiterOption {
  u8 which, value;
};
IoStatus set_arbiter_option(const ArbiterOption& option) {
  constexpr u8 kSuspension = 1, kOff = 1, kOn = 2;
  if (option.which > kSuspension || option.value > kOn) return IoStatus::bad_argument;
  const bool suspends = option.value != kOff;
  if (option.which != kSuspension || !option.value || (suspends && hw_arbiter_in_force[0].pattern))
    return IoStatus::error;
  hw_arbiter_is_suspended = suspends;
  if (!suspends) bexite_pri.wake();  // applies the requests that algorithms made during the suspension
  return IoStatus::ok;
}

// The host selects Pimbo's gain-control client by a number. 0, 1 and 2 all select the same client. 3, 4 and 5 select
// clients that only the first generation has.
constexpr u8 kLastPimboClientIndex = 2;

constexpr HidRequest kRequestTable[] = {
    {0x25, reads<arbiter_state>(), writes<set_arbiter_option>()},
    {0xC6, reads(pimbo_settings.client), writes(pimbo_settings.client, kLastPimboClientIndex)}};
}  // namespace

constinit const HidRequests kOpticalCoreRequests{kRequestTable, &kPimboRequests};
