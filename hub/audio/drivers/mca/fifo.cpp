#include "hub/audio/drivers/mca/fifo.h"

#include <bit>
#include <utility>

#include "common/fields.h"
#include "hub/audio/drivers/krov/power.h"

namespace mca {
namespace {
enum Register : u32 { kConfiguration, kReset = 4, kFillLevels = 8, kTransmitData = 0xC, kReceiveData = 0x10 };

union Configuration {
  u32 word = 0;
  Field32<0, 4> sent_shift;
  Field32<5, 6> sent_size;
  Field32<8, 12> received_shift;
  Field32<13, 14> received_size;
  Field32<16, 22> threshold;
  Field32<24, 30> depth;
  Bit32<31> flag;
};
union FillLevels {
  u32 word = 0;
  Field32<0, 6> sent;
  Field32<16, 22> received;
};

template <u32... number>
constexpr std::array<FifoPair, sizeof...(number)> make_fifos(Fifo::Owner owner,
                                                             std::integer_sequence<u32, number...>) {
  return {FifoPair(owner, number)...};
}
}  // namespace

constinit std::array<FifoPair, 4> port_fifos = make_fifos(Fifo::port, std::make_integer_sequence<u32, 4>());
constinit std::array<FifoPair, 12> processor_fifos =
    make_fifos(Fifo::processor, std::make_integer_sequence<u32, 12>());

bool Fifo::is_valid(const FifoConfiguration& config) const {
  const bool is_sample = config.sample_bytes <= 4 && std::has_single_bit(config.sample_bytes);
  return is_sample && config.shift < 32 &&
         (!supports_threshold() ||
          (config.sample_bytes <= config.threshold && config.threshold <= get_depth()));
}

IoStatus Fifo::perform_configure() {
  const u32 size = static_cast<u32>(std::countr_zero(settings_.sample_bytes));
  Configuration value;
  value.flag = settings_.flag;
  if (transmits_) {
    value.sent_shift = settings_.shift;
    value.sent_size = size;
    if (supports_threshold()) value.threshold = settings_.threshold;
  } else {
    value.received_shift = settings_.shift;
    value.received_size = size;
  }
  const u32 mask = (transmits_ ? 0x8000'007F : 0x8000'7F00) | (supports_threshold() ? 0x7F'0000 : 0);
  registers_.changeRegBits(kConfiguration, mask, value.word);
  return IoStatus::ok;
}

IoStatus Fifo::perform_reset() {
  const u32 bit = transmits_ ? 1 : 2;
  registers_.changeRegBits(kReset, bit, bit);
  return registers_.pollForValue(kReset, bit, 0);
}

// Returns an error for the FIFOs of the ports, which can only be switched together with their port.
IoStatus Fifo::set_hardware_powered(bool on) {
  return owner_ == port ? IoStatus::not_running : krov::enable_power(ClockBlockId::ashm, on);
}

u32 Fifo::get_level() const {
  const FillLevels levels{registers_.readReg(kFillLevels)};
  return transmits_ ? levels.sent : levels.received;
}
u32 Fifo::get_depth() const {
  constexpr u32 kReceiverDepth = 64;
  return transmits_ ? +Configuration{registers_.readReg(kConfiguration)}.depth : kReceiverDepth;
}
IoStatus Fifo::read(u32& word) const {
  if (transmits_) return IoStatus::unsupported;
  word = registers_.readReg(kReceiveData);
  return IoStatus::ok;
}
IoStatus Fifo::write(u32 word) const {
  if (!transmits_) return IoStatus::unsupported;
  registers_.writeReg(kTransmitData, word);
  return IoStatus::ok;
}
}  // namespace mca
