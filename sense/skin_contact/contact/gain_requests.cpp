#include "sense/skin_contact/contact/gain_requests.h"

#include "sense/accelerometer/accelerometer.h"
#include "sense/optical/features/features.h"
#include "sense/optical/gain_control/gain_control.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/skin_contact/contact/ferrane.h"
#include "sense/skin_contact/contact/generation.h"

namespace {
IoStatus restart_optical_features(const u8& must_restart) {
  if (optical_features_must_restart) return IoStatus::error;
  optical_features_must_restart = must_restart;
  return IoStatus::ok;
}

// A command of the host about a client of gain control or of the accelerometer. The clients 6 to 8 belong to gain
// control; all other numbers are clients of the accelerometer.
struct ClientCommand {
  enum Action : u8 { hold, release, start };
  u8 client, command;
};
IoStatus handle_client_command(const ClientCommand& request) {
  constexpr u8 kLightCheck = 6, kSecondLightCheck = 7, kContact = 8;
  const auto [client, command] = request;
  const bool is_contact = client == kContact;
  if (!is_contact && client != kLightCheck && client != kSecondLightCheck) {
    constexpr struct {
      AccelClientField which;
      u8 value;
    } kCommands[] = {{kUnknownAccelClientFlag1, 0},
                     {kUnknownAccelClientFlag1, 1},
                     {kUnknownAccelClientFlag2, 1},
                     {kAccelClientEnabled, 0},
                     {kAccelClientEnabled, 1}};
    if (!accel_svc_has_client(client)) return IoStatus::error;
    if (command >= std::size(kCommands)) return IoStatus::ok;
    const auto [which, value] = kCommands[command];
    accel_svc_set_client_field(client, which, value);
    return IoStatus::ok;
  }
  if (command > ClientCommand::start) return IoStatus::error;
  if (command == ClientCommand::start) {
    if (!(agc_active_client_mask() >> client & 1)) return IoStatus::error;
    if (is_contact)
      contact_request_gain_tuning();
    else
      contact_request_light_check_tuning();
    return IoStatus::ok;
  }
  const bool holds = command == ClientCommand::hold;
  if (is_contact) {
    contact_keep_undecided_result(holds);
    agc_set_manual_adjustment(kContact, holds);
  } else {
    contact_set_tuning_only_on_request(holds);
    for (const u8 check : {kLightCheck, kSecondLightCheck}) agc_set_manual_adjustment(check, holds);
  }
  return IoStatus::ok;
}

constexpr HidRequest kGainRequestTable[] = {{0x27, {}, writes<restart_optical_features>()},
                                            {0x29, {}, writes<handle_client_command>()}};
}  // namespace

constinit const HidRequests kGainRequests{kGainRequestTable, &kCommonRequests};
