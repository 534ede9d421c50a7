#include "host/sense/always_on_processor.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "common/bytes.h"
#include "sense/merva/protocol.h"
#include "sense/variants/second_generation/host_control/protocol.h"

namespace host {
namespace {
constexpr u64 kMemorySize = 12288;

constexpr struct {
  const char* name;
  u32 endpoint, interface;
  LinkConfig::Rings rings;
} kLinks[] = {{"motion", 32, 0x481, {.reads = 512, .writes = 2048}},
              {"comm", 33, 0x483, {.reads = 2048, .writes = 2048}},
              {"detent", 34, 0x482, {.reads = 2048, .writes = 512}}};

enum MotionMessage : u16 {
  kSetPropertyCommand = 4,
  kAcknowledgement = 0x84,
  kSampleReport = 0xC2,
  kActivityReport = 0xC4
};
constexpr u32 kMotionLinkIndex = 0, kPowerLinkIndex = 1;
enum MotionProperty : u32 { kSampleInterval = 0, kSampleLatency = 22, kActivityReportsEnabled = 208 };
constexpr soc::Time kActivityReportInterval = 2560 * soc::kMillisecond;
}  // namespace

AlwaysOnProcessor::AlwaysOnProcessor(Session& session)
    : session_(session),
      memory_(session.memory.allocate(kMemorySize)),
      next_sample_(session.chip, [this] { measure_motion_sample(); }),
      next_activity_(session.chip, [this] { send_wearer_activity(); }) {
  u64 offset = 0;
  for (const auto& [name, endpoint, interface, rings] : kLinks) {
    links.emplace_back(session, endpoint,
                       LinkConfig{LinkHandshake::wait_for_go_message, LinkActivation::always_on, rings},
                       RingFormat{}, LinkMemory{memory_.address, memory_.bytes.first(kMemorySize), offset});
    session.protocols[endpoint].endpoint = name;
    offset += rings.total();
  }
  links[0].on_record = [this](const RingRecord& record) { handle_motion_command(record); };
  links[1].on_record = [this](const RingRecord& record) { handle_power_request(record); };
  links[2].on_record = [this](const RingRecord& record) { handle_detent_message(record); };
  for (u32 link = 0; link < links.size(); ++link)
    links[link].on_change = [this, link](LinkActivity activity) {
      if (activity == LinkActivity::shut_down) clear_requests(link);
    };
}

// When a link shuts down, everything that the coprocessor has requested over it ends.
void AlwaysOnProcessor::clear_requests(u32 link) {
  if (link == kMotionLinkIndex) {
    set_sample_period(0);
    set_activity_reports_enabled(false);
  }
  if (link == kPowerLinkIndex) set_dma_power(false);
}

void AlwaysOnProcessor::set_dma_power(bool on) {
  powers_dma = on;
  on_dma_power(on);
}

void AlwaysOnProcessor::set_sample_period(u32 period) {
  period_ = period;
  unsent_samples_.clear();
  if (period_)
    next_sample_.set(period_ * soc::kMicrosecond);
  else
    next_sample_.cancel();
}

void AlwaysOnProcessor::set_activity_reports_enabled(bool on) {
  if (on)
    next_activity_.set(kActivityReportInterval);
  else
    next_activity_.cancel();
}

bool AlwaysOnProcessor::is_up() const { return std::ranges::all_of(links, &LinkEndpoint::is_open); }

void AlwaysOnProcessor::restart() {
  for (LinkEndpoint& link : links) link.begin();
  std::ranges::fill(memory_.bytes, std::byte{});
}

void AlwaysOnProcessor::handle_motion_command(const RingRecord& record) {
  PacketReader packets(record.payload);
  const auto command = packets.next();
  if (!command || command->category != PacketCategory::command || command->type != kSetPropertyCommand)
    return;
  u32 words[3];  // the second word is the property's number
  if (command->payload.size() != sizeof words)
    throw std::runtime_error("a motion command has " + std::to_string(command->payload.size()) +
                             " bytes instead of " + std::to_string(sizeof words));
  std::memcpy(words, command->payload.data(), sizeof words);
  answer(kMotionLinkIndex, kAcknowledgement, *command);
  if (refusal) return;
  if (words[1] == kSampleInterval) set_sample_period(words[2]);
  if (words[1] == kSampleLatency) latency_ = words[2];
  if (words[1] == kActivityReportsEnabled) set_activity_reports_enabled(words[2] != 0);
}

void AlwaysOnProcessor::handle_detent_message(const RingRecord& record) {
  PacketReader packets(record.payload);
  const auto command = packets.next();
  if (!command || command->type != kMervaDetentCommand) return;
  MervaDetentMessage message;
  if (command->payload.size() != sizeof message)
    throw std::runtime_error("a detent message has " + std::to_string(command->payload.size()) +
                             " bytes instead of " + std::to_string(sizeof message));
  std::memcpy(&message, command->payload.data(), sizeof message);
  detents.push_back({message.steps, message.duration / 1e6});
}

void AlwaysOnProcessor::handle_power_request(const RingRecord& record) {
  PacketReader packets(record.payload);
  const auto command = packets.next();
  if (!command || command->type != kDmaPowerCommandType) return;
  DmaPowerRequest request;
  if (command->payload.size() != sizeof request)
    throw std::runtime_error("a power request has " + std::to_string(command->payload.size()) +
                             " bytes instead of " + std::to_string(sizeof request));
  std::memcpy(&request, command->payload.data(), sizeof request);
  power_requests.push_back(request.on);
  if (!refusal) {
    if (powers_dma == bool(request.on))
      throw std::runtime_error(request.on ? "the image requests power for DMA twice"
                                          : "the image releases power for DMA twice");
    set_dma_power(request.on);
  }
  answer(kPowerLinkIndex, kDmaPowerAnswerType, *command);
}

u64 AlwaysOnProcessor::now_in_microseconds() const {
  constexpr u64 kTicks = 24;  // per microsecond
  return session_.chip.ticks() / kTicks;
}

void AlwaysOnProcessor::answer(u32 link, u16 type, const Packet& command) {
  if (lost_answers && lost_answers--) return;
  send(link, {.category = PacketCategory::response,
              .type = type,
              .sequence = command.sequence,
              .time = now_in_microseconds(),
              .payload = std::as_bytes(std::span(&refusal, 1))});
}

void AlwaysOnProcessor::report_motion(u16 type, u64 time, std::span<const std::byte> payload) {
  send(kMotionLinkIndex, {.category = PacketCategory::report,
                          .type = type,
                          .sequence = report_count_++,
                          .time = time,
                          .payload = payload});
}

void AlwaysOnProcessor::send(u32 link, const Packet& packet) {
  const PacketHeaders headers(packet, packet.payload.size(), message_counts_[link]++, 0, PacketVersion::hub);
  links[link].send(std::array{headers.bytes(), packet.payload}, kLinks[link].interface);
}

// Sends samples together when they cover the latency that the coprocessor accepts, as the always-on image does.
void AlwaysOnProcessor::measure_motion_sample() {
  constexpr u32 kNoEvent = 0xFF00;
  next_sample_.set(period_ * soc::kMicrosecond);
  const u16 number = sample_count_++;
  if (lost_samples && lost_samples--) return;
  const auto [x, y, z] = acceleration(static_cast<double>(session_.chip.now()) / soc::kSecond);
  const auto to_fixed = [](double g) { return static_cast<s32>(std::lround(g * 65536)); };
  unsent_samples_.push_back({now_in_microseconds(),
                             {.number = number,
                              .event = kNoEvent,
                              .x = to_fixed(x),
                              .y = to_fixed(y),
                              .z = to_fixed(z),
                              .temperature = to_fixed(25)}});
  if (unsent_samples_.size() * period_ < latency_) return;
  for (const auto& [time, sample] : std::exchange(unsent_samples_, {}))
    report_motion(kSampleReport, time, bytes_of(sample));
}

void AlwaysOnProcessor::send_wearer_activity() {
  next_activity_.set(kActivityReportInterval);
  const u64 time = now_in_microseconds();
  const Activity now = activity(static_cast<double>(session_.chip.now()) / soc::kSecond);
  const struct [[gnu::packed]] {
    u8 kind = 0;
    u64 time;
    u8 code;
  } state{.time = time, .code = now.code};
  const struct [[gnu::packed]] {
    u8 kind = 1;
    u64 time;
    u32 steps;
  } counter{.time = time, .steps = now.steps};
  report_motion(kActivityReport, time, std::as_bytes(std::span(&state, 1)));
  report_motion(kActivityReport, time, std::as_bytes(std::span(&counter, 1)));
}

}  // namespace host
