#include "hub/buses/sequencer/spi_scm_controller.h"

#include <algorithm>

#include "hub/buses/register_port.h"
#include "hub/framework/log.h"

namespace {
u32 count_words(const HMXSequenceItem& item, u32 unit) {
  switch (item.opcode) {
    case HMXSequenceItem::kRead:
    case HMXSequenceItem::kWrite: return (item.length + unit - 1) / unit;
    case HMXSequenceItem::kSetReadAddress:
    case HMXSequenceItem::kSetWriteAddress: return 1;
    case HMXSequenceItem::kNoOperation:
    case HMXSequenceItem::kNoOperation2: return 0;
    default: HMX_assert_fail(item.opcode);
  }
}

// Copies the lower half of each word. Processes four words at a time, because whole FIFOs are read this way.
void copy_lower_halves(std::span<const u32> words, std::byte* to) {
  using FourWords [[gnu::vector_size(16)]] = u32;
  using FourHalfWords [[gnu::vector_size(8)]] = u16;
  for (; words.size() >= 4; words = words.subspan(4), to += sizeof(FourHalfWords)) {
    FourWords four;
    std::memcpy(&four, words.data(), sizeof four);
    const FourHalfWords halves = __builtin_convertvector(four, FourHalfWords);
    std::memcpy(to, &halves, sizeof halves);
  }
  for (u32 i = 0; i < words.size(); ++i) std::memcpy(&to[2 * i], &words[i], 2);
}
}  // namespace

void SPISCMController::configureBus(HMXBusChannel& channel, const HMXBusSetup* setup) {
  constexpr u32 kModes = 4;
  scm_channel_config configuration{};
  scm_trigger_defaults(&configuration.trigger[0]);
  scm_serial_defaults(&configuration.serial);
  if (setup) {
    if (!setup->frequency) HMX_assert_fail_str("Invalid spi frequency");
    if (setup->mode >= kModes) HMX_assert_fail_str("Invalid spi mode");
    configuration.serial.frequency = setup->frequency;
    configuration.serial.option_a = setup->mode / 2;  // clock polarity
    configuration.serial.option_b = setup->mode % 2;  // clock phase
    configuration.serial.word_width = setup->bits_per_word;
    configuration.serial.option_c = setup->is_inverted != 0;
  }
  applyBusConfig(channel, &configuration);
}

void SPISCMController::applyBusConfig(HMXBusChannel& channel, const scm_channel_config* configuration) {
  SCMChannelState& state = *channel.state;
  state.transmit_unit = state.receive_unit = configuration->serial.word_width / 8;
  apply_configuration(channel, *configuration);
}

u32 SPISCMController::programWordCount(const HMXBusChannel& channel, HMXSequence sequence) const {
  u32 words = 0;
  for (const HMXSequenceItem& item : sequence) words += count_words(item, channel.state->transmit_unit);
  return words;
}

void SPISCMController::encodeProgram(const HMXBusChannel& channel, HMXSequence sequence,
                                     std::span<u32> program) const {
  const HMXRegisterPortConfig& port = channel.owner->configuration;
  const u32 unit = channel.state->transmit_unit;
  ProgramWriter writer(program);
  for (const HMXSequenceItem& item : sequence) {
    const u32 words = count_words(item, unit);
    if (item.opcode == HMXSequenceItem::kRead)
      for (u32 i = 0; i < words; ++i) writer.write(port.zero_fill ? 0 : ~0u);
    else if (item.opcode == HMXSequenceItem::kWrite)
      for (Bytes left = item.bytes(); !left.empty();) {
        const Bytes value = left.first(std::min<std::size_t>(unit, left.size()));
        u32 word = 0;
        std::memcpy(&word, value.data(), value.size());
        writer.write(word);
        left = left.subspan(value.size());
      }
    else if (words)  // the item has no data, only an address
      writer.write(port.address(item));
  }
}

void SPISCMController::decodeResults(const HMXBusChannel& channel, HMXSequence sequence,
                                     std::span<const u32> words, std::span<std::byte> result) const {
  const u32 unit = channel.state->receive_unit;
  for (const HMXSequenceItem& item : sequence) {
    const u32 count = count_words(item, unit);
    if (item.opcode == HMXSequenceItem::kRead) {
      const u32 units = item.length / unit;
      if (result.size() < u64{units} * unit) HMX_assert_fail(result.size());
      if (unit == 2)
        copy_lower_halves(words.first(units), result.data());
      else
        for (u32 i = 0; i < units; ++i) std::memcpy(&result[i * unit], &words[i], unit);
      result = result.subspan(u64{units} * unit);
    }
    words = words.subspan(count);
  }
}
