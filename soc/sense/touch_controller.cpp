#include "soc/sense/touch_controller.h"

#include <cmath>
#include <cstring>

#include "sense/platform/interfaces/hid_message.h"
#include "sense/touch/raw/glass/frame.h"
#include "sense/touch/raw/glass/glass.h"
#include "sense/touch/raw/link/packets.h"

namespace soc {
namespace {
constexpr u32 kHeaderWords = sizeof(ZemblaTransfer) / sizeof(u32);

template <typename T>
void append(std::vector<u8>& bytes, const T& record) {
  const auto* const first = reinterpret_cast<const u8*>(&record);
  bytes.insert(bytes.end(), first, first + sizeof record);
}
s32 micrometres(double pitches) { return static_cast<s32>(std::lround(pitches * TouchGlass::kPitch * 1000)); }

// At which node each channel measures noise.
constexpr u8 kNodesOfChannels[] = {0, 5, 9, 14, 18, 23, 27, 30, 35, 40, 44, 47};
constexpr u8 kFirstLine = 100;  // of the nodes
}  // namespace

TouchController::TouchController(Surroundings& chip, std::function<void(bool)> calls)
    : chip_(chip), calls_(std::move(calls)), alarm_(chip, [this] { work(); }) {
  announce();
  alarm_.set(kPeriod);
}

void TouchController::announce() { waiting_.push_back({0x60, 0x10, 0, 0}); }

// What nobody fetches is lost.
void TouchController::work() {
  constexpr std::size_t kMostWaiting = 8;
  const double seconds = static_cast<double>(chip_.now()) / kSecond;
  if (waiting_.size() < kMostWaiting) waiting_.push_back(frame(seconds, fingers_(seconds)));
  calls_(false);  // it calls again as long as something waits
  calls_(true);
  alarm_.set(kPeriod);
}

TouchController::Bytes TouchController::description() const {
  Bytes bytes;
  append(bytes, GlassDescription{.rows = static_cast<u8>(glass.rows),
                                 .columns = static_cast<u8>(glass.columns),
                                 .bottom = micrometres(glass.rows - 0.5),
                                 .top = micrometres(-0.5),
                                 .left = micrometres(-0.5),
                                 .right = micrometres(glass.columns - 0.5)});
  for (u32 row = 0; row < glass.rows; ++row)
    for (u32 column = 0; column < glass.columns; ++column)
      append(bytes, GlassNode{micrometres(column), micrometres(row)});
  return bytes;
}

TouchController::Bytes TouchController::frame(double seconds, const std::vector<Finger>& fingers) {
  constexpr double kAtRest = 2000, kShareOfForce = 0.8;
  constexpr u8 kPositions = 4, kForces = 5;
  Bytes packet;
  append(packet, RawFrameHeader{
                     .number = number_++, .flags = 0, .images = 2, .time = static_cast<u32>(seconds * 1000)});
  for (const u8 kind : {kPositions, kForces}) {
    const auto values = glass.measure(fingers, kind == kPositions ? 1 : kShareOfForce);
    append(packet, RawImageHeader{.kind = kind, .count = static_cast<u8>(values.size())});
    for (const s16 value : values) append(packet, static_cast<s16>(value + kAtRest + warmth));
  }
  return packet;
}

TouchController::Bytes TouchController::answer(bool is_get, std::span<const u8> report, u8& status) {
  enum : u8 { kDataMode = 0x4F, kLines = 0x46, kPlaces = 0x4C, kGlass = 0xDE, kUnknown = 0xE2 };
  Bytes bytes{report[0]};
  if (!is_get) {
    set[report[0]].assign(report.begin() + 1, report.end());
    return bytes;
  }
  const bool is_for_channels = !set[kDataMode].empty() && set[kDataMode][0] == 2;
  const u32 count = is_for_channels ? std::size(kNodesOfChannels) : glass.rows * glass.columns;
  if (report[0] == kGlass) {
    const Bytes glass_bytes = description();
    bytes.insert(bytes.end(), glass_bytes.begin(), glass_bytes.end());
  } else if (report[0] == kLines || report[0] == kPlaces) {
    for (u8 i = 0; i < count; ++i) {
      const u8 node = is_for_channels ? kNodesOfChannels[i] : i;
      bytes.push_back(report[0] == kLines ? static_cast<u8>(kFirstLine + node) : i);
    }
  } else {
    status = kUnknown;
  }
  return bytes;
}

void TouchController::take(std::span<const u8> message) {
  ZemblaPacket packet;
  std::memcpy(&packet, message.data(), sizeof packet);
  if (packet.status & 0x80 || is_silent) return;  // an acknowledgement
  packet.status = 0;
  const Bytes payload =
      answer(packet.command == kHidGet, message.subspan(sizeof packet, packet.length), packet.status);
  packet.length = static_cast<u16>(payload.size());
  reply_.resize(kZemblaReply);
  write_packet(reply_, packet, payload);
}

TouchController::Bytes TouchController::message_to_read() {
  ZemblaTransfer transfer;
  std::memcpy(static_cast<void*>(&transfer), sent_.data(), sizeof transfer);
  if (transfer.operation != ZemblaTransfer::read) return {};
  if (transfer.target == ZemblaTransfer::control) return reply_;
  if (waiting_.empty()) return {};
  const u32 size = zembla_packet_size(static_cast<u32>(waiting_.front().size()));
  if (transfer.target == ZemblaTransfer::flipboard)
    return {static_cast<u8>(size), static_cast<u8>(size >> 8)};
  Bytes block(size);
  write_packet(block, {.length = static_cast<u16>(waiting_.front().size())}, waiting_.front());
  waiting_.pop_front();
  return block;
}

// Each word that goes out brings one back, after the header one of the message.
SequencerLink::Outcome TouchController::execute(u32 word, const SerialSettings& settings,
                                                std::vector<u32>& received) {
  u32 answer = word;
  if (sent_.size() >= kHeaderWords) {
    const std::size_t at = (sent_.size() - kHeaderWords) * sizeof(u32);
    answer = 0;
    for (std::size_t i = 0; i < sizeof answer && at + i < to_read_.size(); ++i)
      answer |= static_cast<u32>(to_read_[at + i]) << 8 * i;
  }
  sent_.push_back(word);
  if (sent_.size() == kHeaderWords) to_read_ = message_to_read();
  received.push_back(answer);
  return {true, settings.bits * settings.bit};
}

void TouchController::end() {
  if (sent_.size() < kHeaderWords) return;
  ZemblaTransfer transfer;
  std::memcpy(static_cast<void*>(&transfer), sent_.data(), sizeof transfer);
  if (transfer.target == ZemblaTransfer::flipboard) calls_(false);
  if (transfer.operation == ZemblaTransfer::write)
    take({reinterpret_cast<const u8*>(sent_.data()) + sizeof transfer, transfer.length});
}

}  // namespace soc
