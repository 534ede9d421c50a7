#include "hub/buses/two_wire/program.h"

#include <algorithm>

#include "common/two_wire_word.h"
#include "hub/buses/register_port.h"
#include "hub/framework/log.h"

namespace {
constexpr u32 kStartBit = decltype(TwoWireWord::start)::in_place,
              kStopBit = decltype(TwoWireWord::stop)::in_place,
              kReadBit = decltype(TwoWireWord::read)::in_place;
constexpr u32 kMaxReadLength = 255;

// Encodes a sequence. With an empty program, the encoder only counts the words.
class TwoWireProgramEncoder {
 public:
  TwoWireProgramEncoder(const HMXRegisterPortConfig& port, u32 address, std::span<u32> program)
      : port_(port), address_(address << 1), program_(program) {}

  u32 encode(HMXSequence sequence) {
    for (const HMXSequenceItem& item : sequence) encode(item);
    stop();
    return used_;
  }

 private:
  void encode(const HMXSequenceItem& item) {
    switch (item.opcode) {
      case HMXSequenceItem::kRead: return read(item.length);
      case HMXSequenceItem::kWrite: return write(item.bytes());
      case HMXSequenceItem::kSetReadAddress:
      case HMXSequenceItem::kSetWriteAddress: return address(port_.address(item));
      case HMXSequenceItem::kNoOperation:
      case HMXSequenceItem::kNoOperation2: return;
      default: HMX_assert_fail(item.opcode);
    }
  }
  void read(u32 length) {
    if (length > kMaxReadLength) HMX_assert_fail(length);
    if (needs_start_) add(address_ | 1 | kStartBit);
    add(length | kReadBit);
    needs_start_ = false;
  }
  void write(Bytes data) {
    if (!used_ || !needs_start_) begin();
    while (!data.empty()) {
      const std::size_t unit = std::min<std::size_t>(data.size(), port_.value_bytes);
      for (std::size_t i = 0; i < unit; ++i)
        add(std::to_integer<u32>(data[port_.big_endian ? unit - 1 - i : i]));
      data = data.subspan(unit);
    }
    needs_start_ = true;
  }
  void address(u32 number) {
    begin();
    for (u32 i = 0; i < port_.address_bytes; ++i)
      add(number >> 8 * (port_.big_endian ? port_.address_bytes - 1 - i : i) & 0xFF);
    needs_start_ = true;
  }
  void begin() {
    stop();
    add(address_ | kStartBit);
  }
  void stop() {
    if (used_ && !program_.empty()) program_[used_ - 1] |= kStopBit;
  }
  void add(u32 word) {
    if (!program_.empty()) {
      if (used_ == program_.size()) HMX_assert_fail(used_);
      program_[used_] = word;
    }
    ++used_;
  }

  const HMXRegisterPortConfig& port_;
  const u32 address_;
  const std::span<u32> program_;
  u32 used_ = 0;
  bool needs_start_ = true;
};

void log_commands(std::span<const u32> words) {
  HMX_log(kLogDebug, "+---------------------\\");
  for (const u32 word : words)
    HMX_log(kLogDebug, "| %08x %s%s%s | %#04x |", word, word & kReadBit ? "R" : " ",
            word & kStopBit ? "P" : " ", word & kStartBit ? "S" : " ", word & 0xFF);
  HMX_log(kLogDebug, "\\---------------------+");
}
}  // namespace

u32 count_two_wire_words(const HMXRegisterPortConfig& port, HMXSequence sequence) {
  return TwoWireProgramEncoder(port, 0, {}).encode(sequence);
}

u32 count_two_wire_bytes(HMXSequence sequence) {
  u32 bytes = 0;
  for (const HMXSequenceItem& item : sequence)
    if (item.opcode == HMXSequenceItem::kRead) bytes += item.length;
  return bytes;
}

void encode_two_wire_words(const HMXRegisterPortConfig& port, u32 address, HMXSequence sequence,
                           std::span<u32> program) {
  const u32 used = TwoWireProgramEncoder(port, address, program).encode(sequence);
  if (port.debug & HMXRegisterPortConfig::kLogWords) log_commands(program.first(used));
}
