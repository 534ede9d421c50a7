// The supervisor's properties, which the host can read and write.
#include "hub/framework/services/reply.h"
#include "hub/ranging/jobs/jobs.h"
#include "hub/ranging/log.h"
#include "hub/ranging/supervisor/supervisor.h"

// Parameters: the key, the setting, and its lines in the log when it is read, when the reader's buffer is too small,
// and when it is set.
// clang-format off
#define ALL_SETTINGS(SETTING) \
  SETTING(kSPMISettings, spmi, RHUNE_DEBUG, "Getting prop SPMISettings: 0x%x", \
          "SPMISettings: propertyDataSize too small.", "Set SPMISettings: 0x%x") \
  SETTING(kAllowN7Sleep, allow_sleep, RHUNE_DEBUG, "Getting prop AllowN7Sleep: %d", \
          "AllowN7Sleep: propertyDataSize too small.", "Set AllowN7Sleep: %d") \
  SETTING(kCalDataPushed, calibration_pushed, RHUNE_DEBUG, "Getting prop CalDataPushed: %d", \
          "CalDataPushed: propertyDataSize too small.", "Set CalDataPushed: %d") \
  SETTING(kLogVerbose, log_verbose, RHUNE_DEBUG, "Getting prop LogVerbose: %d", \
          "LogVerbose: propertyDataSize too small.", "Set LogVerbose: %d") \
  SETTING(kRhuneCoexAllowed, coexistence_allowed, RHUNE_DEBUG, "Getting prop RhuneCoexAllowed: %d", \
          "RhuneBEVHello: propertyDataSize too small.", "Set RhuneCoexAllowed: %d") \
  SETTING(kOTPWorkaroundCompleted, otp_workaround, RHUNE_LOG, "Getting prop OTPWorkaroundCompleted: %d", \
          "OTPWorkaroundCompleted: propertyDataSize too small.", "Set OTPWorkaroundCompleted: %d") \
  SETTING(kSleepBetweenRangingCycles, sleep_between, RHUNE_DEBUG, "Getting prop SleepBetweenRangingCycles: %d", \
          "SleepBetweenRangingCycles: propertyDataSize too small.", "Set SleepBetweenRangingCycles: %d")
// clang-format on

IoStatus VelkoBEVRhuneSupervisor::getProperty(u32 key, Writer& out, Client client) {
  if (!radio_.is_available()) return IoStatus::not_found;
  if (!out.free_space().data()) {
    RHUNE_ERROR("getProperty: propertyData or propertyDataSize are nullptr");
    return IoStatus::bad_argument;
  }
#define GET_SETTING(key, setting, LINE, got, too_small, ...) \
  case key:                                                  \
    if (!out.write(settings_.setting)) {                     \
      RHUNE_ERROR(too_small);                                \
      return IoStatus::bad_argument;                         \
    }                                                        \
    LINE(got, settings_.setting);                            \
    return IoStatus::ok;
  switch (key) {
    ALL_SETTINGS(GET_SETTING)
    GET_SETTING(kCmdQueueClearAllowed, queue_clear_allowed, RHUNE_DEBUG,
                "Getting prop CmdQueueClearAllowed: %d", "CmdQueueClearAllowed: propertyDataSize too small.")
    case kUwbCommsRoute: return get_message_route(out);
    case kN7MacAddress:
      if (!out.write(settings_.mac_address)) {
        RHUNE_ERROR("getProperty: N7MacAddress too small.");
        return IoStatus::bad_argument;
      }
      RHUNE_DEBUG("Getting prop N7MacAddress: 0x%llx", to_long_long(settings_.mac_address));
      return IoStatus::ok;
    default: return HMXService::getProperty(key, out, client);
  }
#undef GET_SETTING
}

IoStatus VelkoBEVRhuneSupervisor::get_message_route(Writer& out) {
  if (!out.remaining()) {
    RHUNE_ERROR("UWBCommsRoute: propertyDataSize too small.");
    return IoStatus::bad_argument;
  }
  u8 route;
  if (const IoStatus status = radio_.get_message_route(route); status != IoStatus::ok) return status;
  RHUNE_DEBUG("Getting prop UWBCommsRoute: %s", route == kToHub ? "true" : "false");
  return HMX_reply(out, u8{route == kToHub});
}

IoStatus VelkoBEVRhuneSupervisor::setProperty(u32 key, Bytes data, Client client) {
  if (!radio_.is_available()) return IoStatus::not_found;
  const auto take = [&]<typename T>(T& value) {
    if (data.size() != sizeof value) return false;
    value = Reader(data).read<T>();
    return true;
  };
  // A changed setting can allow the command for the radio's sleep that previous settings have held back.
#define SET_SETTING(key, setting, LINE, got, too_small, taken)   \
  case key:                                                      \
    if (!take(settings_.setting)) return IoStatus::bad_argument; \
    LINE(taken, settings_.setting);                              \
    send_sleep_setting();                                        \
    return IoStatus::ok;
  switch (key) {
    ALL_SETTINGS(SET_SETTING)
    case kUwbCommsRoute: {
      u8 is_to_hub;
      return take(is_to_hub) ? set_message_route(is_to_hub & 1) : IoStatus::bad_argument;
    }
    case kAllowlist: {
      const IoStatus status = advertisers_.set_allowlist(data);
      if (status == IoStatus::ok) for_each_job(&BEVRhuneJob::allowlistDidChange);
      return status;
    }
    case kN7MacAddress: {
      u64 address;
      return take(address) ? set_mac_address(address) : IoStatus::bad_argument;
    }
    default: return HMXService::setProperty(key, data, client);
  }
#undef SET_SETTING
}

IoStatus VelkoBEVRhuneSupervisor::set_message_route(bool is_to_hub) {
  RHUNE_LOG("Set UWBCommsRoute to %s", is_to_hub ? "BEV" : "AP");
  return radio_.set_message_route(is_to_hub ? kToHub : kToHost);
}

// Requests the radio to change its address. The property changes when the radio has confirmed the change.
IoStatus VelkoBEVRhuneSupervisor::set_mac_address(u64 address) {
  RHUNE_LOG("Setting N7MacAddress to 0x%llx", to_long_long(address));
  const struct [[gnu::packed]] {
    u32 header = radio_message(kRadioCommand, kRadioMacAddress);
    u64 address;
  } command{.address = address};
  return radio_.send_if_allowed(command, "sendWriteMacAddressCommand");
}
