#include "soc/hub/baseband.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "chip/hub.h"
#include "common/crc16.h"

namespace soc {
namespace {
u16 frame_checksum(const Baseband::Payload& frame, u64 size) {
  u16 check = 0xFFFF;
  HMX_crc16_update(reinterpret_cast<const std::byte*>(frame.data()), size, &check);
  return check;
}
}  // namespace

Baseband::Baseband(ChipInterface& chip, Pins& pins, Uart& uart)
    : chip_(chip),
      pins_(pins),
      uart_(uart),
      answer_(chip,
              [this] {
                const u8 command = answers_.front();
                answers_.pop_front();
                send_frame(kBasebandLinkCommand, {command});
                if (!answers_.empty()) answer_.set(answer_delay);
                if (is_awake_) send_queued_frames();
              }),
      retry_(chip, [this] { send_queued_frames(); }) {
  pins.names[chip::kBasebandReceivePin] = "baseband_receive";
  pins.names[chip::kBasebandTransmitPin] = "baseband_transmit";
  pins.names[chip::kBasebandPowerStatePin] = "baseband_line";
  uart.on_byte = [this](u8 byte) { receive_byte(byte); };
}

void Baseband::switch_on(bool on) {
  is_on_ = on;
  is_awake_ = false;
  received_.clear();
  waiting_.clear();
  answers_.clear();
  answer_.cancel();
  retry_.cancel();
  pins_.drive(chip::kBasebandPowerStatePin, on);
}

void Baseband::send_packet(u8 type, const Payload& payload, u8 flags) {
  waiting_.push_back({type, payload, flags});
  send_queued_frames();
}

// Sends the waiting frames when the other side is awake. A sleeping receiver does not receive data, but the change of
// the line wakes it.
void Baseband::send_queued_frames() {
  if (!is_on_ || waiting_.empty()) return;
  if (!is_awake_) {
    send({0});
    return retry_.set(kWakeRetryDelay);
  }
  for (; !waiting_.empty(); waiting_.pop_front())
    send_frame(waiting_.front().type, waiting_.front().payload, waiting_.front().flags);
}

void Baseband::send(const Payload& bytes) {
  uart_.send(bytes);
  pins_.drive(chip::kBasebandReceivePin, false);
  pins_.drive(chip::kBasebandReceivePin, true);
}

void Baseband::send_frame(u8 type, const Payload& payload, u8 flags) {
  const u16 length =
      static_cast<u16>(sizeof(BasebandFrameHeader) + payload.size() + BasebandFrameHeader::kCrcSize);
  const BasebandFrameHeader header{.type = type, .length = length, .flags = flags, .sequence = ++sequence_};
  Payload frame(length);
  std::memcpy(frame.data(), &header, sizeof header);
  std::ranges::copy(payload, frame.begin() + sizeof header);
  const u16 check = frame_checksum(frame, length - sizeof check);
  std::memcpy(frame.data() + length - sizeof check, &check, sizeof check);
  send(frame);
}

// Collects the bytes of a frame. The firmware always sends complete frames, without other bytes between them.
void Baseband::receive_byte(u8 byte) {
  if (!is_on_) return;
  if (received_.empty()) first_byte_at = chip_.now();
  received_.push_back(byte);
  if (received_.size() < sizeof(BasebandFrameHeader)) return;
  BasebandFrameHeader header;
  std::memcpy(static_cast<void*>(&header), received_.data(), sizeof header);
  if (received_.size() < header.length) return;
  u16 check;
  std::memcpy(&check, received_.data() + received_.size() - sizeof check, sizeof check);
  const bool is_good = std::ranges::equal(header.sync, BasebandFrameHeader::kSync) &&
                       check == frame_checksum(received_, received_.size() - sizeof check);
  const Payload frame = std::exchange(received_, {});
  if (is_good)
    handle_frame(frame);
  else
    ++damaged;
}

void Baseband::handle_frame(const Payload& frame) {
  const u8 type = frame[3];
  const Payload payload(frame.begin() + sizeof(BasebandFrameHeader),
                        frame.end() - BasebandFrameHeader::kCrcSize);
  if (type == kBasebandLinkCommand) return handle_command(payload.at(0));
  if (on_frame) on_frame(type, payload);
}

void Baseband::handle_command(u8 command) {
  link_commands.push_back(command);
  if (is_silent) return;
  is_awake_ = command == 0;
  answers_.push_back(command);
  if (!answer_.is_set()) answer_.set(answer_delay);
}

}  // namespace soc
