#include "host/sense/always_on_processor.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "sense/merva/protocol.h"

namespace host {
namespace {
constexpr u64 kMemorySize = 12288;

constexpr struct {
  const char* name;
  u32 endpoint;
  LinkManner::Rings rings;
} kLinks[] = {{"motion", 32, {.reads = 512, .writes = 2048}},
              {"comm", 33, {.reads = 2048, .writes = 2048}},
              {"detent", 34, {.reads = 2048, .writes = 512}}};

enum MotionMessage : u16 { kSetProperty = 4, kAcknowledged = 0x84, kSample = 0xC2 };
constexpr u32 kMotionInterface = 0x481, kReportInterval = 0;
}  // namespace

AlwaysOnProcessor::AlwaysOnProcessor(Session& session)
    : session_(session), next_sample_(session.chip, [this] { send_sample(); }) {
  const Buffer memory = session.memory.allocate(kMemorySize);
  u64 offset = 0;
  for (const auto& [name, endpoint, rings] : kLinks) {
    links.emplace_back(session, endpoint, LinkManner{LinkOpening::awaits_go, LinkFlow::always, rings},
                       RingFormat{}, LinkMemory{memory.address, memory.bytes.first(kMemorySize), offset});
    session.languages[endpoint].endpoint = name;
    offset += rings.total();
  }
  links[0].on_record = [this](const RingRecord& record) { obey(record); };
  links[2].on_record = [this](const RingRecord& record) { feel(record); };
}

bool AlwaysOnProcessor::is_up() const { return std::ranges::all_of(links, &LinkEndpoint::is_open); }

void AlwaysOnProcessor::obey(const RingRecord& record) {
  PacketReader packets(record.payload);
  const auto command = packets.next();
  if (!command || command->category != PacketCategory::command || command->type != kSetProperty) return;
  u32 words[3];  // the second names the property
  if (command->payload.size() != sizeof words) throw std::runtime_error("a motion command of a wrong length");
  std::memcpy(words, command->payload.data(), sizeof words);
  send(PacketCategory::response, kAcknowledged, {});
  if (words[1] != kReportInterval) return;
  period_ = words[2];
  period_ ? next_sample_.set(period_ * soc::kMicrosecond) : next_sample_.cancel();
}

void AlwaysOnProcessor::feel(const RingRecord& record) {
  PacketReader packets(record.payload);
  const auto command = packets.next();
  if (!command || command->type != kMervaDetentCommand) return;
  MervaDetentMessage message;
  if (command->payload.size() != sizeof message) throw std::runtime_error("a detent of a wrong length");
  std::memcpy(&message, command->payload.data(), sizeof message);
  detents.push_back({message.steps, message.duration / 1e6});
}

void AlwaysOnProcessor::send(PacketCategory category, u16 type, std::span<const std::byte> payload) {
  constexpr u64 kTicks = 24;  // in a microsecond
  u16& sequence = category == PacketCategory::report ? samples_ : answers_;
  const PacketHeaders headers(
      {.category = category, .type = type, .sequence = sequence++, .time = session_.chip.ticks() / kTicks},
      payload.size(), messages_++, 0, PacketVersion::hub);
  links[0].send(std::array{headers.bytes(), payload}, kMotionInterface);
}

void AlwaysOnProcessor::send_sample() {
  struct [[gnu::packed]] {
    u16 tag = 0xFF00;
    u32 unused = 0;
    s32 axes[3];
    u32 reserved = 0;
  } sample;
  const Acceleration now = acceleration(static_cast<double>(session_.chip.now()) / soc::kSecond);
  for (std::size_t i = 0; i < now.size(); ++i) sample.axes[i] = static_cast<s32>(std::lround(now[i] * 65536));
  send(PacketCategory::report, kSample, std::as_bytes(std::span(&sample, 1)));
  next_sample_.set(period_ * soc::kMicrosecond);
}

}  // namespace host
