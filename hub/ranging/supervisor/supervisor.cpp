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
    // If the baseband's service has no space for a packet, the packet is sent again after this pause, in microseconds.
    // During the pause, the service can send the packets of other clients.
    constexpr u64 kPause = 1000;
    VelkoBEVRhuneSupervisor& self = *static_cast<VelkoBEVRhuneSupervisor*>(context);
    const IoStatus status = HMX_service_write_data(self.baseband_, 0, packet, self.record->object);
    if (status == IoStatus::busy) self.coexistence_retry_timer_.signal_after(kPause);
    return status;
  };
  if (baseband_) coexistence_.init(write, this);
  coexistence_retry_timer_.init<&BasebandCoexState::retry_send>(&coexistence_);
  run_loop.addEventSource(coexistence_retry_timer_);
  sleep_retry_timer_.init<&VelkoBEVRhuneSupervisor::send_sleep_setting>(this);
  run_loop.addEventSource(sleep_retry_timer_);
}

IoStatus VelkoBEVRhuneSupervisor::getReportDescriptor(Writer& out) {
  constexpr u8 kDescriptor[] = {0x06, 0x00, 0xFF, 0x09, 0x1B, 0xA1, 0x01, 0x95, 0x01, 0x06,
                                0x00, 0xFF, 0x09, 0x23, 0xA1, 0x00, 0x06, 0x17, 0xFF, 0x09,
                                0x01, 0x76, 0x00, 0x10, 0x81, 0x02, 0xC0, 0xC0};
  return HMX_reply(out, kDescriptor);
}

void VelkoBEVRhuneSupervisor::endpointNotificationCallback(HMXEndpoint& from, EndpointEvent event,
                                                           HostPowerState power) {
  if (event == EndpointEvent::attached && from.kind == EndpointKind::bluetooth) {
    bluetooth_ = &from;
    return;
  }
  if (event == EndpointEvent::power && from.kind == EndpointKind::host) {
    if (power == HostPowerState::off) {
      RHUNE_LOG("kEndpointDidPowerOff - AP went to sleep");
      _resetJobs(true);
    }
    if (power == HostPowerState::on) {
      RHUNE_LOG("kEndpointDidPowerOn - AP woke up");
      report_missed_events();
    }
  }
  HMXService::endpointNotificationCallback(from, event, power);
}

// Returns true even while the host is still waking up, because reports are then stored until the host reads them.
bool VelkoBEVRhuneSupervisor::is_host_awake() const {
  return endpoint && (endpoint->is_running() || endpoint->state() == EndpointState::starting);
}

void VelkoBEVRhuneSupervisor::report_missed_events() {
  radio_.report_response_timeout();
  report_radio_reset();
  report_converted_time();
  processPendingTimeSyncWork();
  for_each_job(&BEVRhuneJob::resend_missed_event);
}

void VelkoBEVRhuneSupervisor::onRhuneStateUpdate(u32 state) {
  RHUNE_DEBUG("BEVRhuneSupervisor::onRhuneStateUpdate (state: %d)", state);
  is_radio_up_ = state == kRadioRunning;
  if (is_radio_up_) {  // after its start, the radio has none of the earlier settings
    if (time_sync_users_) radio_.activateTimeSyncRoutine();
    must_send_sleep_ = sleep_blockers_;
    send_sleep_setting();
  }
  if (state != kRadioNeedsFirmware) return;
  RHUNE_LOG("Cleanup on RhuneSecureROM state update");
  scheduler_.resetAllTasks();
  radio_.clearCommandQueue();  // the radio will not answer earlier commands
  clocks_.clear();
  must_report_readiness_ |= sleep_blockers_ != 0;  // some of the jobs cannot start until then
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
  radio_.end_reset();
  must_report_reset_ = true;
  report_radio_reset();
}
void VelkoBEVRhuneSupervisor::report_radio_reset() {
  if (is_host_awake() && std::exchange(must_report_reset_, false))
    publish(HostReportKind::queue_drained, u8{1});
}

// Handles a command that the radio has not received or not answered. The command's settings are sent again later, or
// the state of its session is corrected.
void VelkoBEVRhuneSupervisor::on_command_dropped(u32 id, u16 session, CommandFailure failure) {
  if (id == kRadioSleep) must_send_sleep_ = true;
  if (id == kUpdateSharedSession) finish_shared_session_update();
  scheduler_.on_command_dropped(id, session, failure);
}
void VelkoBEVRhuneSupervisor::on_command_queue_space() {
  scheduler_.retry_to_end_sessions();
  send_sleep_setting();
}

IoStatus VelkoBEVRhuneSupervisor::writeData(u32, Bytes data, Client, const WriteReply*) {
  return coexistence_.handleBasebandCoexPacket(data);
}

// While there are jobs, the radio stays awake and its clock synchronised.
void VelkoBEVRhuneSupervisor::onJobCreated() {
  RHUNE_LOG("onJobCreated()");
  _configureFWSleep(false);
  _requestTimeSyncActivation();
  const bool is_ready = clocks_.isTimeConversionReady();
  must_report_readiness_ |= !is_ready;
  publish(HostReportKind::clocks, is_ready);
}
void VelkoBEVRhuneSupervisor::onJobDestroyed() {
  RHUNE_LOG("onJobDestroyed()");
  _cancelTimeSyncActivation();
  _configureFWSleep(true);
}

void VelkoBEVRhuneSupervisor::_configureFWSleep(bool is_allowed) {
  const u32 before = is_allowed ? sleep_blockers_-- : sleep_blockers_++;
  const bool has_changed = before == u32{is_allowed};
  must_send_sleep_ |= has_changed;  // if the command is ignored now, send_sleep_setting() sends it later
  if (!settings_.allow_sleep) return RHUNE_LOG("_configureFWSleep cmd ignored. Sleep not allowed.");
  if (settings_.sleep_between) return RHUNE_LOG("_configureFWSleep cmd ignored. SBR enabled.");
  if (!has_changed) return send_sleep_setting();
  must_send_sleep_ = radio_.configureFWSleep(is_allowed) != IoStatus::ok;
}
void VelkoBEVRhuneSupervisor::send_sleep_setting() {
  if (!must_send_sleep_ || !is_radio_up_ || !settings_.allow_sleep || settings_.sleep_between) return;
  must_send_sleep_ = radio_.configureFWSleep(!sleep_blockers_) != IoStatus::ok;
}

void VelkoBEVRhuneSupervisor::_requestTimeSyncActivation() {
  ++time_sync_users_;
  RHUNE_LOG("_requestTimeSyncActivation ref count %d", time_sync_users_);
  if (time_sync_users_ == 1 && is_radio_up_) radio_.activateTimeSyncRoutine();
}
void VelkoBEVRhuneSupervisor::_cancelTimeSyncActivation() {
  if (!time_sync_users_) return RHUNE_ERROR("_cancelTimeSyncActivation ref count already 0.");
  --time_sync_users_;
  RHUNE_LOG("_cancelTimeSyncActivation ref count %d", time_sync_users_);
  if (!time_sync_users_) radio_.deactivateTimeSyncRoutine();
}

void VelkoBEVRhuneSupervisor::_onBluetoothTimeSyncPair(const RangingClocks::RadioBluetoothTimePair& pair) {
  clocks_.add_bluetooth_time_pair(pair);
  processPendingTimeSyncWork();
}

void VelkoBEVRhuneSupervisor::processPendingTimeSyncWork() {
  if ((!must_report_readiness_ && !waiting_conversion_) || !clocks_.isTimeConversionReady()) return;
  if (is_host_awake() && std::exchange(must_report_readiness_, false)) publish(HostReportKind::clocks, u8{1});
  const auto conversion = std::exchange(waiting_conversion_, std::nullopt);
  if (!conversion) return;
  if (TimeConversionResult result; clocks_.convertTimeRequest(*conversion, result))
    converted_time_ = result;
  else
    RHUNE_ERROR("#time-convert ConvertTime ready (2) but conversion failed");
  report_converted_time();
  _cancelTimeSyncActivation();
}
void VelkoBEVRhuneSupervisor::report_converted_time() {
  if (!converted_time_ || !is_host_awake()) return;
  publish(HostReportKind::converted_time, *converted_time_);
  converted_time_.reset();
}

void VelkoBEVRhuneSupervisor::publishReport(u64 time, const RhuneHostReport& report, bool is_urgent) {
  constexpr u16 kRanging = 0x1C;
  HMX_service_publish_data(record, is_urgent ? flags_to_wake_host(kRanging) : 0, time, bytes_of(report));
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
