// Handles the radio's messages, and passes them to the jobs and the host.
#include "common/durations.h"
#include "hub/ranging/jobs/jobs.h"
#include "hub/ranging/log.h"
#include "hub/ranging/supervisor/supervisor.h"

void VelkoBEVRhuneSupervisor::handleRhunePacket(RadioPacketClass what, Bytes body) {
  if (what == RadioPacketClass::time_sync) {
    const auto sync = Reader(body).read<RadioTimeSync>();
    RHUNE_LOG("RH timesync: R %llu [ticks], H %llu [us]", to_long_long(sync.radio), to_long_long(sync.hub));
    clocks_.set_verbose_logging(isLogVerbose());
    clocks_.add_hub_time_pair(sync.radio, sync.hub);
    return processPendingTimeSyncWork();
  }
  const auto record = RhunePacketRecord::of(body);
  if (what == RadioPacketClass::response) return handle_response(record);
  const IoStatus status = handle_event(record, body.size());
  if (status != IoStatus::ok)
    reportError(
        {.status = RangingStatus::radio_event_error, .arguments = {record.id(), static_cast<s32>(status)}});
}

BEVRhuneJob* VelkoBEVRhuneSupervisor::find_job(u16 session) {
  RhuneSchedulerTask* const task = scheduler_.find(session);
  return task ? task->owner : nullptr;
}

void VelkoBEVRhuneSupervisor::finish_shared_session_update() {
  for_each_job(&BEVRhuneJob::on_update_finished);
}

// Handles a response to a command.
void VelkoBEVRhuneSupervisor::handle_response(const RhunePacketRecord& record) {
  const auto report_if_failed = [&] {
    if (record.status) report_response_error(record, RangingErrorDetail::firmware_error, record.status);
  };
  switch (record.id()) {
    case kRadioHello: RHUNE_DEBUG("Got hello response"); return publish(HostReportKind::hello, record);
    case kRadioSleep:
      RHUNE_DEBUG("_handleFWResponse SleepEnable");
      must_send_sleep_ |= record.status != kRadioOk;  // sent again when a session has ended
      // The radio is busy until its last session has ended, but its event about the end can be lost.
      if (record.status == kRadioBusy) sleep_retry_timer_.signal_after(kSecond);
      return report_if_failed();
    case kUpdateSharedSession:
      if (record.status) finish_shared_session_update();
      return report_if_failed();
    case kRadioPowerStatistics:
      RHUNE_DEBUG("Got GetPowerStats response");
      return publish(HostReportKind::power_statistics, RecordPrefix<92>(record));
    case kRadioMacAddress:
      if (record.status) return report_if_failed();
      settings_.mac_address = record.at<u64>(22);
      return RHUNE_DEBUG("Set new rhune mac address: 0x%llx", to_long_long(settings_.mac_address));
    case 0x16: return;
    case kRadioTest:
      RHUNE_DEBUG("_handleFWResponse TestMPCommand");
      return RHUNE_DEBUG("TestMPCommand status: %d, size: %d", record.at<u16>(36), record.session);
    case kRadioLowPowerEmission:
      RHUNE_DEBUG("Got LPEM enable response");
      return publish(HostReportKind::low_power_emission, RecordPrefix<22>(record));
    case kRadioCapabilities: return publish(HostReportKind::capabilities, RecordPrefix<93>(record));
    case kRadioGetKey:
    case kRadioSetKey:
    case kRadioDeleteKeys:
      if (handle_key_response(record) != IoStatus::ok)
        report_response_error(record, RangingErrorDetail::none, static_cast<s32>(IoStatus::unknown));
      return;
    case kUpdateGeneralizedSession:
    case kRadioSessionData:
    case kRadioSubrate: return handle_session_change_response(record);
    default: return handle_start_or_stop_response(record);
  }
}

void VelkoBEVRhuneSupervisor::report_response_error(const RhunePacketRecord& record,
                                                    RangingErrorDetail detail, s64 argument) {
  reportError({.status = RangingStatus::radio_response_error,
               .detail = detail,
               .arguments = {record.id(), argument}});
}

// Handles a response to a command that changes a running generalized session.
void VelkoBEVRhuneSupervisor::handle_session_change_response(const RhunePacketRecord& record) {
  BEVRhuneJob* const job = find_job(record.session);
  if (job && job->request.is_generalized()) {
    if (job->handleRangeResponse(record) != IoStatus::ok)
      report_response_error(record, RangingErrorDetail::none);
  } else if (record.id() != kUpdateGeneralizedSession) {
    report_response_error(record, RangingErrorDetail::none);
  } else if (!scheduler_.find(record.session)) {
    report_response_error(record, RangingErrorDetail::not_found);
  }
}

void VelkoBEVRhuneSupervisor::handle_start_or_stop_response(const RhunePacketRecord& record) {
  const u32 id = record.id();
  const bool is_known = id == kDisableRanging || enables_ranging(id);
  if (!is_known) return report_response_error(record, RangingErrorDetail::none);
  RhuneSchedulerTask* const task = scheduler_.find(record.session);
  if (!task) return report_response_error(record, RangingErrorDetail::not_found);
  const bool has_job = task->owner;
  const u16 ticket = task->ticket;
  const IoStatus status = handle_session_response(*task, record);
  if (status == IoStatus::ok) return;
  if (has_job)
    report_response_error(record, RangingErrorDetail::none, record.status);
  else
    report_response_error(record, RangingErrorDetail::not_found, ticket);
}

// Handles a response about a session. If there is no matching command, the response refers to an earlier session with
// the same number.
IoStatus VelkoBEVRhuneSupervisor::handle_session_response(RhuneSchedulerTask& task,
                                                          const RhunePacketRecord& record) {
  const u32 id = record.id();
  BEVRhuneJob* const job = task.owner;
  const u16 ticket = task.ticket;
  const bool is_awaited = task.pending_command == id;
  const IoStatus status = scheduler_.complete_command(task, id, record.status);
  if (!is_awaited) return status;
  const IoStatus judged = job ? job->handleRangeResponse(record) : IoStatus::ok;
  if (job && record.status) job->report_postponed_end(record.session);
  if (!job && enables_ranging(id)) {
    RHUNE_ERROR("RngEnblRsp|No job matches ticket id: %d", ticket);
    if (record.status) RHUNE_ERROR("RngEnblRsp|Failed, w/no job. Cleanup task. Tkt: %d", ticket);
  }
  return status == IoStatus::ok ? judged : status;
}

IoStatus VelkoBEVRhuneSupervisor::handle_key_response(const RhunePacketRecord& record) {
  const u32 id = record.id();
  const u16 status = record.status;
  if (id == kRadioSetKey) RHUNE_LOG("#tovik debug set key status: %u", status);
  if (id == kRadioDeleteKeys) RHUNE_LOG("#tovik delete keys status: %u", status);
  const bool is_known = is_known_radio_status(status);
  switch (id) {
    case kRadioGetKey:
      if (!is_known) RHUNE_LOG("#tovik get key rsp unknown error code: 0x%x", status);
      if (is_known && status)
        publish(HostReportKind::ranging_key_operation, KeyOperation::retrieve, RecordPrefix<26>(record));
      break;
    case kRadioSetKey:
      if (is_known)
        publish(HostReportKind::ranging_key_operation, KeyOperation::set, RecordPrefix<26>(record));
      else
        RHUNE_LOG("#tovik debug set key rsp unknown error code: 0x%x", status);
      break;
    default:
      if (is_known)
        publish(HostReportKind::ranging_key_operation, KeyOperation::deleted, RecordPrefix<66>(record));
      else
        RHUNE_LOG("#tovik delete keys rsp unknown error code: 0x%x", status);
  }
  return is_known ? IoStatus::ok : IoStatus::unknown;
}

// Functions that handle the radio's events.
namespace {
void log_unknown_session(u32 event, u16 id) {
  switch (event) {
    case kRangeResult: return RHUNE_ERROR("RngRstEvt| ses_id unknown: %d", id);
    case kPeerTimestamp: return RHUNE_ERROR("P2PTimestampEvt| ses_id unknown: %d", id);
    case kRangeDebugResult: return RHUNE_ERROR("RngRsltDbgEvt| ses_id unknown: %d", id);
    case kMSFComplete: return RHUNE_ERROR("MSFCmplt|ses_id unknown: %d", id);
    case kSSFComplete: return RHUNE_ERROR("SSFCmplt|ses_id unknown: %d", id);
    case kArrivalAngleData: return RHUNE_ERROR("AOACIRDataEvt| ses_id unknown: %d", id);
    case kArrivalTimeData: return RHUNE_ERROR("TOACIRDataEvt| ses_id unknown: %d", id);
    case kApplicationPayload: return RHUNE_ERROR("AppPldEvt| ses_id unknown: %d", id);
    default: return RHUNE_ERROR("UpdSubrate| ses_id unknown: %d", id);
  }
}

constexpr bool is_generalized_session_event(u32 event) {
  return event == kSubrateChanged || event == kApplicationPayload;
}
void log_missing_job(u32 event, u16 ticket) {
  switch (event) {
    case kRangeResult: return RHUNE_ERROR("RngRsltEvt|No job matches ticket id: %d", ticket);
    case kPeerTimestamp: return RHUNE_ERROR("P2PTimestampEvt| No job matches ticket id: %d", ticket);
    case kMSFComplete: return RHUNE_ERROR("MSFCmplt|No job matches ticket id: %d", ticket);
    case kSSFComplete: return RHUNE_ERROR("SSFCmplt|No job matches ticket id: %d", ticket);
    case kApplicationPayload: return RHUNE_ERROR("GR App Payload but no candidate jobs found.");
    default: return RHUNE_ERROR("UpdSubrate| no candidate jobs found.");
  }
}
}  // namespace

IoStatus VelkoBEVRhuneSupervisor::handle_event(const RhunePacketRecord& record, u64 size) {
  const u32 id = record.id();
  switch (id) {
    case kRangingComplete: {
      const IoStatus status = handle_completion(record);
      send_sleep_setting();
      return status;
    }
    case kUnknownEvent205: publish(HostReportKind::unknown_event205, record, size); return IoStatus::ok;
    case kUnknownEvent209: publish(HostReportKind::unknown_event209, record, size); return IoStatus::ok;
    case kSharedSessionUpdated: finish_shared_session_update(); return IoStatus::ok;
    case kGeneralizedSessionUpdated: return handle_session_update(record);
    case kBluetoothTime: {
      const u64 ticks = record.at<u64>(24);
      RHUNE_LOG("RB timesync: R %llu [ticks]", to_long_long(ticks));
      if (const auto pair = clocks_.add_radio_time(ticks)) _onBluetoothTimeSyncPair(*pair);
      return IoStatus::ok;
    }
    case kKeyCreated:
      publish(HostReportKind::ranging_key_operation, KeyOperation::created, RecordPrefix<68>(record));
      return IoStatus::ok;
    case kKeyChanged:
      publish(HostReportKind::ranging_key_operation, KeyOperation::changed, RecordPrefix<68>(record));
      return IoStatus::ok;
    case kInitiatorBlockComplete:
    case kResponderBlockComplete: return handle_ranging_block(record, size);
    case kRangeResult:
    case kPeerTimestamp:
    case kRangeDebugResult:
    case kMSFComplete:
    case kSSFComplete:
    case kSubrateChanged:
    case kApplicationPayload:
    case kArrivalAngleData:
    case kArrivalTimeData: return handle_session_event(id, record, size);
    default: return IoStatus::error;
  }
}

IoStatus VelkoBEVRhuneSupervisor::handle_session_event(u32 id, const RhunePacketRecord& record, u64 size) {
  // Records with arrival data contain the session at another offset.
  const bool is_arrival_data = id == kArrivalAngleData || id == kArrivalTimeData;
  const u16 session = is_arrival_data ? record.at<u16>(21) : record.session;
  RhuneSchedulerTask* const task = scheduler_.find(session);
  if (!task) {
    log_unknown_session(id, session);
    return IoStatus::not_found;
  }
  scheduler_.handle_active_session(*task);
  const u16 ticket = task->ticket;
  switch (id) {
    case kRangeDebugResult:
      publish(HostReportKind::debug_result, ticket, RecordPrefix<112>(record));
      return IoStatus::ok;
    case kArrivalAngleData: publish(HostReportKind::arrival_angle_data, ticket, record); return IoStatus::ok;
    case kArrivalTimeData:
      publish(HostReportKind::arrival_time_data, ticket, RecordPrefix<64>(record));
      return IoStatus::ok;
    default: break;
  }
  if (!task->owner || (is_generalized_session_event(id) && !task->owner->request.is_generalized())) {
    log_missing_job(id, ticket);
    return IoStatus::not_found;
  }
  BEVRhuneJob& job = *task->owner;
  switch (id) {
    case kMSFComplete: return job.handleMSFComplete(record, size);
    case kSSFComplete: return job.handleSSFComplete(record, size);
    case kSubrateChanged: return job.handle_subrate_event(record);
    case kApplicationPayload:
      publishReport(to_hub_time(record.at<u64>(28)),
                    RhuneHostReport::of(HostReportKind::application_payload, ticket, record), false);
      return IoStatus::ok;
    default: return handle_measurement(job, id, record);
  }
}

IoStatus VelkoBEVRhuneSupervisor::handle_measurement(BEVRhuneJob& job, u32 id,
                                                     const RhunePacketRecord& record) {
  const bool is_timestamp = id == kPeerTimestamp;
  const u64 ticks = record.at<u64>(is_timestamp ? 28 : 25);
  u64 time;
  if (!b_to_a_time(RangingClock::radio, RangingClock::hub, ticks, time)) {
    time = HMX_get_time();
    if (is_timestamp)
      RHUNE_DEBUG("P2PTimestampEvt| timesync failed, rhune %llu bev %llu", to_long_long(ticks),
                  to_long_long(time));
    else
      RHUNE_DEBUG("RngRstEvt| timesync failed, rhune %llu bev %llu", to_long_long(ticks), to_long_long(time));
  }
  return job.handleRangeResult(
      {.kind = is_timestamp, .ticket = job.request.ticket, .time = time, .radio = record});
}

u64 VelkoBEVRhuneSupervisor::to_hub_time(u64 radio_ticks) {
  u64 time;
  return b_to_a_time(RangingClock::radio, RangingClock::hub, radio_ticks, time) ? time : HMX_get_time();
}

// Handles the radio's message that a session update has ended: passes it to the first job that has requested an update.
IoStatus VelkoBEVRhuneSupervisor::handle_session_update(const RhunePacketRecord& record) {
  if (!any_job([&](BEVRhuneJob& job) { return job.handle_update_complete(record); }))
    RHUNE_ERROR("GR UAP Complete but no candidate jobs found.");
  return IoStatus::ok;
}

IoStatus VelkoBEVRhuneSupervisor::handle_completion(const RhunePacketRecord& record) {
  if (record.status) {
    RHUNE_ERROR("RngCmplt| Failed to Complete Ranging");
    return IoStatus::error;
  }
  RhuneSchedulerTask* const task = scheduler_.find(record.session);
  if (!task) {
    RHUNE_WARNING("RngCmplt| No service req for task id %d", record.session);
    return IoStatus::ok;
  }
  if (task->is_starting() && task->session != RhuneSchedulerTask::SessionState::none) {
    RHUNE_LOG("RngCmplt| Session %d has started anew.", record.session);
    task->session = RhuneSchedulerTask::SessionState::none;  // only the previous session has ended
    if (task->owner) task->owner->postpone_end(record.at<u16>(24));
    return IoStatus::ok;
  }
  const IoStatus status = task->owner ? task->owner->handleRangeComplete(record) : IoStatus::ok;
  if (!task->owner) RHUNE_WARNING("RngCmplt| No job matches ticket id: %d", task->ticket);
  ignore(scheduler_.cleanupCompletedTask(record.session));
  return status;
}

// Finds the job to which a block of measurements belongs. For key-based sessions, the block contains the session ID
// from the host's request; for others, the radio's session number is used.
BEVRhuneJob* VelkoBEVRhuneSupervisor::find_job_of_ranging_block(const RhunePacketRecord& record) {
  const u8 session_type = record.at<u8>(24);
  if (session_type == kKeyBasedSession) return findTovikJobBySessionId(record.at<u32>(28));
  BEVRhuneJob* const job = find_job(record.session);
  return session_type == kFiraSession && job && job->request.session_type == kFiraSession ? job : nullptr;
}

IoStatus VelkoBEVRhuneSupervisor::handle_ranging_block(const RhunePacketRecord& record, u64 size) {
  const bool is_initiator = record.id() == kInitiatorBlockComplete;
  if (RhuneSchedulerTask* const task = scheduler_.find(record.session))
    scheduler_.handle_active_session(*task);
  BEVRhuneJob* const job = find_job_of_ranging_block(record);
  if (!job) {
    if (is_initiator)
      RHUNE_ERROR("init block cmplt evt no job found. Id: %u", record.at<u32>(28));
    else
      RHUNE_ERROR("resp block cmplt evt no job found. Id: %u", record.at<u32>(28));
    return IoStatus::not_found;
  }
  return is_initiator ? job->handleInitiatorBlockComplete(record, size)
                      : job->handleResponderBlockComplete(record, size);
}
