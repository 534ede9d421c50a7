// What the radio says, and who is told.
#include "hub/ranging/jobs/jobs.h"
#include "hub/ranging/log.h"
#include "hub/ranging/supervisor/supervisor.h"

void VelkoBEVRhuneSupervisor::handleRhunePacket(RadioPacketClass what, Bytes body) {
  if (what == RadioPacketClass::time_sync) {
    const auto sync = Reader(body).read<RadioTimeSync>();
    RHUNE_LOG("RH timesync: R %llu [ticks], H %llu [us]", static_cast<unsigned long long>(sync.radio),
              static_cast<unsigned long long>(sync.hub));
    clocks_.add_hub_pair(sync.radio, sync.hub);
    return processPendingTimeSyncWork();
  }
  const auto record = RhunePacketRecord::of(body);
  if (what == RadioPacketClass::response) return take_response(record);
  const IoStatus status = take_event(record, body.size());
  if (status != IoStatus::ok)
    reportError({.status = RangingStatus::radio_event_error,
                 .arguments = {RhuneRadioMessageHeader{record.header}.id, static_cast<s32>(status)}});
}

BEVRhuneJob* VelkoBEVRhuneSupervisor::job_of(u16 session) {
  RhuneSchedulerTask* const task = scheduler_.find(session);
  return task ? task->owner : nullptr;
}

// Answers to commands.
void VelkoBEVRhuneSupervisor::take_response(const RhunePacketRecord& record) {
  const u32 id = RhuneRadioMessageHeader{record.header}.id;
  const auto complain = [&](RangingDetail detail, s64 status = 0) {
    reportError({.status = RangingStatus::radio_response_error, .detail = detail, .arguments = {id, status}});
  };
  const auto complain_if = [&](bool has_failed) {
    if (has_failed) complain(RangingDetail::firmware_error, record.status);
  };
  switch (id) {
    case kRadioHello: return publish(HostReportKind::hello, record);
    case kRadioSleep:
    case kRadioUpdate: return complain_if(record.status);
    case kRadioPowerStatistics: return publish(HostReportKind::power_statistics, RecordPart<92>(record));
    case kRadioMacAddress:
      if (!record.status) settings_.mac_address = record.at<u64>(22);
      return complain_if(record.status);
    case 0x16:
    case kRadioTest: return;
    case kRadioLowPowerEmission: return publish(HostReportKind::low_power_emission, RecordPart<22>(record));
    case kRadioCapabilities: return publish(HostReportKind::capabilities, RecordPart<93>(record));
    case kRadioGetKey:
    case kRadioSetKey:
    case kRadioDeleteKeys:
      if (take_key_answer(record) != IoStatus::ok)
        complain(RangingDetail::none, static_cast<s32>(IoStatus::unknown));
      return;
    case kRadioGeneralizedUpdate:
      if (BEVRhuneJob* const job = job_of(record.session)) return job->handleUpdateResponse(record);
      return complain(RangingDetail::not_found);
    case kRadioSessionData:
    case kRadioSubrate: {
      BEVRhuneJob* const job = job_of(record.session);
      const IoStatus status = !job                  ? IoStatus::not_found
                              : id == kRadioSubrate ? job->handleSubrateResponse(record)
                                                    : job->handleRangeResponse(record);
      if (status != IoStatus::ok) complain(RangingDetail::none);
      return;
    }
    default: break;
  }
  const bool is_known = id == kRangeDisable || is_range_enable(id);
  if (!is_known) return complain(RangingDetail::none);
  const IoStatus status = take_session_answer(record);
  if (status != IoStatus::ok)
    complain(status == IoStatus::not_found ? RangingDetail::not_found : RangingDetail::none,
             static_cast<s32>(status));
}

IoStatus VelkoBEVRhuneSupervisor::take_session_answer(const RhunePacketRecord& record) {
  RhuneSchedulerTask* const task = scheduler_.find(record.session);
  if (!task) return IoStatus::not_found;
  BEVRhuneJob* const job = task->owner;
  const IoStatus status = scheduler_.completeCommand(*task, record.status);
  const IoStatus judged = job ? job->handleRangeResponse(record) : IoStatus::ok;
  return status == IoStatus::ok ? judged : status;
}

IoStatus VelkoBEVRhuneSupervisor::take_key_answer(const RhunePacketRecord& record) {
  const u32 id = RhuneRadioMessageHeader{record.header}.id;
  RHUNE_LOG("#tovik key command %u status: %u", id, record.status);
  if (!is_known_radio_status(record.status)) return IoStatus::unknown;
  if (id == kRadioDeleteKeys)
    publish(HostReportKind::key_operation, KeyOperation::deleted, RecordPart<66>(record));
  else if (id == kRadioSetKey)
    publish(HostReportKind::key_operation, KeyOperation::set, RecordPart<26>(record));
  else if (record.status)
    publish(HostReportKind::key_operation, KeyOperation::got, RecordPart<26>(record));
  return IoStatus::ok;
}

// News.
IoStatus VelkoBEVRhuneSupervisor::take_event(const RhunePacketRecord& record, u64 size) {
  const u32 id = RhuneRadioMessageHeader{record.header}.id;
  // Some name their session a byte earlier.
  const bool is_arrival_data = id == kArrivalAngleData || id == kArrivalTimeData;
  const u16 session = is_arrival_data ? record.at<u16>(21) : record.session;
  const auto with_ticket = [&](HostReportKind kind, const auto& part) {
    const RhuneSchedulerTask* const task = scheduler_.find(session);
    if (!task) return IoStatus::not_found;
    return publish(kind, task->ticket, part), IoStatus::ok;
  };
  const auto tell_job = [&](IoStatus (BEVRhuneJob::*handle)(const RhunePacketRecord&, u64)) {
    BEVRhuneJob* const job = job_of(session);
    return job ? (job->*handle)(record, size) : IoStatus::not_found;
  };
  switch (id) {
    case kRangeResult: return take_measurement(0, record);
    case kPeerTimestamp: return take_measurement(1, record);
    case kRangeComplete: return take_completion(record);
    case kRangeDebugResult: return with_ticket(HostReportKind::debug_result, RecordPart<112>(record));
    case kEvent205: return publish(HostReportKind::event205, record, size), IoStatus::ok;
    case kEvent209: return publish(HostReportKind::event209, record, size), IoStatus::ok;
    case kMSFComplete: return tell_job(&BEVRhuneJob::handleMSFComplete);
    case kSSFComplete: return tell_job(&BEVRhuneJob::handleSSFComplete);
    case kShareUpdateComplete:
      for_each_job([](void*, BEVRhuneJob& job) { return job.updateFinished(), false; }, nullptr);
      return IoStatus::ok;
    case kGeneralizedUpdateComplete:
      for_each_job(
          [](void* context, BEVRhuneJob& job) {
            return job.handleUpdateComplete(*static_cast<const RhunePacketRecord*>(context));
          },
          const_cast<RhunePacketRecord*>(&record));
      return IoStatus::ok;
    case kSubrateChanged: return tell_job(&BEVRhuneJob::handleSubrateEvent);
    case kApplicationPayload: return with_ticket(HostReportKind::application_payload, record);
    case kBluetoothTime:
      if (clocks_.add_radio_time(record.at<u64>(24))) processPendingTimeSyncWork();
      return IoStatus::ok;
    case kArrivalAngleData: return with_ticket(HostReportKind::arrival_angle_data, record);
    case kArrivalTimeData: return with_ticket(HostReportKind::arrival_time_data, RecordPart<64>(record));
    case kKeyCreated:
      return publish(HostReportKind::key_operation, KeyOperation::created, RecordPart<68>(record)),
             IoStatus::ok;
    case kKeyChanged:
      return publish(HostReportKind::key_operation, KeyOperation::changed, RecordPart<68>(record)),
             IoStatus::ok;
    case kInitiatorBlockComplete:
    case kResponderBlockComplete: return take_block(record, size);
    default: return IoStatus::error;
  }
}

IoStatus VelkoBEVRhuneSupervisor::take_measurement(u8 kind, const RhunePacketRecord& record) {
  BEVRhuneJob* const job = job_of(record.session);
  if (!job) {
    RHUNE_ERROR("RngRstEvt| ses_id unknown: %d", record.session);
    return IoStatus::not_found;
  }
  const u64 ticks = record.at<u64>(kind ? 28 : 25);
  u64 time;
  if (!b_to_a_time(RangingClock::radio, RangingClock::hub, ticks, time)) {
    time = HMX_get_time();
    RHUNE_DEBUG("RngRstEvt| timesync failed, rhune %llu bev %llu", static_cast<unsigned long long>(ticks),
                static_cast<unsigned long long>(time));
  }
  return job->handleRangeResult({.kind = kind, .ticket = job->request.ticket, .time = time, .radio = record});
}

IoStatus VelkoBEVRhuneSupervisor::take_completion(const RhunePacketRecord& record) {
  if (record.status) {
    RHUNE_ERROR("RngCmplt| Failed to Complete Ranging");
    return IoStatus::error;
  }
  RhuneSchedulerTask* const task = scheduler_.find(record.session);
  if (!task) {
    RHUNE_WARNING("RngCmplt| No service req for task id %d", record.session);
    return IoStatus::ok;
  }
  return task->owner ? task->owner->handleRangeComplete(record)
                     : scheduler_.cleanupCompletedTask(record.session);
}

IoStatus VelkoBEVRhuneSupervisor::take_block(const RhunePacketRecord& record, u64 size) {
  const bool is_initiator = RhuneRadioMessageHeader{record.header}.id == kInitiatorBlockComplete;
  BEVRhuneJob* const job = findJobBySession(record.at<u8>(24), record.at<u32>(28));
  if (!job) {
    RHUNE_ERROR("%s block cmplt evt no job found. Id: %u", is_initiator ? "init" : "resp",
                record.at<u32>(28));
    return IoStatus::not_found;
  }
  return is_initiator ? job->handleInitiatorBlockComplete(record, size)
                      : job->handleResponderBlockComplete(record, size);
}
