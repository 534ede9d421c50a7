#include "host/hub/ranging.h"

#include "common/reader.h"
#include "hub/ranging/link/transport.h"

namespace host {

Ranging::Ranging(HubMachine& machine) : machine_(machine) {
  supervisor_.on_report = [this](const HubReport& report) { receive(report); };
  open();
}

void Ranging::open() {
  machine_.board.ranging_radio.power_on();
  machine_.session.run_for(soc::kMillisecond);
  HubService& transport = machine_.driver.service("rhune");
  transport.reports.clear();
  const auto works = [&] {
    for (const HubReport& report : transport.reports)
      if (report.type == kRadioState && Reader(report.data).read<u32>() == kRadioRunning) return true;
    return false;
  };
  if (firmware_.load() != IoStatus::ok || !machine_.session.run_until(works) ||
      supervisor_.set(kUwbCommsRoute, u8{true}) != IoStatus::ok)
    throw std::runtime_error("the ranging radio does not start with its firmware");
}

ServiceRequest Ranging::initiator_request(u16 ticket, const SessionKind& kind) {
  const u32 command = radio_message(kRadioCommand, kind.range_enable);
  ServiceRequest request{};
  request.ticket = request.request_ticket = ticket;
  request.session_type = kind.session_type;
  request.kind = kind.kind;
  std::memcpy(request.range_enable, &command, sizeof command);
  if (kind.kind == kKeyBasedSessionKind.kind) {  // the following values select a block duration of 96 ms
    constexpr u32 kSession = 12, kMultiplier = 22;
    std::memcpy(&request.range_enable[kSession], &ticket, sizeof ticket);
    request.range_enable[kMultiplier] = 1;
    for (u32 i = 0; i < 3; ++i) request.block_times[i] = 60;
  }
  return request;
}

ServiceRequest Ranging::responder_request(u16 ticket, const SessionKind& kind) {
  constexpr u32 kRole = 6;
  ServiceRequest request = initiator_request(ticket, kind);
  request.trigger = request.range_enable[kRole] = 1;
  return request;
}

IoStatus Ranging::request(u16 ticket, const SessionKind& kind, bool outlives_sleep) {
  ServiceRequest wanted = initiator_request(ticket, kind);
  wanted.outlives_host_sleep = outlives_sleep;
  return request(wanted);
}

IoStatus Ranging::simulate_advertisement(bool is_received, u64 address, u8 type) {
  constexpr u8 kReceived = 4, kSent = 2;
  struct [[gnu::packed]] {
    u8 id, unused[3] = {};
    u64 time;
    u8 address[6];
    u8 data[31] = {7, 0xFF, 0xFF, 0xFF};  // a manufacturer-specific structure with one entry
    u8 more = 0, channel = 37;
  } message{.id = is_received ? kReceived : kSent, .time = machine_.chip.ticks()};
  std::memcpy(message.address, &address, sizeof message.address);
  const u8 entry[] = {type, 2, 0, 0x35};
  std::memcpy(&message.data[4], entry, sizeof entry);
  return send_command(kEmulatedBTPacket, message);
}
IoStatus Ranging::start(u16 ticket, u64 microseconds) {
  return send_command(kTriggerRangingStart, RangingTrigger{.ticket = ticket, .offset = microseconds});
}
IoStatus Ranging::stop(u16 ticket) { return send_command(kTriggerRangingStop, ticket); }
IoStatus Ranging::cancel(u16 ticket) { return send_command(kCancelServiceRequest, ticket); }
IoStatus Ranging::reset() { return supervisor_.command(kResetJobs).status; }

void Ranging::receive(const HubReport& message) {
  if (message.data.size() != sizeof(RhuneHostReport))
    throw std::runtime_error("a ranging report has " + std::to_string(message.data.size()) +
                             " bytes instead of " + std::to_string(sizeof(RhuneHostReport)));
  const auto report = Reader(message.data).read<RhuneHostReport>();
  switch (report.kind) {
    case HostReportKind::measurement: {
      const auto measurement = report.as<RangeMeasurement>();
      const auto radio = std::as_bytes(std::span(&measurement.radio, 1));
      const auto result = Reader(radio.subspan(offsetof(RhunePacketRecord, header))).read<RangeResultEvent>();
      ranges.push_back({measurement.ticket, measurement.time, result.millimetres / 1000.0});
      break;
    }
    case HostReportKind::job_event: {
      const auto event = report.as<RhuneJobEvent>();
      events.push_back({event.ticket, event.event, event.reason});
      break;
    }
    case HostReportKind::error: errors.push_back(report.as<RhuneErrorRecord>()); break;
    case HostReportKind::queue_drained: ++resets; break;
    default: others.push_back(report);
  }
}

}  // namespace host
