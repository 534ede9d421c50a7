// What the host asks of the supervisor. A refusal comes with a record that says why, for hosts that give memory for it.
#include <utility>

#include "hub/framework/services/reply.h"
#include "hub/ranging/jobs/jobs.h"
#include "hub/ranging/log.h"
#include "hub/ranging/supervisor/supervisor.h"

namespace {
IoStatus refuse(Writer& reply, IoStatus status, const RhuneErrorRecord& why) {
  reply.write(why);
  return status;
}
IoStatus refuse_size(Writer& reply, u64 size, u64 wanted) {
  return refuse(
      reply, IoStatus::bad_argument,
      {.status = RangingStatus::wrong_size, .arguments = {static_cast<s64>(size), static_cast<s64>(wanted)}});
}

// Calls it with the packet if that has the right size.
template <typename Packet, typename Handler>
IoStatus with(Bytes data, Writer& reply, Handler handle) {
  return data.size() == sizeof(Packet) ? handle(Reader(data).read<Packet>())
                                       : refuse_size(reply, data.size(), sizeof(Packet));
}

const char* name_of(u32 command) {
  switch (command) {
    case kRhunePassthrough: return "RhunePassthrough";
    case kNewServiceRequest: return "NewServiceRequest";
    case kTriggerRangingStart: return "TriggerRangingStart";
    case kTriggerRangingStop: return "TriggerRangingStop";
    case kCancelServiceRequest: return "CancelServiceRequest";
    case kHelloCommand: return "HelloCommand";
    case kGetPowerStatsCommand: return "GetPowerStatsCommand";
    case kResetJobs: return "ResetJobs";
    case kApGoodbye: return "APGoodbye";
    case kSendActivityReport: return "SendActivityReport";
    case kConvertTime: return "ConvertTime";
    case kEmulatedRhunePacket: return "EmulatedRhunePacket";
    case kEmulatedBTPacket: return "EmulatedBTPacket";
    default: return nullptr;
  }
}

template <u32 id>
struct RadioQuestion {
  u32 header = radio_message(kRadioCommand, id);
};
}  // namespace

IoStatus VelkoBEVRhuneSupervisor::send_if_allowed(Bytes command, const char* name) {
  if (radio_._allowedToCommandRhune()) return radio_.sendMessage(command);
  RHUNE_ERROR("%s called but _allowedToCommandRhune() is false", name);
  return IoStatus::not_ready;
}

IoStatus VelkoBEVRhuneSupervisor::processCommand(u32 code, Bytes data, Writer& reply) {
  if (!radio_.isThere()) return IoStatus::not_found;
  if (const char* const name = name_of(code)) RHUNE_DEBUG("Received RhuneSupervisorCommand::%s!", name);
  switch (code) {
    case kRangingEcho: reply.write_part(data.data(), data.size()); return IoStatus::ok;
    case kRhunePassthrough: return send_if_allowed(data, "sendCommand");
    case kNewServiceRequest:
      return with<ServiceRequest>(data, reply, [&](auto packet) { return request(packet, reply); });
    case kTriggerRangingStart:
      return with<RangingTrigger>(data, reply, [&](auto packet) { return trigger(packet, reply); });
    case kTriggerRangingStop: return with<u16>(data, reply, [&](u16 ticket) { return stop(ticket, reply); });
    case kCancelServiceRequest:
      return with<u16>(data, reply, [&](u16 ticket) { return cancel(ticket, reply); });
    case kHelloCommand: return say_hello();
    case kGetPowerStatsCommand:
      return send_if_allowed(bytes_of(RadioQuestion<kRadioPowerStatistics>()), "getPowerStats");
    case kResetJobs: return _resetJobs(false), IoStatus::ok;
    case kGetLastRHTimeSync:
      if (reply.left() >= sizeof(u64)) reply.write(clocks_.last_radio_time());
      return IoStatus::ok;
    case kApGoodbye: return _apGoodbye(), IoStatus::ok;
    case kUpdateSessionData:
      if (data.size() < sizeof(SessionData)) return refuse_size(reply, data.size(), sizeof(SessionData));
      return update_session(Reader(data).read<SessionData>());
    case kSPMIPassthrough:
      return settings_.spmi & kSPMIAllowed ? handleSPMIMessage(data) : IoStatus::unsupported;
    case kUpdateSubrate: {
      Reader reader(data);
      const u16 ticket = reader.read<u16>();
      const u8 subrate = reader.read<u8>();
      if (reader.failed()) return refuse_size(reply, data.size(), sizeof ticket + sizeof subrate);
      BEVRhuneJob* const job = findJobByTicket(ticket);
      return job ? job->throttleSubrate(subrate) : IoStatus::not_found;
    }
    case kGetCapabilities:
      return send_if_allowed(bytes_of(RadioQuestion<kRadioCapabilities>()), "sendGetCapabilitiesCommand");
    case kTovikGetKey:
    case kTovikDebugSetKey: return ask_about_keys(code, data);
    case kTovikDeleteKeys: return delete_keys(data);
    case kLPEMEnable: return enable_low_power_emission(data);
    case kTovikGetSessionStats: return report_session(data);
    case kSendActivityReport: return report_activity(), IoStatus::ok;
    case kConvertTime: return convert_time(data);
    case kEmulatedRhunePacket:
      if (data.size() != sizeof(EmulatedRadioPacket)) return IoStatus::bad_argument;
      return emulate(Reader(data).read<EmulatedRadioPacket>());
    case kEmulatedBTPacket:
      if (!(settings_.spmi & kSPMIRouting)) return handleSPMIMessage(data);
      RHUNE_LOG("   SPMI routing is ON. Ignoring emulated packet.");
      return IoStatus::ok;
    default:
      RHUNE_LOG("Unknown packetType sent to processCommand %d.", code);
      return HMXService::processCommand(code, data, reply);
  }
}

// Jobs.
IoStatus VelkoBEVRhuneSupervisor::request(const ServiceRequest& request, Writer& reply) {
  const IoStatus status = createJob(request, {scheduler_, radio_, *this});
  if (status == IoStatus::ok) return status;
  return refuse(reply, status,
                {.status = RangingStatus::job_not_created, .arguments = {request.request_ticket}});
}

IoStatus VelkoBEVRhuneSupervisor::trigger(const RangingTrigger& trigger, Writer& reply) {
  BEVRhuneJob* const job = findJobByTicket(trigger.ticket);
  const IoStatus status = job ? job->startJob(trigger) : IoStatus::not_found;
  if (status == IoStatus::ok) return status;
  return refuse(reply, status,
                {.status = status == IoStatus::not_found ? RangingStatus::job_not_found
                                                         : RangingStatus::job_not_started,
                 .arguments = {trigger.ticket}});
}

IoStatus VelkoBEVRhuneSupervisor::stop(u16 ticket, Writer& reply) {
  BEVRhuneJob* const job = findJobByTicket(ticket);
  const IoStatus status = job ? job->stopJob() : IoStatus::not_found;
  if (status == IoStatus::ok) return status;
  return refuse(
      reply, status,
      {.status = job ? RangingStatus::job_not_stopped : RangingStatus::job_not_found, .arguments = {ticket}});
}

IoStatus VelkoBEVRhuneSupervisor::cancel(u16 ticket, Writer& reply) {
  if (removeJobByTicket(ticket)) return IoStatus::ok;
  return refuse(reply, IoStatus::error, {.status = RangingStatus::job_not_removed, .arguments = {ticket}});
}

IoStatus VelkoBEVRhuneSupervisor::update_session(const SessionData& data) {
  BEVRhuneJob* const job = findJobByTicket(data.ticket);
  if (job) return job->updateSessionData(data);
  RHUNE_ERROR("UpdSesDta|No job matches ticket id: %d", data.ticket);
  return IoStatus::not_found;
}

IoStatus VelkoBEVRhuneSupervisor::report_session(Bytes data) {
  constexpr u32 kKeyBased = 16;
  Reader reader(data);
  const u32 session = reader.read<u32>();
  if (reader.failed()) {
    RHUNE_ERROR("inBufferSize (%zu) < sizeof(TovikGetSessionStatsPacket) (%zu)", data.size(), sizeof session);
    return IoStatus::error;
  }
  RHUNE_LOG("** GetSessionStatsCmd for uwb_ses_id = %u", session);
  BEVRhuneJob* const job = findJobBySession(kKeyBased, session);
  if (job) return job->report_statistics(0), IoStatus::ok;
  RHUNE_ERROR("#tovik get ses stats cmd no job found. Id: %u", session);
  return IoStatus::not_found;
}

void VelkoBEVRhuneSupervisor::report_activity() {
  ActivityReport report{.time = HMX_get_time()};
  for_each_job(
      [](void* context, BEVRhuneJob& job) {
        ActivityReport& report = *static_cast<ActivityReport*>(context);
        constexpr u32 kIsActive = 1 << 24;
        report.entries[report.count++] =
            job.request.ticket | u32{job.request.kind} << 16 | (job.isRanging() ? kIsActive : 0);
        return report.count == std::size(report.entries);
      },
      &report);
  publish(HostReportKind::activity, report);
}

// Jobs that end have something to tell the radio, and the host waits until that is said. One that goes to sleep only loses
// those that it does not want to keep.
void VelkoBEVRhuneSupervisor::_resetJobs(bool is_host_asleep) {
  RHUNE_DEBUG("BEVRhuneSupervisor::_resetJobs(apSleep = %d)", is_host_asleep);
  if (is_host_asleep)
    return removeJobs([](const BEVRhuneJob& job) { return !job.shouldDestructOnApSleep(); });
  settings_.queue_clear_allowed = 0;
  radio_.beginReset();
  removeJobs([](const BEVRhuneJob&) { return false; });
  radio_.finishResetIfIdle();
}
void VelkoBEVRhuneSupervisor::_apGoodbye() {
  RHUNE_DEBUG("BEVRhuneSupervisor::_apGoodbye()");
  _resetJobs(false);
}

// The radio.
IoStatus VelkoBEVRhuneSupervisor::say_hello() {
  struct Hello : RadioQuestion<kRadioHello> {
    char name[32] = "BEVRhuneSupervisor";
  };
  return send_if_allowed(bytes_of(Hello()), "sendHelloCommand");
}

IoStatus VelkoBEVRhuneSupervisor::ask_about_keys(u32 code, Bytes data) {
  struct GetKey : RadioQuestion<kRadioGetKey> {
    u32 session;
  } question;
  struct SetKey : RadioQuestion<kRadioSetKey> {
    u32 session;
    std::array<u8, 32> key;
  } setting;
  Reader reader(data);
  question.session = setting.session = reader.read<u32>();
  if (code == kTovikDebugSetKey) setting.key = reader.read<decltype(setting.key)>();
  if (reader.failed()) {
    RHUNE_ERROR("inBufferSize (%zu) is too small for the key's packet", data.size());
    return IoStatus::error;
  }
  if (code == kTovikGetKey) {
    RHUNE_LOG("** GetKeyCmd for uwb_ses_id = %u", question.session);
    return send_if_allowed(bytes_of(question), "sendGetKeyCommand");
  }
  RHUNE_LOG("** DebugSetKeyCmd for uwb_ses_id = %u", setting.session);
  return send_if_allowed(bytes_of(setting), "sendDebugSetKeyCommand");
}

IoStatus VelkoBEVRhuneSupervisor::delete_keys(Bytes data) {
  constexpr u8 kMaxNumKeys = 1;
  struct [[gnu::packed]] {
    u32 header = radio_message(kRadioCommand, kRadioDeleteKeys);
    u8 count;
    u32 session;
  } command;
  Reader reader(data);
  command.count = reader.read<u8>();
  command.session = reader.read<u32>();
  if (reader.failed()) {
    RHUNE_ERROR("inBufferSize (%zu) < sizeof(TovikDeleteKeysPacket) (%zu)", data.size(), u64{5});
    return IoStatus::error;
  }
  if (command.count > kMaxNumKeys) {
    RHUNE_ERROR("** DeleteKeysPacket - numKeys (%u) > kMaxNumKeys (%u).", command.count, kMaxNumKeys);
    return IoStatus::error;
  }
  return send_if_allowed(bytes_of(command).first(5 + sizeof(u32) * command.count), "sendDeleteKeysCommand");
}

// The radio does nothing else meanwhile.
IoStatus VelkoBEVRhuneSupervisor::enable_low_power_emission(Bytes data) {
  constexpr u64 kNotRead = 16, kCommand = 36;
  if (data.size() < kNotRead + kCommand) {
    RHUNE_ERROR("inBufferSize (%zu) < sizeof(LPEMEnablePacket) (%zu)", data.size(), kNotRead + kCommand);
    return IoStatus::error;
  }
  radio_.deactivateTimeSyncRoutine();
  _resetJobs(false);
  if (!radio_._allowedToCommandRhune())
    RHUNE_WARNING("sendLPEMEnableCommand called but _allowedToCommandRhune() is false");
  const IoStatus status = radio_.sendMessage(data.subspan(kNotRead, kCommand));
  if (status != IoStatus::ok) RHUNE_ERROR("LPEM Enable: failed to send command.");
  return status;
}

// It is answered with a report, as soon as the clocks are known.
IoStatus VelkoBEVRhuneSupervisor::convert_time(Bytes data) {
  Reader reader(data);
  const auto packet = reader.read<ConvertTimeCommandPacket>();
  if (reader.failed()) {
    RHUNE_ERROR("inBufferSize (%zu) < sizeof(ConvertTimeCommandPacket) (%zu)", data.size(), sizeof packet);
    return IoStatus::error;
  }
  if (!clocks_.isTimeConversionReady()) {
    RHUNE_DEBUG("#time-convert ConvertTime not ready, do it later");
    if (!std::exchange(owes_conversion_, true)) _requestTimeSyncActivation();
    conversion_ = packet;
    return IoStatus::ok;
  }
  ConvertedTime result;
  if (!clocks_.convertTimeRequest(packet, result)) {
    RHUNE_ERROR("#time-convert ConvertTime ready (1) but conversion failed");
    return IoStatus::error;
  }
  publish(HostReportKind::converted_time, result);
  return IoStatus::ok;
}

// As if the radio had sent it; the rest of a packet stays out.
IoStatus VelkoBEVRhuneSupervisor::emulate(const EmulatedRadioPacket& packet) {
  constexpr u64 kSizes[] = {24, 128, 16};
  if (packet.what < std::size(kSizes))
    handleRhunePacket(static_cast<RadioPacketClass>(packet.what + 1),
                      std::as_bytes(std::span(packet.body).first(kSizes[packet.what])));
  return IoStatus::ok;
}
