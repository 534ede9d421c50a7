#include "host/display/always_on_processor.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "display/ambient_light/commands.h"

namespace host {
namespace {
constexpr u32 kLinkMemorySize = 0x8000, kLinkEndpoint = 32, kAmbientLightReportId = 9;
}

AlwaysOnPeer::AlwaysOnPeer(DisplayMachine& display)
    : session_(display.session),
      memory_(session_.memory.allocate(kLinkMemorySize)),
      mailbox_(display.chip.core, display.chip.link(chip::kAlwaysOnLink.index).peer),
      link_(session_, mailbox_, kLinkEndpoint,
            {.rings = {.reads = kLinkMemorySize / 2, .writes = kLinkMemorySize / 2}}, {.tag = kDisplayTag},
            {memory_.address, memory_.bytes.first(kLinkMemorySize)}) {
  session_.image.patches().set('bevA', memory_.address);
  session_.image.patches().set('bevS', kLinkMemorySize);
  link_.on_record = [this](const RingRecord& record) { receive(record); };
}

void AlwaysOnPeer::begin() {
  has_light_ = false;
  link_.begin();
  if (!session_.run_until([this] { return link_.state() == LinkConversation::started; }))
    throw std::runtime_error("the display does not open its link to the always-on processor within a second");
}

void AlwaysOnPeer::receive(const RingRecord& record) {
  for (PacketReader packets(record.payload); const auto packet = packets.next();) {
    if (packet->category == PacketCategory::report) reports.push_back(packet->type);
    if (packet->category != PacketCategory::command) continue;
    commands.push_back(packet->type);
    constexpr u32 kOk = 0;
    send({.category = PacketCategory::response,
          .type = packet->type,
          .sequence = packet->sequence,
          .payload = bytes_of(kOk)},
         record.interface);
  }
}

void AlwaysOnPeer::send(const Packet& packet, u32 interface) {
  const PacketHeaders headers(packet, packet.payload.size(), 1, 0, PacketVersion::hub);
  const std::array parts{headers.bytes(), packet.payload};
  if (link_.send(parts, interface) != RingStatus::written)
    throw std::runtime_error("the display does not read the always-on processor's ring, which is full");
}

void AlwaysOnPeer::publish_service(std::string_view name, u32 interface) {
  constexpr u16 kOffer = 0xC0;
  std::array<std::byte, 44> payload{};
  std::ranges::copy(to_display_bytes(name), payload.begin());
  send({.category = PacketCategory::report, .type = kOffer, .payload = payload}, interface);
}

void AlwaysOnPeer::send_ambient_light(u16 lux) {
  constexpr u16 kSample = 0xC1;
  if (!std::exchange(has_light_, true)) {
    publish_service("alsxtalk", kAmbientLightReportId);
    session_.run_for(soc::kMillisecond);
  }
  const LTQ::LightSample sample{.lux = lux};
  send({.category = PacketCategory::report, .type = kSample, .payload = bytes_of(sample)},
       kAmbientLightReportId);
}

void AlwaysOnPeer::send_command(u16 type, u32 interface) {
  constexpr u32 kCommandHeader = 0;
  send({.category = PacketCategory::command, .type = type, .payload = bytes_of(kCommandHeader)}, interface);
}

}  // namespace host
