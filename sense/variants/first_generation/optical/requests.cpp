#include "sense/variants/first_generation/optical/requests.h"

#include "sense/accelerometer/accelerometer.h"
#include "sense/optical/features/features.h"
#include "sense/optical/gain_control/gain_control.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/skin_contact/contact/ferrane.h"
#include "sense/variants/first_generation/optical/arbiter.h"
#include "sense/variants/first_generation/optical/measurements.h"
#include "sense/variants/first_generation/skin_contact/light_check.h"

namespace {
// Which photodiodes are used, and whether the front end is still told what to measure. Frames have to be read as they were
// measured, so that changes only while there are none.
struct [[gnu::packed]] ArbiterState {
  u16 pattern;
  u8 choices;
};
ArbiterState arbiter_state() {
  return {static_cast<u16>(hw_arbiter_in_force.pattern),
          static_cast<u8>(uses_other_photodiodes | hw_arbiter_is_suspended << 1)};
}
struct Choice {
  u8 which, value;
};
IoStatus choose(const Choice& wanted) {
  constexpr u8 kSecond = 2;
  if (wanted.which > 1 || wanted.value > kSecond) return IoStatus::bad_argument;
  if (!wanted.value || hw_arbiter_programmed.pattern != kNoPattern) return IoStatus::error;
  (wanted.which ? hw_arbiter_is_suspended : uses_other_photodiodes) = wanted.value == kSecond;
  return IoStatus::ok;
}

IoStatus begin_features_anew(const u8& wish) {
  if (optical_features_begin_anew) return IoStatus::error;
  optical_features_begin_anew = wish;
  return IoStatus::ok;
}

// Gain control's clients that belong to the detection of skin contact; the others are those of the accelerometer.
struct ClientCommand {
  enum Command : u8 { hold, release, start };
  u8 client, command;
};
IoStatus command_client(const ClientCommand& wanted) {
  constexpr u8 kLightCheck = 6, kSecondLightCheck = 7, kContact = 8;
  const auto [client, command] = wanted;
  const bool is_contact = client == kContact;
  if (!is_contact && client != kLightCheck && client != kSecondLightCheck) {
    constexpr struct {
      AccelClientByte which;
      u8 value;
    } kCommands[] = {{kAccelFirstFlag, 0},
                     {kAccelFirstFlag, 1},
                     {kAccelSecondFlag, 1},
                     {kAccelEnabled, 0},
                     {kAccelEnabled, 1}};
    if (command >= std::size(kCommands)) return IoStatus::ok;
    const auto [which, value] = kCommands[command];
    return accel_svc_client_set(client, which, value) ? IoStatus::ok : IoStatus::error;
  }
  if (command > ClientCommand::start) return IoStatus::error;
  if (command == ClientCommand::start) {
    if (!(agc_clients() >> client & 1)) return IoStatus::error;
    is_contact ? contact_tune_again() : void(light_check.is_wanted = true);
    return IoStatus::ok;
  }
  const bool holds = command == ClientCommand::hold;
  is_contact ? contact_keep_undecided(holds) : void(light_check.holds = holds);
  return IoStatus::ok;
}

constexpr HidRequest kRows[] = {{0x25, reads<arbiter_state>(), writes<choose>()},
                                {0x27, {}, writes<begin_features_anew>()},
                                {0x29, {}, writes<command_client>()}};
}  // namespace

constinit const HidRequests kOpticalCoreRequests{kRows, &kCommonRequests};
