#include "hub/buses/two_wire/i2c_raw_controller.h"

#include "hub/buses/register_port.h"
#include "hub/buses/sequencer/channel_state.h"
#include "hub/buses/two_wire/program.h"
#include "hub/framework/log.h"

void I2CRawController::attachChannel(HMXBusChannel& channel) {
  if (channel.state) HMX_assert_fail(channel.channel);
  channel.state = new SCMChannelState;
}

void I2CRawController::configureBus(HMXBusChannel& channel, const HMXBusSetup*) {
  applyBusConfig(channel, nullptr);
}

void I2CRawController::applyBusConfig(HMXBusChannel& channel, const scm_channel_config*) {
  channel.state->transmit_unit = 4;
  channel.state->receive_unit = channel.owner ? channel.owner->configuration.value_bytes : 1;
}

// Executes a sequence: an address, and data that is read from or written to it. A failed transfer is repeated once.
KSQ_status I2CRawController::transfer(HMXBusChannel& channel, HMXSequence sequence,
                                      std::span<std::byte> result) {
  if (!channel.owner) return KSQ_ST_INVALID;
  const auto is = [&](HMXSequenceItem::Opcode first, HMXSequenceItem::Opcode second) {
    return sequence.size() == 2 && sequence[0].opcode == first && sequence[1].opcode == second;
  };
  const bool reads = is(HMXSequenceItem::kSetReadAddress, HMXSequenceItem::kRead);
  if (!reads && !is(HMXSequenceItem::kSetWriteAddress, HMXSequenceItem::kWrite)) return KSQ_ST_NOT_SUPPORTED;

  const HMXRegisterPortConfig& port = channel.owner->configuration;
  const std::span<u32> program =
      channel.state->program.reserve(sizeof(u32) * u64{count_two_wire_words(port, sequence)});
  encode_two_wire_words(port, channel.bus_address, sequence, program);
  IoStatus status = IoStatus::error;
  for (int tries = 2; status != IoStatus::ok && tries > 0; --tries)
    status = master_.submit(program, result, channel.channel);
  channel.state->program.release();
  if (status == IoStatus::ok) port.convert_byte_order(result);
  return status == IoStatus::ok ? KSQ_ST_OK : KSQ_ST_UNKNOWN_STATE;
}
