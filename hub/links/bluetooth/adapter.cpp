#include <algorithm>
#include <array>

#include "hub/framework/log.h"
#include "hub/links/bluetooth/endpoint.h"

namespace {
// A received record. It exists until the service has handled it.
struct ReceivedRecordTask : RunLoopTask {
  ReceivedRecordTask(HMXService& service, HMXEndpoint& endpoint, Bytes record)
      : service(service),
        command{.code = kPeerRecord,
                .data = std::span(bytes).first(record.size()),
                .reply = Writer({}),
                .client = &endpoint,
                .completion = [](HMX_command& completed,
                                 IoStatus) { delete static_cast<ReceivedRecordTask*>(completed.context); },
                .context = this,
                .packet = packet} {
    function = [](RunLoopTask& task) {
      ReceivedRecordTask& delivered = static_cast<ReceivedRecordTask&>(task);
      delivered.service.handleMessage(delivered.command);
    };
    std::ranges::copy(record, bytes.begin());
  }

  HMXService& service;
  std::array<std::byte, SharedControlBlockEndpoint::kMaxRecordSize> bytes;
  const Packet packet{.category = PacketCategory::report, .type = kPeerRecord};
  HMX_command command;
};
}  // namespace

void PelmoBTSCBEndpointAdapter::receive(u32, Bytes record) {
  for (const Connection* at = connections_; at; at = at->next) {
    HMXService& service = at->service.service();
    service.run_loop->run(static_cast<RunLoopTask&>(*new ReceivedRecordTask(service, endpoint_, record)));
  }
}

bool PelmoBTSCBEndpointAdapter::sendReport(const ServiceRecord& service, u32 reason, u32 flags,
                                           std::span<const PayloadPart> parts) {
  constexpr u64 kMaxParts = 8;
  const Connection* from = connections_;
  while (from && &from->service != &service) from = from->next;
  u64 size = 0;
  for (const PayloadPart part : parts) size += part.size();
  BluetoothRecordHeader header{};
  if (!from || parts.empty() || parts.size() > kMaxParts || parts[0].size() != sizeof header ||
      size > HMX_bluetooth_link.max_record_size()) {
    ignore(HMX_failure(IoStatus::bad_argument));
    return false;
  }
  header = Reader(parts[0]).read<BluetoothRecordHeader>();
  if (header.size + sizeof header != size) {
    ignore(HMX_failure(IoStatus::bad_argument));
    return false;
  }
  header.sequence = __atomic_fetch_add(&sequence_, 1, __ATOMIC_RELAXED);
  header.unused = 0;
  std::array<PayloadPart, kMaxParts> all{bytes_of(header)};
  const auto end = std::ranges::copy(parts.subspan(1), all.begin() + 1).out;
  return endpoint_.enqueueReport(from->id, {all.begin(), end}, flags, reason);
}

void PelmoBTSCBEndpointAdapter::stateChanged(EndpointState state) {
  if (state == EndpointState::stopped) sequence_ = 0;
  EndpointAdapter::stateChanged(state);
}
