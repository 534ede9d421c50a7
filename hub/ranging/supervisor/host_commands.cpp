// Handles the host's commands. If a command is refused and the host has provided memory for a reply, the reply contains
// a record with the reason.
#include "hub/framework/services/reply.h"
#include "hub/ranging/jobs/jobs.h"
#include "hub/ranging/log.h"
#include "hub/ranging/supervisor/supervisor.h"

namespace {
IoStatus reject_command(Writer& reply, IoStatus status, const RhuneErrorRecord& why) {
  reply.write(why);
  return status;
}
IoStatus reject_payload_size(Writer& reply, u64 size, u64 wanted) {
  return reject_command(
      reply, IoStatus::bad_argument,
      {.status = RangingStatus::wrong_size, .arguments = {static_cast<s64>(size), static_cast<s64>(wanted)}});
}

// Calls `handle` with the packet if the data has the right size.
template <typename Packet, typename Handler>
IoStatus parse_and_handle_packet(Bytes data, Writer& reply, Handler handle) {
  return data.size() == sizeof(Packet) ? handle(Reader(data).read<Packet>())
                                       : reject_payload_size(reply, data.size(), sizeof(Packet));
}

// Returns the line that is logged when a command arrives.
const char* arrival_log_text(u32 command) {
  switch (command) {
    case kForwardToRadio: return "Received RhuneSupervisorCommand::RhunePassthrough!";
    case kNewServiceRequest: return "Received RhuneSupervisorCommand::NewServiceRequest!";
    case kTriggerRangingStart: return "Received RhuneSupervisorCommand::TriggerRangingStart!";
    case kTriggerRangingStop: return "Received RhuneSupervisorCommand::TriggerRangingStop!";
    case kCancelServiceRequest: return "Received RhuneSupervisorCommand::CancelServiceRequest!";
    case kHelloCommand: return "Received RhuneSupervisorCommand::HelloCommand!";
    case kGetPowerStatsCommand: return "Received RhuneSupervisorCommand::GetPowerStatsCommand";
    case kResetJobs: return "Received RhuneSupervisorCommand::ResetJobs";
    case kApGoodbye: return "Received RhuneSupervisorCommand::APGoodbye";
    case kSendActivityReport: return "Received RhuneSupervisorCommand::SendActivityReport";
    case kConvertTime: return "Received RhuneSupervisorCommandType::ConvertTime";
    case kEmulatedRhunePacket: return "Received RhuneSupervisorCommand::EmulatedRhunePacket!";
    case kEmulatedBTPacket: return "Received RhuneSupervisorCommand::EmulatedBTPacket!";
    default: return nullptr;
  }
}

// Returns an error if the host's data is too short for the packet. Longer data is accepted.
#define RETURN_IF_TOO_SHORT(Packet, text)           \
  if (data.size() < sizeof(Packet)) {               \
    RHUNE_ERROR(text, data.size(), sizeof(Packet)); \
    return IoStatus::error;                         \
  }

template <u32 id>
struct RadioQuery {
  u32 header = radio_message(kRadioCommand, id);
};
}  // namespace

IoStatus VelkoBEVRhuneSupervisor::processCommand(u32 code, Bytes data, Writer& reply) {
  if (!radio_.is_available()) return IoStatus::not_found;
  if (const char* const text = arrival_log_text(code)) RHUNE_DEBUG("%s", text);
  switch (code) {
    case kRangingEcho: reply.write_as_much_as_fits(data.data(), data.size()); return IoStatus::ok;
    case kForwardToRadio: return radio_.send_if_allowed(data, "sendCommand");
    case kNewServiceRequest:
      return parse_and_handle_packet<ServiceRequest>(data, reply,
                                                     [&](auto packet) { return request(packet, reply); });
    case kTriggerRangingStart:
      return parse_and_handle_packet<RangingTrigger>(data, reply,
                                                     [&](auto packet) { return trigger(packet, reply); });
    case kTriggerRangingStop:
      return parse_and_handle_packet<u16>(data, reply, [&](u16 ticket) { return stop(ticket, reply); });
    case kCancelServiceRequest:
      return parse_and_handle_packet<u16>(data, reply, [&](u16 ticket) { return cancel(ticket, reply); });
    case kHelloCommand: return send_hello();
    case kGetPowerStatsCommand:
      return radio_.send_if_allowed(RadioQuery<kRadioPowerStatistics>(), "getPowerStats");
    case kResetJobs: _resetJobs(false); return IoStatus::ok;
    case kGetLastRadioHubTimeSync:
      if (reply.remaining() >= sizeof(u64)) reply.write(clocks_.last_radio_clock_value());
      return IoStatus::ok;
    case kApGoodbye: _apGoodbye(); return IoStatus::ok;
    case kUpdateSessionData:
      if (data.size() >= sizeof(SessionData)) return update_session(Reader(data).read<SessionData>());
      RHUNE_ERROR("UpdSesDta| bad packet size");
      return reject_payload_size(reply, data.size(), sizeof(SessionData));
    case kSPMIPassthrough:
      return settings_.spmi & kSPMIAllowed ? handleSPMIMessage(data) : IoStatus::unsupported;
    case kUpdateSubrate:
      if (data.size() >= sizeof(SubrateRequest)) return update_subrate(Reader(data).read<SubrateRequest>());
      RHUNE_ERROR("UpdSubrate| bad packet size");
      return reject_payload_size(reply, data.size(), sizeof(SubrateRequest));
    case kGetCapabilities:
      return radio_.send_if_allowed(RadioQuery<kRadioCapabilities>(), "sendGetCapabilitiesCommand");
    case kTovikGetKey: return get_key(data);
    case kTovikDebugSetKey: return set_key(data);
    case kTovikDeleteKeys: return delete_keys(data);
    case kLPEMEnable: return enable_low_power_emission(data);
    case kTovikGetSessionStats: return report_session(data);
    case kSendActivityReport: report_ranging_activity(); return IoStatus::ok;
    case kConvertTime: return convert_time(data);
    case kEmulatedRhunePacket:
      if (data.size() == sizeof(EmulatedRadioPacket))
        return emulate_packet(Reader(data).read<EmulatedRadioPacket>());
      RHUNE_ERROR("inBufferSize != sizeof(EmulatedRhunePacket)");
      return IoStatus::bad_argument;
    case kEmulatedBTPacket:
      if (!(settings_.spmi & kSPMIRouting)) return handleSPMIMessage(data);
      RHUNE_LOG("   SPMI routing is ON. Ignoring emulated packet.");
      return IoStatus::ok;
    default:
      RHUNE_LOG("Unknown packetType sent to processCommand %d.", code);
      return HMXService::processCommand(code, data, reply);
  }
}

// Functions that handle the host's commands for ranging jobs.
IoStatus VelkoBEVRhuneSupervisor::request(const ServiceRequest& request, Writer& reply) {
  const IoStatus status = create_job(request, {scheduler_, radio_, *this});
  if (status == IoStatus::ok) return status;
  const u16 ticket = request.kind == ServiceRequest::key_based ? request.ticket : request.request_ticket;
  return reject_command(reply, status, {.status = RangingStatus::job_not_created, .arguments = {ticket}});
}

IoStatus VelkoBEVRhuneSupervisor::trigger(const RangingTrigger& trigger, Writer& reply) {
  BEVRhuneJob* const job = findJobByTicket(trigger.ticket);
  const IoStatus status = job ? job->startJob(trigger) : IoStatus::not_found;
  if (status == IoStatus::ok) return status;
  return reject_command(reply, status,
                        {.status = status == IoStatus::not_found ? RangingStatus::job_not_found
                                                                 : RangingStatus::job_not_started,
                         .arguments = {trigger.ticket}});
}

IoStatus VelkoBEVRhuneSupervisor::stop(u16 ticket, Writer& reply) {
  BEVRhuneJob* const job = findJobByTicket(ticket);
  const IoStatus status = job ? job->stopJob() : IoStatus::not_found;
  if (status == IoStatus::ok) return status;
  return reject_command(
      reply, status,
      {.status = job ? RangingStatus::job_not_stopped : RangingStatus::job_not_found, .arguments = {ticket}});
}

IoStatus VelkoBEVRhuneSupervisor::cancel(u16 ticket, Writer& reply) {
  if (removeJobByTicket(ticket)) return IoStatus::ok;
  return reject_command(reply, IoStatus::error,
                        {.status = RangingStatus::job_not_removed, .arguments = {ticket}});
}

IoStatus VelkoBEVRhuneSupervisor::update_session(const SessionData& data) {
  BEVRhuneJob* const job = findJobByTicket(data.ticket);
  if (job) return job->updateSessionData(data);
  RHUNE_ERROR("UpdSesDta|No job matches ticket id: %d", data.ticket);
  return IoStatus::not_found;
}

IoStatus VelkoBEVRhuneSupervisor::update_subrate(const SubrateRequest& wanted) {
  BEVRhuneJob* const job = findJobByTicket(wanted.ticket);
  // Only generalized sessions have a subrate; the other jobs return `not_found`, too.
  const IoStatus status = job ? job->throttleSubrate(wanted.subrate) : IoStatus::not_found;
  if (status == IoStatus::not_found) RHUNE_ERROR("UpdSubrate|No job matches ticket id: %d", wanted.ticket);
  return status;
}

IoStatus VelkoBEVRhuneSupervisor::report_session(Bytes data) {
  RETURN_IF_TOO_SHORT(u32, "inBufferSize (%zu) < sizeof(TovikGetSessionStatsPacket) (%zu)");
  const u32 session = Reader(data).read<u32>();
  RHUNE_LOG("** GetSessionStatsCmd for uwb_ses_id = %u", session);
  BEVRhuneJob* const job = findTovikJobBySessionId(session);
  if (job) {
    job->report_statistics(0);
    return IoStatus::ok;
  }
  RHUNE_ERROR("#tovik get ses stats cmd no job found. Id: %u", session);
  return IoStatus::not_found;
}

void VelkoBEVRhuneSupervisor::report_ranging_activity() {
  RangingActivityReport report{.time = HMX_get_time()};
  any_job([&](const BEVRhuneJob& job) {
    constexpr u32 kIsActive = 1 << 24;
    report.entries[report.count++] =
        job.request.ticket | u32{job.request.kind} << 16 | (job.isRanging() ? kIsActive : 0);
    return report.count == std::size(report.entries);
  });
  publish(HostReportKind::activity, report);
}

// Removes jobs. Jobs still send commands to the radio when they end, and the host is notified when all of these
// commands have been sent. If the host only goes to sleep, jobs that it wants to keep are not removed.
void VelkoBEVRhuneSupervisor::_resetJobs(bool is_host_asleep) {
  RHUNE_DEBUG("BEVRhuneSupervisor::_resetJobs(apSleep = %d)", is_host_asleep);
  if (is_host_asleep)
    return remove_unwanted_jobs([](const BEVRhuneJob& job) { return !job.shouldDestructOnApSleep(); });
  settings_.queue_clear_allowed = 0;
  radio_.begin_reset();
  remove_unwanted_jobs([](const BEVRhuneJob&) { return false; });
  RHUNE_DEBUG("_resetJobs cmdsEnqueuedCount = %lu", radio_.commands_sent_while_resetting());
  radio_.finish_reset_if_idle();
}
void VelkoBEVRhuneSupervisor::_apGoodbye() {
  RHUNE_DEBUG("BEVRhuneSupervisor::_apGoodbye()");
  _resetJobs(false);
}

// Functions that handle the host's commands for the radio.
IoStatus VelkoBEVRhuneSupervisor::send_hello() {
  struct Hello : RadioQuery<kRadioHello> {
    char name[32] = "BEVRhuneSupervisor";
  };
  return radio_.send_if_allowed(Hello(), "sendHelloCommand");
}

IoStatus VelkoBEVRhuneSupervisor::get_key(Bytes data) {
  struct Command : RadioQuery<kRadioGetKey> {
    u32 session;
  } command;
  RETURN_IF_TOO_SHORT(u32, "inBufferSize (%zu) < sizeof(TovikGetKeyPacket) (%zu)");
  command.session = Reader(data).read<u32>();
  RHUNE_LOG("** GetKeyCmd for uwb_ses_id = %u", command.session);
  return radio_.send_if_allowed(command, "sendGetKeyCommand");
}

// Sets a session's key. The key is never written to the log.
IoStatus VelkoBEVRhuneSupervisor::set_key(Bytes data) {
  struct Packet {
    u32 session;
    u8 key[32];
  };
  struct Command : RadioQuery<kRadioSetKey> {
    Packet packet;
  } command;
  RHUNE_LOG("Received TovikDebugSetKey. Buf size: %zu", data.size());
  RETURN_IF_TOO_SHORT(Packet, "inBufferSize (%zu) < sizeof(TovikDebugSetKeyPacket) (%zu)");
  command.packet = Reader(data).read<Packet>();
  RHUNE_LOG("** DebugSetKeyCmd for uwb_ses_id = %u", command.packet.session);
  return radio_.send_if_allowed(command, "sendDebugSetKeyCommand");
}

IoStatus VelkoBEVRhuneSupervisor::delete_keys(Bytes data) {
  constexpr u8 kMaxNumKeys = 1;
  struct [[gnu::packed]] Packet {
    u8 count;
    u32 session;
  };
  struct [[gnu::packed]] {
    u32 header = radio_message(kRadioCommand, kRadioDeleteKeys);
    Packet packet;
  } command;
  RETURN_IF_TOO_SHORT(Packet, "inBufferSize (%zu) < sizeof(TovikDeleteKeysPacket) (%zu)");
  command.packet = Reader(data).read<Packet>();
  const auto [count, session] = command.packet;
  if (count > kMaxNumKeys) {
    RHUNE_ERROR("** DeleteKeysPacket - numKeys (%u) > kMaxNumKeys (%u).", count, kMaxNumKeys);
    return IoStatus::error;
  }
  if (count)
    RHUNE_LOG("** DeleteKeysPacket - numKeys = %u. uwb_ses_ids[0] = %u", count, session);
  else
    RHUNE_LOG("** DeleteKeysPacket - numKeys = 0 (delete all keys)");
  return radio_.send_if_allowed(bytes_of(command).first(5 + sizeof(u32) * count), "sendDeleteKeysCommand");
}

// Enables low-power emission. In this mode, the radio has no other function.
IoStatus VelkoBEVRhuneSupervisor::enable_low_power_emission(Bytes data) {
  struct [[gnu::packed]] Packet {
    u8 not_read[16];
    struct [[gnu::packed]] {
      u32 header;
      u16 mode;
      u8 sent, received, received_sync, channels;  // bit masks that only the radio interprets
      u8 more[26];
    } command;
  };
  RETURN_IF_TOO_SHORT(Packet, "inBufferSize (%zu) < sizeof(LPEMEnablePacket) (%zu)");
  const auto command = Reader(data).read<Packet>().command;
  radio_.deactivateTimeSyncRoutine();
  _resetJobs(false);
  RHUNE_LOG("** LPEMEnableCmd. Mode %u. Bitmasks: tx %u, rx %u, rx sync %u, ch %u", command.mode,
            command.sent, command.received, command.received_sync, command.channels);
  const IoStatus status = radio_.send_unchecked(command, "sendLPEMEnableCommand");
  if (status != IoStatus::ok) RHUNE_ERROR("LPEM Enable: failed to send command.");
  return status;
}

// Converts a time. The result is sent as a report as soon as the clocks are synchronised.
IoStatus VelkoBEVRhuneSupervisor::convert_time(Bytes data) {
  RETURN_IF_TOO_SHORT(ConvertTimeCommandPacket,
                      "inBufferSize (%zu) < sizeof(ConvertTimeCommandPacket) (%zu)");
  const auto packet = Reader(data).read<ConvertTimeCommandPacket>();
  if (!clocks_.isTimeConversionReady()) {
    RHUNE_DEBUG("#time-convert ConvertTime not ready, do it later");
    if (!waiting_conversion_) _requestTimeSyncActivation();
    waiting_conversion_ = packet;
    return IoStatus::ok;
  }
  TimeConversionResult result;
  if (!clocks_.convertTimeRequest(packet, result)) {
    RHUNE_ERROR("#time-convert ConvertTime ready (1) but conversion failed");
    return IoStatus::error;
  }
  publish(HostReportKind::converted_time, result);
  return IoStatus::ok;
}

// Handles a packet as if the radio had sent it. The packet's class determines how many bytes of `body` are used.
IoStatus VelkoBEVRhuneSupervisor::emulate_packet(const EmulatedRadioPacket& packet) {
  constexpr u64 kSizes[] = {sizeof packet.body, 128, 16};
  RHUNE_LOG("inBufferSize == sizeof(EmulatedRhunePacket), proceeding...");
  if (packet.what < std::size(kSizes))
    handleRhunePacket(static_cast<RadioPacketClass>(packet.what + 1),
                      std::as_bytes(std::span(packet.body).first(kSizes[packet.what])));
  return IoStatus::ok;
}
