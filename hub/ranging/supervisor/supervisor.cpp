#include "hub/ranging/supervisor/supervisor.h"

#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/table.h"
#include "hub/ranging/jobs/jobs.h"
#include "hub/ranging/log.h"

namespace {
constinit VelkoBEVRhuneSupervisor supervisor;
}
SERVICE(ranging_supervisor, supervisor);

IoStatus VelkoBEVRhuneSupervisor::init(RunLoop& run_loop) {
  RHUNE_DEBUG("VelkoBEVRhuneSupervisor init");
  const auto tell = [](void* self) {
    static_cast<VelkoBEVRhuneSupervisor*>(self)->reportError(
        {.status = RangingStatus::bluetooth_time_sync_missing});
  };
  clocks_.init(run_loop, tell, this);
  return HMXService::init(run_loop);
}

IoStatus VelkoBEVRhuneSupervisor::start(RunLoop&) {
  RHUNE_DEBUG("VelkoBEVRhuneSupervisor start");
  return IoStatus::ok;
}

void VelkoBEVRhuneSupervisor::systemReady(RunLoop& run_loop) {
  if (ServiceRecord* const radio = HMX_service_find_by_name("rhune")) {
    radio_.init(run_loop, *radio);
    RHUNE_LOG("Rhune Scheduler Init");
  } else {
    RHUNE_ERROR("Failed to find RhuneService.");
  }
  baseband_ = HMX_service_find_by_name("baseband");
  if (!baseband_) RHUNE_ERROR("#uwb-bb Failed to find baseband service.");
  const auto write = [](void* context, Bytes packet) {
    VelkoBEVRhuneSupervisor& self = *static_cast<VelkoBEVRhuneSupervisor*>(context);
    return self.baseband_ ? HMX_service_write_data(self.baseband_, 0, packet, self.record->object)
                          : IoStatus::not_found;
  };
  coexistence_.init(write, this);
}

IoStatus VelkoBEVRhuneSupervisor::getReportDescriptor(Writer& out) {
  constexpr u8 kDescriptor[] = {0x06, 0x00, 0xFF, 0x09, 0x1B, 0xA1, 0x01, 0x95, 0x01, 0x06,
                                0x00, 0xFF, 0x09, 0x23, 0xA1, 0x00, 0x06, 0x17, 0xFF, 0x09,
                                0x01, 0x76, 0x00, 0x10, 0x81, 0x02, 0xC0, 0xC0};
  return HMX_reply(out, kDescriptor);
}

IoStatus VelkoBEVRhuneSupervisor::getProperty(u32 key, Writer& out, Client client) {
  if (!radio_.isThere()) return IoStatus::not_found;
  const auto give = [&](const char* name, auto setting) {
    const IoStatus status = HMX_reply(out, setting);
    if (status != IoStatus::ok)
      RHUNE_ERROR("%s: propertyDataSize too small.", name);
    else if (key == kSPMISettings || key == kN7MacAddress)
      RHUNE_DEBUG("Getting prop %s: 0x%llx", name, llu(setting));
    else
      RHUNE_DEBUG("Getting prop %s: %llu", name, llu(setting));
    return status;
  };
  switch (key) {
    case kSPMISettings: return give("SPMISettings", settings_.spmi);
    case kUwbCommsRoute: return get_route(out);
    case kN7MacAddress: return give("N7MacAddress", settings_.mac_address);
    case kAllowN7Sleep: return give("AllowN7Sleep", settings_.allow_sleep);
    case kCalDataPushed: return give("CalDataPushed", settings_.calibration_pushed);
    case kCmdQueueClearAllowed: return give("CmdQueueClearAllowed", settings_.queue_clear_allowed);
    case kLogVerbose: return give("LogVerbose", settings_.log_verbose);
    case kRhuneCoexAllowed: return give("RhuneCoexAllowed", settings_.coexistence_allowed);
    case kOTPWorkaroundCompleted: return give("OTPWorkaroundCompleted", settings_.otp_workaround);
    case kSleepBetweenRangingCycles: return give("SleepBetweenRangingCycles", settings_.sleep_between);
    default: return HMXService::getProperty(key, out, client);
  }
}

IoStatus VelkoBEVRhuneSupervisor::get_route(Writer& out) {
  u8 route;
  if (const IoStatus status = radio_.getRoute(route); status != IoStatus::ok) return status;
  if (!out.write(u8{route == kToHub})) {
    RHUNE_ERROR("UWBCommsRoute: propertyDataSize too small.");
    return IoStatus::bad_argument;
  }
  RHUNE_DEBUG("Getting prop UWBCommsRoute: %s", route == kToHub ? "true" : "false");
  return IoStatus::ok;
}

IoStatus VelkoBEVRhuneSupervisor::setProperty(u32 key, Bytes data, Client client) {
  if (!radio_.isThere()) return IoStatus::not_found;
  const auto take = [&]<typename T>(T& value) {
    if (data.size() != sizeof value) return false;
    value = Reader(data).read<T>();
    return true;
  };
  const auto set = [&](const char* name, auto& setting) {
    if (!take(setting)) return IoStatus::bad_argument;
    if (key == kSPMISettings)
      RHUNE_DEBUG("Set %s: 0x%x", name, u32{setting});
    else
      RHUNE_DEBUG("Set %s: %d", name, u32{setting});
    return IoStatus::ok;
  };
  switch (key) {
    case kSPMISettings: return set("SPMISettings", settings_.spmi);
    case kUwbCommsRoute: {
      u8 is_to_hub;
      return take(is_to_hub) ? set_route(is_to_hub & 1) : IoStatus::bad_argument;
    }
    case kAllowlist: {
      const IoStatus status = advertisers_.set_allowlist(data);
      const auto tell = [](void*, BEVRhuneJob& job) { return job.allowlistDidChange(), false; };
      if (status == IoStatus::ok) for_each_job(tell, nullptr);
      return status;
    }
    case kN7MacAddress: {
      u64 address;
      return take(address) ? set_mac_address(address) : IoStatus::bad_argument;
    }
    case kAllowN7Sleep: return set("AllowN7Sleep", settings_.allow_sleep);
    case kCalDataPushed: return set("CalDataPushed", settings_.calibration_pushed);
    case kLogVerbose: return set("LogVerbose", settings_.log_verbose);
    case kRhuneCoexAllowed: return set("RhuneCoexAllowed", settings_.coexistence_allowed);
    case kOTPWorkaroundCompleted: return set("OTPWorkaroundCompleted", settings_.otp_workaround);
    case kSleepBetweenRangingCycles: return set("SleepBetweenRangingCycles", settings_.sleep_between);
    default: return HMXService::setProperty(key, data, client);
  }
}

IoStatus VelkoBEVRhuneSupervisor::set_route(bool is_to_hub) {
  RHUNE_LOG("Set UWBCommsRoute to %s", is_to_hub ? "BEV" : "AP");
  return radio_.setRoute(is_to_hub ? kToHub : kToHost);
}

// It is the new one when the radio has agreed.
IoStatus VelkoBEVRhuneSupervisor::set_mac_address(u64 address) {
  RHUNE_LOG("Setting N7MacAddress to 0x%llx", llu(address));
  const struct [[gnu::packed]] {
    u32 header = radio_message(kRadioCommand, kRadioMacAddress);
    u64 address;
  } command{.address = address};
  return radio_.sendIfAllowed(command, "sendWriteMacAddressCommand");
}

void VelkoBEVRhuneSupervisor::endpointNotificationCallback(HMXEndpoint& from, EndpointEvent event,
                                                           HostPower power) {
  if (event == EndpointEvent::attached && from.kind == EndpointKind::bluetooth) {
    bluetooth_ = &from;
    return;
  }
  if (event == EndpointEvent::power && from.kind == EndpointKind::host) {
    if (power == HostPower::off) {
      RHUNE_LOG("kEndpointDidPowerOff - AP went to sleep");
      _resetJobs(true);
    }
    if (power == HostPower::on) RHUNE_LOG("kEndpointDidPowerOn - AP woke up");
  }
  HMXService::endpointNotificationCallback(from, event, power);
}

void VelkoBEVRhuneSupervisor::onRhuneStateUpdate(u32 state) {
  RHUNE_DEBUG("BEVRhuneSupervisor::onRhuneStateUpdate (state: %d)", state);
  if (state == kRadioWorks && time_sync_users_) radio_.activateTimeSyncRoutine();  // it ended with the radio
  if (state != kRadioWantsFirmware) return;
  RHUNE_LOG("Cleanup on RhuneSecureROM state update");
  scheduler_.resetAllTasks();
  radio_.clearCommandQueue();  // nobody answers what it was asked before
  clocks_.clear();
}

void VelkoBEVRhuneSupervisor::onRhuneDidOpenUserClient() {
  RHUNE_DEBUG("BEVRhuneSupervisor::onRhuneDidOpenUserClient");
}
void VelkoBEVRhuneSupervisor::onRhuneDidCloseUserClient() {
  RHUNE_DEBUG("BEVRhuneSupervisor::onRhuneDidCloseUserClient");
  RHUNE_ERROR("FATAL: TREMD EXITED! RESETTING!");
  _apGoodbye();
}

void VelkoBEVRhuneSupervisor::onCommandQueueDrained() {
  RHUNE_DEBUG("BEVRhuneSupervisor::onCommandQueueDrained()");
  settings_.queue_clear_allowed = 1;
  publish(HostReportKind::queue_drained, u8{1});
  radio_.endReset();
}

IoStatus VelkoBEVRhuneSupervisor::writeData(u32, Bytes data, Client, const WriteReply*) {
  return coexistence_.handleBasebandCoexPacket(data);
}

// Every job keeps the radio awake and wants to know its time.
u32 VelkoBEVRhuneSupervisor::onJobCreated(const ServiceRequest& request) {
  RHUNE_LOG("onJobCreated()");
  _configureFWSleep(false);
  _requestTimeSyncActivation();
  const bool is_ready = clocks_.isTimeConversionReady();
  owes_readiness_ |= !is_ready;
  publish(HostReportKind::clocks, is_ready);
  if (settings_.coexistence_allowed)
    return coexistence_.requestMitigation(request.ticket, request.priority, mitigation_for(request));
  RHUNE_LOG("#uwb-bb,coex is not required on this platform");
  return BasebandCoexState::kNoTicket;
}
void VelkoBEVRhuneSupervisor::onJobDestroyed(u16 ticket, u32 coexistence_ticket) {
  RHUNE_LOG("onJobDestroyed()");
  if (coexistence_ticket != BasebandCoexState::kNoTicket)
    coexistence_.releaseMitigation(ticket, coexistence_ticket);
  _cancelTimeSyncActivation();
  _configureFWSleep(true);
}

void VelkoBEVRhuneSupervisor::_configureFWSleep(bool is_allowed) {
  const u32 before = is_allowed ? sleep_blockers_-- : sleep_blockers_++;
  if (!settings_.allow_sleep) return RHUNE_LOG("_configureFWSleep cmd ignored. Sleep not allowed.");
  if (settings_.sleep_between) return RHUNE_LOG("_configureFWSleep cmd ignored. SBR enabled.");
  if (before == u32{is_allowed}) radio_.configureFWSleep(is_allowed);
}

void VelkoBEVRhuneSupervisor::_requestTimeSyncActivation() {
  ++time_sync_users_;
  RHUNE_LOG("_requestTimeSyncActivation ref count %d", time_sync_users_);
  if (time_sync_users_ == 1) radio_.activateTimeSyncRoutine();
}
void VelkoBEVRhuneSupervisor::_cancelTimeSyncActivation() {
  if (!time_sync_users_) return RHUNE_ERROR("_cancelTimeSyncActivation ref count already 0.");
  --time_sync_users_;
  RHUNE_LOG("_cancelTimeSyncActivation ref count %d", time_sync_users_);
  if (!time_sync_users_) radio_.deactivateTimeSyncRoutine();
}

void VelkoBEVRhuneSupervisor::processPendingTimeSyncWork() {
  if ((!owes_readiness_ && !owes_conversion_) || !clocks_.isTimeConversionReady()) return;
  if (std::exchange(owes_readiness_, false)) publish(HostReportKind::clocks, u8{1});
  if (!std::exchange(owes_conversion_, false)) return;
  if (ConvertedTime result; clocks_.convertTimeRequest(conversion_, result))
    publish(HostReportKind::converted_time, result);
  else
    RHUNE_ERROR("#time-convert ConvertTime ready (2) but conversion failed");
  _cancelTimeSyncActivation();
}

void VelkoBEVRhuneSupervisor::publishReport(u64 time, const RhuneHostReport& report, bool is_urgent) {
  constexpr u16 kRanging = 0x1C;
  HMX_service_publish_data(record, is_urgent ? wake_host_for(kRanging) : 0, time, bytes_of(report));
}

void VelkoBEVRhuneSupervisor::reportError(const RhuneErrorRecord& error) {
  constexpr const char* kStatuses[] = {"UNDEFINED",
                                       "SUCCESS",
                                       "N7_NOT_RESPONDING",
                                       "N7_TIMESYNC_NOT_RESPONDING",
                                       "RHUNE_SERVICE_NOT_RESPONDING",
                                       "HANDLE_N7_RESPONSE_ERROR",
                                       "HANDLE_N7_EVENT_ERROR",
                                       "SERVICE_REQUEST_VALIDATION_ERROR",
                                       "FAILED_TO_CREATE_JOB",
                                       "FAILED_TO_START_JOB",
                                       "FAILED_TO_STOP_JOB",
                                       "FAILED_TO_REMOVE_JOB",
                                       "FAILED_TO_FIND_JOB",
                                       "FAILED_TO_SPAWN_TASK",
                                       "SCHEDULE_UAP_ERROR",
                                       "MALFORMED_RX_PKT_PAYLOAD",
                                       "MALFORMED_RESPONSE_PKT_PAYLOAD",
                                       "MALFORMED_EVT_PKT_PAYLOAD",
                                       "MALFORMED_STATUS_PKT_PAYLOAD",
                                       "MALFORMED_TIMESYNC_PKT_PAYLOAD",
                                       "HMX_COMMAND_SEND_FAILURE",
                                       "INVALID_INPUT_BUFFER_SIZE",
                                       "BT_TIME_SYNC_EVENT_TIMEOUT",
                                       "N7_TRANSPORT_ERROR",
                                       "TOVIK_OPERATION_FAILED",
                                       "FIRA_OPERATION_FAILED",
                                       "MALFORMED_RHUNE_USER_CLIENT_PKT_PAYLOAD"};
  constexpr const char* kDetails[] = {"UNDEFINED",
                                      "NULL_PAYLOAD",
                                      "UNEXPECTED_PAYLOAD_SIZE",
                                      "INVALID_TYPE",
                                      "UNKNOWN_REPORT_TYPE",
                                      "INIT_TASK_FAILURE",
                                      "RUN_TASK_FAILURE",
                                      "ADD_TASK_FAILURE",
                                      "SEND_RANGE_DISABLE_DEACTIVATE_FAILURE",
                                      "SEND_RANGE_DISABLE_DELETE_FAILURE",
                                      "NOT_FOUND",
                                      "FW_ERROR",
                                      "NO_RESOURCE",
                                      "FAILED_TO_CONVERT_TIME",
                                      "INVALID_CONNECTION_EVENT_COUNTER",
                                      "MP_CMD_FRAGMENT_ERROR",
                                      "FAILED_TO_OBTAIN_EXCLUSIVE_RIGHT",
                                      "INVALID_RANGE_ENABLE_PARAMETERS",
                                      "RANGE_COMPLETE",
                                      "TOVIK_JOB_INVALID_STATE_FOR_CMD",
                                      "TOVIK_GET_KEY_FAILED"};
  const auto name = [](std::span<const char* const> names, auto value) {
    const u64 index = static_cast<u64>(value);
    return names[index < names.size() ? index : 0];
  };
  RHUNE_LOG("Reporting Error. Status: %s, Subtype: %s, Arg1: %lld, Arg2: %lld", name(kStatuses, error.status),
            name(kDetails, error.detail), static_cast<long long>(error.arguments[0]),
            static_cast<long long>(error.arguments[1]));
  publish(HostReportKind::error, error);
}
