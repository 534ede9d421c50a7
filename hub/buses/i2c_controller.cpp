#include "hub/buses/i2c_controller.h"

#include <algorithm>

#include "hub/buses/register_port.h"
#include "hub/framework/log.h"

namespace {
constexpr u32 kLongestRead = 255;

// As in common/two_wire_word.h.
constexpr u32 kStart = 1 << 8, kStop = 1 << 9, kRead = 1 << 10;

// Writes the words of a port's chip. A read goes on where the one before it has ended; everything else begins with a start
// condition, and what comes after data has been moved, behind a stop.
class TwoWireEncoder {
 public:
  TwoWireEncoder(const HMXRegisterPortConfig& port, u32 address, std::span<u32> program)
      : port_(port), address_(address << 1), program_(program) {}

  void encode(const HMXSequenceItem& item) {
    switch (item.opcode) {
      case HMXSequenceItem::kRead: return read(item.length);
      case HMXSequenceItem::kWrite: return write(item.bytes());
      case HMXSequenceItem::kAddressToRead:
      case HMXSequenceItem::kAddressToWrite: return address(port_.address(item));
      case HMXSequenceItem::kSkipped:
      case HMXSequenceItem::kSkippedToo: return;
      default: HMX_assert_fail(item.opcode);
    }
  }
  void stop() {
    if (u32* const last = program_.last()) *last |= kStop;
  }
  std::span<const u32> written() const { return program_.written(); }

 private:
  void read(u32 length) {
    if (length > kLongestRead) HMX_assert_fail(length);
    if (needs_start_) program_.write(address_ | 1 | kStart);
    program_.write(length | kRead);
    needs_start_ = false;
  }
  void write(Bytes data) {
    if (!program_.last() || !needs_start_) begin();
    while (!data.empty()) {
      const std::size_t unit = std::min<std::size_t>(data.size(), port_.value_bytes);
      for (std::size_t i = 0; i < unit; ++i)
        program_.write(std::to_integer<u32>(data[port_.big_endian ? unit - 1 - i : i]));
      data = data.subspan(unit);
    }
    needs_start_ = true;
  }
  void address(u32 number) {
    begin();
    for (u32 i = 0; i < port_.address_bytes; ++i)
      program_.write(number >> 8 * (port_.big_endian ? port_.address_bytes - 1 - i : i) & 0xFF);
    needs_start_ = true;
  }
  void begin() {
    stop();
    program_.write(address_ | kStart);
  }

  const HMXRegisterPortConfig& port_;
  const u32 address_;
  ProgramWriter program_;
  bool needs_start_ = true;
};

void log_words(std::span<const u32> words) {
  HMX_log(kLogDebug, "+---------------------\\");
  for (const u32 word : words)
    HMX_log(kLogDebug, "| %08x %s%s%s | %#04x |", word, word & kRead ? "R" : " ", word & kStop ? "P" : " ",
            word & kStart ? "S" : " ", word & 0xFF);
  HMX_log(kLogDebug, "\\---------------------+");
}
}  // namespace

void I2CSCMController::configureBus(HMXBusChannel& channel, const HMXBusSetup*) {
  applyBusConfig(channel, nullptr);
}

void I2CSCMController::applyBusConfig(HMXBusChannel& channel, const scm_channel_config* configuration) {
  channel.state->transmit_unit = 4;
  channel.state->receive_unit = channel.owner ? channel.owner->configuration.value_bytes : 1;
  apply(channel, configuration ? *configuration : scm_channel_config{});
}

u32 I2CSCMController::programWordCount(const HMXBusChannel& channel, HMXSequence sequence) const {
  u32 words = 0;
  bool needs_start = true;
  for (const HMXSequenceItem& item : sequence) switch (item.opcode) {
      case HMXSequenceItem::kRead:
        words += needs_start ? 2 : 1;
        needs_start = false;
        break;
      case HMXSequenceItem::kWrite:
        words += item.length + (words == 0 || !needs_start);
        needs_start = true;
        break;
      case HMXSequenceItem::kAddressToRead:
      case HMXSequenceItem::kAddressToWrite:
        words += channel.owner->configuration.address_bytes + 1;
        needs_start = true;
        break;
      default: break;
    }
  return words;
}

u32 I2CSCMController::resultWordCount(const HMXBusChannel&, HMXSequence sequence) const {
  u32 bytes = 0;
  for (const HMXSequenceItem& item : sequence)
    if (item.opcode == HMXSequenceItem::kRead) bytes += item.length;
  return bytes;
}

void I2CSCMController::encodeProgram(const HMXBusChannel& channel, HMXSequence sequence,
                                     std::span<u32> program) const {
  const HMXRegisterPortConfig& port = channel.owner->configuration;
  TwoWireEncoder encoder(port, channel.bus_address, program);
  for (const HMXSequenceItem& item : sequence) encoder.encode(item);
  encoder.stop();
  if (port.debug & HMXRegisterPortConfig::kLogWords) log_words(encoder.written());
}

// Each word is a byte.
void I2CSCMController::decodeResults(const HMXBusChannel& channel, HMXSequence sequence,
                                     std::span<const u32> words, std::span<std::byte> result) const {
  const HMXRegisterPortConfig& port = channel.owner->configuration;
  const u32 unit = port.value_bytes;
  for (const HMXSequenceItem& item : sequence) {
    if (item.opcode != HMXSequenceItem::kRead) continue;
    const u32 whole = item.length / unit * unit;
    if (whole > result.size()) HMX_assert_fail(whole);
    for (u32 i = 0; i < whole; ++i) {
      const u32 inside = i % unit, other = port.big_endian ? unit - 1 - inside : inside;
      result[i - inside + other] = static_cast<std::byte>(words[i]);
    }
    words = words.subspan(item.length);
    result = result.subspan(whole);
  }
}

void I2CSCMController::installErrorHandler(HMXBusChannel& channel, scm_handler handler, void* context) {
  const KSQ_status status =
      _ksq_scm_attach_handler(&sequencer_, channel.channel, KSQ_SCM_ABORT, 0, handler, context);
  if (KSQ_ST_IS_ERROR(status)) HMX_assert_fail(status);
}
