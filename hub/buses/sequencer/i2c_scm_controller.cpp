#include "hub/buses/sequencer/i2c_scm_controller.h"

#include <algorithm>

#include "hub/buses/register_port.h"
#include "hub/buses/two_wire/program.h"
#include "hub/framework/log.h"

void I2CSCMController::configureBus(HMXBusChannel& channel, const HMXBusSetup*) {
  applyBusConfig(channel, nullptr);
}

void I2CSCMController::applyBusConfig(HMXBusChannel& channel, const scm_channel_config* configuration) {
  channel.state->transmit_unit = 4;
  channel.state->receive_unit = channel.owner ? channel.owner->configuration.value_bytes : 1;
  apply_configuration(channel, configuration ? *configuration : scm_channel_config{});
}

u32 I2CSCMController::programWordCount(const HMXBusChannel& channel, HMXSequence sequence) const {
  return count_two_wire_words(channel.owner->configuration, sequence);
}

u32 I2CSCMController::resultWordCount(const HMXBusChannel&, HMXSequence sequence) const {
  return count_two_wire_bytes(sequence);
}

void I2CSCMController::encodeProgram(const HMXBusChannel& channel, HMXSequence sequence,
                                     std::span<u32> program) const {
  encode_two_wire_words(channel.owner->configuration, channel.bus_address, sequence, program);
}

// Extracts the data from the sequencer's result words, each of which contains one byte.
void I2CSCMController::decodeResults(const HMXBusChannel& channel, HMXSequence sequence,
                                     std::span<const u32> words, std::span<std::byte> result) const {
  const HMXRegisterPortConfig& port = channel.owner->configuration;
  for (const HMXSequenceItem& item : sequence) {
    if (item.opcode != HMXSequenceItem::kRead) continue;
    const u32 whole = item.length / port.value_bytes * port.value_bytes;
    if (whole > result.size()) HMX_assert_fail(whole);
    std::ranges::transform(words.first(whole), result.begin(), [](u32 word) { return std::byte(word); });
    port.convert_byte_order(result.first(whole));
    words = words.subspan(item.length);
    result = result.subspan(whole);
  }
}

void I2CSCMController::installErrorHandler(HMXBusChannel& channel, scm_handler handler, void* context) {
  const KSQ_status status =
      _ksq_scm_attach_handler(&sequencer_, channel.channel, KSQ_SCM_ABORT, 0, handler, context);
  if (KSQ_ST_IS_ERROR(status)) HMX_assert_fail(status);
}
