#include <cmath>
#include <cstring>

#include "sense/platform/interfaces/hid_message.h"
#include "sense/touch/raw/glass/frame.h"
#include "sense/touch/raw/glass/glass.h"
#include "sense/touch/raw/link/packets.h"
#include "soc/append.h"
#include "soc/sense/touch_controller.h"

namespace soc {
namespace {
// The node at which each channel measures noise
constexpr u8 kNoiseNodes[] = {0, 5, 9, 14, 18, 23, 27, 30, 35, 40, 44, 47};
constexpr u8 kFirstElectrodeNumber = 100;  // the line number that the controller reports for node 0
// Types of packets: kPacketWithoutConfirmation for frames, kPacketWithConfirmation for reports.
constexpr u8 kPacketWithoutConfirmation = 1, kPacketWithConfirmation = 3;

ZemblaTransfer decode_transfer(std::span<const u8> bytes) {
  ZemblaTransfer transfer;
  std::memcpy(static_cast<void*>(&transfer), bytes.data(), sizeof transfer);
  return transfer;
}

class RawTouchController : public TouchController {
 public:
  RawTouchController(ChipInterface& chip, SignalCallback on_signal)
      : TouchController(chip, std::move(on_signal), 8, sizeof(ZemblaTransfer) / sizeof(u32)) {}

  Bytes description() const override {
    const auto micrometres = [this](double pitches) {
      return static_cast<s32>(std::lround(pitches * glass.pitch * 1000));
    };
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

 protected:
  bool may_sleep() const override { return false; }
  Bytes frame(double seconds, const std::vector<Finger>& fingers) override {
    constexpr double kAtRest = 2000, kShareOfForce = 0.8;
    constexpr u8 kPositions = 4, kForces = 5;
    Bytes packet;
    append(packet, RawFrameHeader{.number = next_sequence_number(),
                                  .flags = 0,
                                  .images = 2,
                                  .time = static_cast<u32>(seconds * 1000)});
    for (const u8 kind : {kPositions, kForces}) {
      const auto values = glass.measure(fingers, kind == kPositions ? 1 : kShareOfForce);
      const u32 question = requests_touch_state ? u32{RawImageHeader::kRequestsTouchState} : 0u;
      append(packet, RawImageHeader{.flags = static_cast<u16>(RawImageHeader::kHasNodeValues | question),
                                    .kind = kind,
                                    .count = static_cast<u8>(values.size())});
      for (const s16 value : values) append(packet, static_cast<s16>(value + kAtRest + warmth));
    }
    return packet;
  }

  std::optional<Bytes> answer(u8 report) override {
    enum : u8 { kDataMode = 0x4F, kElectrodeNumbers = 0x46, kNodeNumbers = 0x4C, kGlassDescription = 0xDE };
    if (report == kGlassDescription) return description();
    if (report != kElectrodeNumbers && report != kNodeNumbers) return std::nullopt;
    const bool is_for_channels = !set[kDataMode].empty() && set[kDataMode][0] == 2;
    Bytes bytes;
    for (u8 i = 0; i < (is_for_channels ? std::size(kNoiseNodes) : glass.rows * glass.columns); ++i) {
      const u8 node = is_for_channels ? kNoiseNodes[i] : i;
      bytes.push_back(report == kElectrodeNumbers ? static_cast<u8>(kFirstElectrodeNumber + node) : i);
    }
    return bytes;
  }

  Bytes answer_transfer(std::span<const u8> header) override {
    const Bytes message = message_for(decode_transfer(header));
    Bytes bytes(header.begin(), header.end());
    bytes.insert(bytes.end(), message.begin(), message.end());
    return bytes;
  }

  void receive_transfer(std::span<const u8> bytes) override {
    constexpr u8 kUnknown = 0xE2, kAcknowledgement = 0x80;
    const ZemblaTransfer transfer = decode_transfer(bytes);
    if (transfer.operation != ZemblaTransfer::write || is_silent) return;
    const auto message = bytes.subspan(sizeof transfer);
    ZemblaPacket packet;
    std::memcpy(&packet, message.data(), sizeof packet);
    if (packet.status & kAcknowledgement) {
      acknowledged += packet.type == kPacketWithConfirmation;
      return;
    }
    const auto report = message.subspan(sizeof packet, packet.length);
    const auto payload = TouchController::answer(packet.command == kHidGet, report);
    packet.status = payload ? 0 : kUnknown;
    const Bytes answered = payload.value_or(Bytes{report[0]});
    packet.length = static_cast<u16>(answered.size());
    reply_.resize(kMaxZemblaReplySize);
    write_packet(reply_, packet, answered);
  }

  void clear_state() override {
    reply_.clear();  // a restarted image could mistake it for the answer to its own request
    block_.clear();
  }

 private:
  Bytes message_for(const ZemblaTransfer& transfer) {
    if (transfer.operation != ZemblaTransfer::read) return {};
    if (transfer.target == ZemblaTransfer::control) return reply_;
    if (transfer.target == ZemblaTransfer::flipboard) {
      if (block_.empty()) collect_packets();
      return {static_cast<u8>(block_.size()), static_cast<u8>(block_.size() >> 8)};
    }
    const auto end = block_.begin() + std::min<std::ptrdiff_t>(transfer.length, std::ssize(block_));
    const Bytes part(block_.begin(), end);
    block_.erase(block_.begin(), end);
    return part;
  }

  // Collects all waiting data in one block. The checksum at the end of each packet covers the whole block up to there,
  // including the earlier packets.
  void collect_packets() {
    const auto add_checksum = [this] {
      DockChecksum sum;
      sum.add(block_);
      append(block_, sum.value());
    };
    while (has_data()) {
      const Bytes payload = next();
      const bool is_frame = payload[0] == kRawFramePacketType;
      Bytes packet(zembla_packet_size(static_cast<u32>(payload.size())));
      write_packet(packet,
                   {.type = is_frame ? kPacketWithoutConfirmation : kPacketWithConfirmation,
                    .length = static_cast<u16>(payload.size()),
                    .sequence = is_frame ? u8{0} : report_number_++},
                   payload);
      block_.insert(block_.end(), packet.begin(), packet.end() - sizeof(u32));
      add_checksum();
    }
    if (cuts_packets && !block_.empty()) add_checksum();
  }

  Bytes reply_;
  Bytes block_;  // the block that the firmware is reading
  u8 report_number_ = 0;
};
}  // namespace

std::unique_ptr<TouchController> make_raw_touch_controller(ChipInterface& chip,
                                                           TouchController::SignalCallback on_signal) {
  return std::make_unique<RawTouchController>(chip, std::move(on_signal));
}

}  // namespace soc
