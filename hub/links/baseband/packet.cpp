#include "hub/links/baseband/packet.h"

#include <algorithm>
#include <cstring>

#include "common/bytes.h"
#include "common/crc16.h"
#include "hub/framework/log.h"

void UartBasebandPacket::complete(IoStatus status) {
  const Completion finished = completion;
  __atomic_store_n(&is_busy_, false, __ATOMIC_RELEASE);
  if (finished.function) finished.function(finished.context, status, *this);
}

void UartBasebandPacket::init(u8 type, bool allows_early_sleep) {
  clear();
  type_ = type;
  is_flagged_ = allows_early_sleep;
}

// Appends data. If it does not fit, only its size is added, so that fits_in_frame() returns false.
void UartBasebandPacket::append(Bytes data) {
  const u64 at = sizeof(BasebandFrameHeader) + payload_size_;
  payload_size_ += data.size();
  if (fits_in_frame()) std::ranges::copy(data, buffer_.begin() + static_cast<s64>(at));
}

void UartBasebandPacket::seal(u8 sequence) {
  if (!fits_in_frame()) HMX_assert_fail(payload_size_);
  sequence_ = sequence;
  size_ = payload_size_ + kFrameOverhead;
  const BasebandFrameHeader header{
      .type = type_, .length = static_cast<u16>(size_), .flags = is_flagged_, .sequence = sequence};
  std::ranges::copy(bytes_of(header), buffer_.begin());
  const u16 check = compute_crc(size_);
  std::memcpy(buffer_.data() + size_ - sizeof check, &check, sizeof check);
}

void UartBasebandPacket::buildLinkCommand(BasebandCommand command, Bytes prefix, Completion finished) {
  static u32 commands = 0;
  init(kBasebandLinkCommand, false);
  append(bytes_of(command));
  if (command == BasebandCommand::wake) append(prefix);
  seal(static_cast<u8>(__atomic_add_fetch(&commands, 1, __ATOMIC_RELAXED)));
  completion = finished;
}

BasebandCommand UartBasebandPacket::linkCommandResult() const {
  if (type_ != kBasebandLinkCommand || payload().empty()) return BasebandCommand::none;
  const BasebandCommand command{std::to_integer<u8>(payload()[0])};
  return command <= BasebandCommand::sleep ? command : BasebandCommand::none;
}

BasebandFrameHeader UartBasebandPacket::header() const {
  BasebandFrameHeader header;
  std::memcpy(static_cast<void*>(&header), buffer_.data(), sizeof header);
  return header;
}

u16 UartBasebandPacket::compute_crc(u64 frame_size) const {
  u16 check = 0xFFFF;
  HMX_crc16_update(buffer_.data(), frame_size - BasebandFrameHeader::kCrcSize, &check);
  return check;
}

// Moves the next frame to the start of the buffer. If there is none, the last bytes are kept, because they may be the
// beginning of a sync sequence.
bool UartBasebandPacket::find_sync() {
  constexpr u64 kSize = sizeof BasebandFrameHeader::kSync;
  if (size_ < kSize) return false;
  const Bytes all = frame();
  const auto found = std::ranges::search(all, std::as_bytes(std::span(BasebandFrameHeader::kSync))).begin();
  const u64 skipped = found == all.end() ? size_ - (kSize - 1) : static_cast<u64>(found - all.begin());
  size_ -= skipped;
  std::memmove(buffer_.data(), buffer_.data() + skipped, size_);
  return found != all.end();
}

UartBasebandPacket::ParseResult UartBasebandPacket::parse() {
  if (state_ == State::searching_for_sync && find_sync()) state_ = State::collecting;
  if (state_ == State::collecting && size_ >= sizeof(BasebandFrameHeader)) check_frame(header());
  switch (state_) {
    case State::complete: return ParseResult::complete;
    case State::invalid: return ParseResult::invalid;
    default: return ParseResult::incomplete;
  }
}

void UartBasebandPacket::check_frame(const BasebandFrameHeader& header) {
  if (header.length < kFrameOverhead || header.length > buffer_.size()) return markInvalid();
  if (size_ < header.length) return;
  u16 check;
  std::memcpy(&check, buffer_.data() + header.length - sizeof check, sizeof check);
  if (check != compute_crc(header.length)) return markInvalid();
  type_ = header.type;
  is_flagged_ = header.flags & 1;
  sequence_ = header.sequence;
  payload_size_ = header.length - kFrameOverhead;
  state_ = State::complete;
}

// Removes the current frame. If it is invalid, only its header is removed, because another frame may begin after it.
void UartBasebandPacket::consume() {
  if (state_ != State::complete && state_ != State::invalid) HMX_assert_fail(static_cast<u64>(state_));
  const u64 used = state_ == State::complete ? payload_size_ + kFrameOverhead : sizeof(BasebandFrameHeader);
  if (used > size_) HMX_assert_fail(used);
  size_ -= used;
  std::memmove(buffer_.data(), buffer_.data() + used, size_);
  discard_frame();
}

void UartBasebandPacket::discard_frame() {
  state_ = State::searching_for_sync;
  type_ = sequence_ = 0;
  is_flagged_ = false;
  payload_size_ = 0;
}
