#include "host/hub/system_controller.h"

#include <algorithm>
#include <array>

#include "chip/hub.h"
#include "common/reader.h"

namespace host {
namespace {
constexpr u32 kRingSize = 4096, kInterruptNumber = 0x70, kInterruptLine = 0x1'0000 | kInterruptNumber;
constexpr u32 kDoorbellOffset = 0x20, kDoorbellValue = 1;

const iop_ringbuffer_callbacks kRingBufferCallbacks = {
    .invalidate = [](void*, u32, u32) {},
    .clean = [](void*, u32, u32) {},
    .abort =
        [](void*, const char*, u32 line) {
          throw std::runtime_error("the indices of the system controller's ring are invalid: check in line " +
                                   std::to_string(line));
        },
};
}  // namespace

SystemController::SystemController(Session& session, HubDriver& driver) : session_(session), driver_(driver) {
  session.chip.core.add_device(chip::kSystemControllerDoorbellsAddress, 0x1000, doorbell_);
}

IoStatus SystemController::connect() {
  const Buffer memory = session_.memory.allocate(2 * kRingSize);
  ControllerLinkDescriptor descriptor{};
  descriptor.doorbell = chip::kSystemControllerDoorbellsAddress + kDoorbellOffset;
  descriptor.doorbell_value = kDoorbellValue;
  descriptor.transmit = memory.address;
  descriptor.receive = memory.address + kRingSize;
  descriptor.transmit_size = descriptor.receive_size = kRingSize;
  descriptor.interrupt = kInterruptNumber;

  HubService& control = driver_.service("smc-control");
  if (const IoStatus status = control.set(kControllerLink, descriptor); status != IoStatus::ok) return status;
  iop_ringbuffer_init(&receive_, this, memory.bytes.data(), kRingSize, &kRingBufferCallbacks, false);
  iop_ringbuffer_init(&transmit_, this, memory.bytes.data() + kRingSize, kRingSize, &kRingBufferCallbacks,
                      false);
  if (const IoStatus status = control.set(kControllerEnable, u8{1}); status != IoStatus::ok) return status;
  report(kControllerReady);
  return IoStatus::ok;
}

void SystemController::Doorbell::write(u64 offset, int width, u64 value) {
  constexpr soc::Time kLatency = 5 * soc::kMicrosecond;
  RegisterStorage::write(offset, width, value);
  if (offset == kDoorbellOffset && value == kDoorbellValue)
    controller.session_.chip.schedule_after(kLatency, [this] { controller.read_packets(); });
}

void SystemController::read_packets() {
  for (RingRecord record; iop_ringbuffer_read(&receive_, &record); iop_ringbuffer_release(&receive_)) {
    interface_ = record.interface;
    for (PacketReader packets(record.payload); const auto packet = packets.next();) handle_packet(*packet);
  }
}

void SystemController::handle_packet(const Packet& packet) {
  if (packet.type == kControllerAcknowledge) ++acknowledged;
  if (packet.type != kControllerKeyRequest || (lost_requests && lost_requests--)) return;
  Reader reader(packet.payload);
  const auto request = reader.read<ControllerKeyHeader>();
  const auto data = reader.read_bytes(request.size);
  requested_keys.push_back(request.key);

  const auto found = keys.find(request.key);
  ControllerAnswer answer{.result = found == keys.end(), .unused = 0, .size = 0, .unused2 = 0};
  HubMessageData payload;
  if (found != keys.end() && request.operation == kWriteKey) {
    found->second.assign(data.begin(), data.end());
    if (on_write) on_write(request.key);
  }
  if (found != keys.end() && request.operation == kReadKey) {
    payload = found->second;
    answer.size = static_cast<u8>(payload.size());
    if (payload.size() > ControllerAnswer::kMaxInlineSize)
      payload.insert(payload.begin(), ControllerAnswer::kPaddingSize, std::byte{});
  }
  const auto header = bytes_of(answer);
  payload.insert(payload.begin(), header.begin(), header.end());
  const Packet response{
      .category = PacketCategory::response, .type = packet.type, .sequence = packet.sequence};
  session_.chip.schedule_after(delay, [this, response, payload] { send(response, payload); });
}

void SystemController::report(ControllerPacket type, std::span<const std::byte> payload) {
  // Packets carry the number of the service "smc", which follows the number of "smc-control".
  interface_ = driver_.service("smc-control").id + 1;
  send({.category = PacketCategory::report, .type = type}, payload);
}

void SystemController::send(const Packet& packet, std::span<const std::byte> payload) {
  const PacketHeaders headers(packet, payload.size(), ++messages_, 0, PacketVersion::hub);
  if (iop_ringbuffer_write(&transmit_, std::array{headers.bytes(), payload}, interface_, 0) !=
      RingStatus::written)
    throw std::runtime_error("the image does not read the system controller's ring, which is full");
  session_.chip.interrupts.raise(kInterruptLine);
}

}  // namespace host
