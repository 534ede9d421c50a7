// Handles the reports of the service "rhune", which transports the radio's messages.
#include "hub/ranging/log.h"
#include "hub/ranging/supervisor/service_handle.h"

void RhuneServiceHandle::onRhuneUserClientReport(void* context, const HMX_report& report) {
  RhuneServiceHandle& handle = *static_cast<RhuneServiceHandle*>(context);
  const Bytes payload = report.payload;
  switch (report.header.type) {
    case kRadioState: return handle.handle_state(payload);
    case kRadioTimeSync:
      if (payload.size() != sizeof(RadioTimeSync))
        return handle.report_malformed_payload(RangingStatus::malformed_time_sync,
                                               RangingErrorDetail::wrong_payload_size,
                                               static_cast<s64>(payload.size()), sizeof(RadioTimeSync));
      handle.awaits_time_ = false;
      handle.missed_times_ = 0;
      return handle.delegate_.handleRhunePacket(RadioPacketClass::time_sync, payload);
    case kRadioAnswer:
    case kRadioNotification: return handle.handle_message(payload);
    case kRadioClientChanged: return handle.handle_client_status(payload);
    default: return;
  }
}

void RhuneServiceHandle::handle_state(Bytes payload) {
  const u32 state = Reader(payload).read<u32>();
  if (payload.size() != sizeof state)
    return report_malformed_payload(RangingStatus::malformed_state, RangingErrorDetail::wrong_payload_size,
                                    static_cast<s64>(payload.size()), sizeof state);
  if (state > kRadioRunning)
    return report_malformed_payload(RangingStatus::malformed_state, RangingErrorDetail::invalid_type, state);
  if (state != kRadioRunning) _stopTimeSyncRoutine();
  delegate_.onRhuneStateUpdate(state);
}

void RhuneServiceHandle::handle_client_status(Bytes payload) {
  const auto [client, is_open] = Reader(payload).read<RadioClientStatus>();
  if (payload.size() != sizeof(RadioClientStatus))
    return report_malformed_payload(RangingStatus::malformed_user_client,
                                    RangingErrorDetail::wrong_payload_size, static_cast<s64>(payload.size()),
                                    sizeof(RadioClientStatus));
  if (client != RadioClientStatus::kRangingDaemonId)
    return RHUNE_LOG("onRhuneUserClientReport unexpected client id %llu", to_long_long(client));
  if (is_open)
    delegate_.onRhuneDidOpenUserClient();
  else
    delegate_.onRhuneDidCloseUserClient();
}

void RhuneServiceHandle::handle_message(Bytes message) {
  constexpr u64 kMaxEventSize = 112;
  const s64 size = static_cast<s64>(message.size());
  if (message.size() < sizeof(u32))
    return report_malformed_payload(RangingStatus::malformed_packet, RangingErrorDetail::wrong_payload_size,
                                    size, sizeof(u32));
  const RhuneRadioMessageHeader header = RhuneRadioMessageHeader::of(message);
  if (header.type != kRadioResponse && header.type != kRadioEvent)
    return report_malformed_payload(RangingStatus::malformed_packet, RangingErrorDetail::invalid_type,
                                    header.type);
  if (header.type == kRadioEvent && message.size() > kMaxEventSize)
    return report_malformed_payload(RangingStatus::malformed_event, RangingErrorDetail::wrong_payload_size,
                                    size, kMaxEventSize);
  if (header.group == kTransportGroupId) return handle_transport_message(header, message);
  if (header.group) return;
  if (header.type == kRadioResponse &&
      is_expected_response(header.id, RhunePacketRecord::of(message).session))
    _onCommandResponse();
  delegate_.handleRhunePacket(
      header.type == kRadioResponse ? RadioPacketClass::response : RadioPacketClass::event, message);
}

void RhuneServiceHandle::handle_transport_message(RhuneRadioMessageHeader header, Bytes message) {
  if (header.id != kFragmentAck && header.id != kTransportError) return _onCommandResponse();
  if (message.size() < sizeof(RadioTransportMessage)) {
    RHUNE_LOG("payload (%zu) < %s (%zu)", message.size(),
              header.id == kTransportError ? "TR_ERR" : "TR_MP_ACK", sizeof(RadioTransportMessage));
    return report_malformed_payload(RangingStatus::malformed_response, RangingErrorDetail::none, header.id);
  }
  const auto answer = Reader(message).read<RadioTransportMessage>();
  const RhuneRadioMessageHeader about{answer.about};
  if (header.id == kTransportError) {
    RHUNE_LOG("HSI_OID_TR_ERR. status = 0x%x. OID = 0x%x", answer.status, +about.id);
    return delegate_.reportError({.status = RangingStatus::radio_transport_error,
                                  .arguments = {answer.status, static_cast<s64>(+about.id)}});
  }
  if (!is_expected_response(about.id, session_)) return;
  if (answer.status) {
    RHUNE_LOG("apld status = 0x%x. OID = 0x%x", answer.status, +about.id);
    delegate_.reportError({.status = RangingStatus::radio_response_error,
                           .detail = RangingErrorDetail::fragment_error,
                           .arguments = {answer.status, static_cast<s64>(+about.id)}});
    if (!current_header().is_last_fragment()) drop_command(CommandFailure::not_sent);
  }
  _onCommandResponse();
}

void RhuneServiceHandle::report_malformed_payload(RangingStatus status, RangingErrorDetail detail, s64 actual,
                                                  s64 expected) {
  delegate_.reportError({.status = status, .detail = detail, .arguments = {actual, expected}});
}
