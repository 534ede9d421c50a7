#include "hub/audio/drivers/mca/serial_unit.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "common/fields.h"
#include "hub/audio/failure.h"
#include "hub/framework/log.h"

namespace mca {
namespace {
constexpr u8 kBitWidths[] = {8, 16, 20, 24, 32};  // per channel; the position is the hardware's code

union UnitConfiguration {
  u32 word = 0;
  Field32<0, 5> channels_minus_1;
  Field32<6, 8> bits;
  Bit32<10> is_little_endian;
  Bit32<11> edge;
  Bit32<12> skips_masked;
  Bit32<13> restarts;
  Bit32<14> idles_off;
  Field32<16, 18> frames;  // number of the frame generator, starting at 1
};

template <u32... number>
constexpr std::array<SerDesPair, kSerialUnitCount> make_units(std::integer_sequence<u32, number...>) {
  return {SerDesPair(number)...};
}
}  // namespace

constinit std::array<SerDesPair, kSerialUnitCount> serial_units =
    make_units(std::make_integer_sequence<u32, kSerialUnitCount>());

bool SerDes::is_valid(const SerDesConfig& config) const {
  const char* text = nullptr;
  if (std::ranges::find(kBitWidths, config.bits) == std::end(kBitWidths))
    text = "SerDesZ7740<%c%c%c%c>::isValidConfig() Number of bits per channel incorrect";
  else if ((config.frames.kind != ClockSource::none && config.frames.kind != ClockSource::internal) ||
           config.frames.number >= kPortCount)
    text = "SerDesZ7740<%c%c%c%c>::isValidConfig() No such SyncGen source";
  else if (transmits_ && (config.pins || config.sources))
    text = "SerDes<%c%c%c%c>::isValidConfig() For Tx I2S mask and SerDes mask must be 0";
  else if (config.pins > 3 || config.sources > 15)
    text = "SerDesZ7740<%c%c%c%c>::isValidConfig() SerDes source mark incorrect";
  if (text) HMX_log(kLogAudioError, text, id() >> 24, id() >> 16 & 0xFF, id() >> 8 & 0xFF, id() & 0xFF);
  return !text;
}

void SerDes::write_settings() const {
  const SerDesConfig& config = settings_;
  UnitConfiguration value;
  value.channels_minus_1 = static_cast<u32>(std::popcount(config.channels)) - 1;
  value.bits = static_cast<u32>(std::ranges::find(kBitWidths, config.bits) - kBitWidths);
  value.is_little_endian = !config.endian;
  value.edge = config.edge != 0;
  value.skips_masked = value.restarts = 1u;
  value.idles_off = transmits_;
  value.frames = config.frames.kind == ClockSource::none ? 0 : config.frames.number + 1;
  const u32 high = ~static_cast<u32>(config.channels >> 32), low = ~static_cast<u32>(config.channels);
  if (transmits_)
    registers_.writeBuf(kSettings, std::array{value.word, config.delay, high, low, high, low});
  else
    registers_.writeBuf(kSettings,
                        std::array{config.pins | config.sources << 16, value.word, config.delay, high, low});
}

IoStatus SerDes::perform_reset() {
  const IoStatus status = Unit::perform_reset();
  if (status == IoStatus::timed_out)
    HMX_log(kLogAudioError, "Polling for reset and reset_pending to clear, got value 0x%x",
            registers_.readReg(kControl));
  return status;
}
}  // namespace mca
