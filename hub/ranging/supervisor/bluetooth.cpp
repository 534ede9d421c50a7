// Handles the messages of the Bluetooth controller.
#include "hub/ranging/dump.h"
#include "hub/ranging/jobs/jobs.h"
#include "hub/ranging/log.h"
#include "hub/ranging/supervisor/supervisor.h"

namespace {
enum BluetoothMessage : u8 {
  kTimeSync = 1,
  kAdvertisementSent = 2,
  kConnection = 3,
  kAdvertisementReceived = 4
};
// `kMinPayloadSizes`: minimum size of each message's payload, indexed by message. `kHeaderSize`: size of the header
// before the payload.
constexpr u64 kMinPayloadSizes[] = {0, 8, 46, 11, 47}, kHeaderSize = 4;
}  // namespace

void VelkoBEVRhuneSupervisor::handleMessage(HMX_command& command) {
  if (command.code != kPeerRecord) return HMXService::handleMessage(command);
  const bool is_allowed = bluetooth_ && command.client == bluetooth_;
  HMX_command_complete(command, is_allowed ? handle_bluetooth_packet(command.data) : IoStatus::not_permitted);
}

IoStatus VelkoBEVRhuneSupervisor::handle_bluetooth_packet(Bytes packet) {
  if (settings_.spmi & kSPMIDump) dump_packet(packet);
  if (settings_.spmi & kSPMICopyToHost) {
    std::array<std::byte, 64> beginning{};
    std::ranges::copy(packet.first(std::min(packet.size(), beginning.size())), beginning.begin());
    publish(HostReportKind::bluetooth_packet, beginning, u64{packet.size()});
  }
  return settings_.spmi & kSPMIRouting && radio_.is_available() ? handleSPMIMessage(packet) : IoStatus::ok;
}

IoStatus VelkoBEVRhuneSupervisor::handleSPMIMessage(Bytes message) {
  if (message.size() < kHeaderSize) {
    RHUNE_ERROR("Received SPMI message too small: %zu", message.size());
    return IoStatus::bad_argument;
  }
  const u8 id = std::to_integer<u8>(message[0]);
  const Bytes payload = message.subspan(kHeaderSize);
  if (!id || id >= std::size(kMinPayloadSizes)) {
    RHUNE_ERROR("Unsupported SPMI message msg_id: 0x%x", id);
    return IoStatus::bad_argument;
  }
  if (payload.size() < kMinPayloadSizes[id]) {
    RHUNE_ERROR("payloadLen: %lu < %lu", payload.size(), kMinPayloadSizes[id]);
    return IoStatus::bad_argument;
  }
  if (id == kTimeSync) {
    const u64 time = HMX_ticks_to_us(Reader(payload).read<u64>());
    RHUNE_LOG("RB timesync: B %llu [us]", to_long_long(time));
    if (const auto pair = clocks_.add_bluetooth_time(time)) _onBluetoothTimeSyncPair(*pair);
  }
  if (id == kAdvertisementSent || id == kAdvertisementReceived)
    handle_advertisement(id == kAdvertisementReceived, payload);
  if (id == kConnection) {
    const auto event = Reader(payload).read<BluetoothConnectionEvent>();
    any_job([&](BEVRhuneJob& job) {
      return job.request.kind == ServiceRequest::peer_to_peer &&
             job.requiresBluetoothConnectionEventTrigger() && job.handleBluetoothConnectionEvent(event);
    });
  }
  return IoStatus::ok;
}

// Parses an advertisement. It consists of structures with a length, a type and data. The structures with this system's
// manufacturer number contain entries, each of which is offered to the ranging jobs.
void VelkoBEVRhuneSupervisor::handle_advertisement(bool is_received, Bytes payload) {
  constexpr u64 kAddressSize = 6, kDataSize = 31;
  constexpr u8 kOfMaker = 0xFF;
  // This number is reserved for development. Whoever builds a product has to replace it by the manufacturer's number.
  constexpr u16 kMaker = 0xFFFF;
  Reader reader(payload);
  RhuneAdvertisementEvent event{.is_received = is_received, .time = HMX_ticks_to_us(reader.read<u64>())};
  std::memcpy(&event.address, reader.read_bytes(kAddressSize).data(), kAddressSize);
  Reader structures(reader.read_bytes(kDataSize));
  reader.read<u8>();
  if (is_received) event.channel = reader.read<u8>();
  while (const u8 length = structures.read<u8>()) {
    Reader data(structures.read_bytes(length));
    if (data.read<u8>() != kOfMaker || data.read<u16>() != kMaker) continue;
    while (data.remaining()) {
      const Bytes rest = data.read_bytes(data.remaining());
      Reader entry(rest);
      entry.read<u8>();
      const u64 size = std::min<u64>(rest.size(), 2 + u64{entry.read<u8>()});
      event.packet = {};
      std::memcpy(event.packet.data(), rest.data(), std::min(rest.size(), event.packet.size()));
      dispatch_advertisement(event);
      data = Reader(rest.subspan(size));
    }
  }
}

// Passes an advertisement to the job that has waited longest for it. Jobs of the kind `ServiceRequest::shared` take
// precedence.
void VelkoBEVRhuneSupervisor::dispatch_advertisement(const RhuneAdvertisementEvent& event) {
  BEVRhuneJob* chosen = nullptr;
  for_each_job([&](BEVRhuneJob& job) {
    if (job.accepts_advertisement(event) &&
        (!chosen || job.last_advertisement_time() < chosen->last_advertisement_time()))
      chosen = &job;
  });
  if (chosen) chosen->handle_advertisement(event);
}
