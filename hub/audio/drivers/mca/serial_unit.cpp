#include "hub/audio/drivers/mca/serial_unit.h"

#include <algorithm>
#include <array>
#include <bit>

#include "common/fields.h"
#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/in_order.h"
#include "hub/audio/drivers/mca/fifo.h"
#include "hub/audio/drivers/switches.h"
#include "hub/framework/log.h"

namespace mca {
namespace {
constexpr u32 kEnabled = 1, kReset = 2;
constexpr u8 kBits[] = {8, 16, 20, 24, 32};  // of a channel; the position is the code

union UnitConfiguration {
  u32 word = 0;
  Field32<0, 5> channels_minus_1;
  Field32<6, 8> bits;
  Bit32<10> is_little_endian;
  Bit32<11> edge;
  Bit32<12> skips_masked;
  Bit32<13> restarts;
  Bit32<14> idles_off;
  Field32<16, 18> frames;  // from 1: the generator that it follows
};

struct Place {
  AudioWindow window;
  u32 offset;
  Block power;
};
Place place_of(u32 index, bool transmits) {
  const u32 unit = (index % 2 ? 0x400 : 0x200) + (transmits ? 0x100 : 0);
  if (index >= kPortUnits)
    return {AudioWindow::krov_serial, 0x800 * ((index - kPortUnits) / 2) + unit, Block::krov};
  return {AudioWindow::serial_audio, kPortStep * (index / 2) + unit, index / 2 ? Block::mca1 : Block::mca0};
}

u32 configuration_of(const Stream& stream, const SerialUnit& unit) {
  UnitConfiguration value;
  value.channels_minus_1 = static_cast<u32>(std::popcount(unit.channels)) - 1;
  value.bits = static_cast<u32>(std::ranges::find(kBits, unit.bits) - kBits);
  value.is_little_endian = !unit.endian;
  value.edge = unit.edge != 0;
  value.skips_masked = value.restarts = 1u;
  value.idles_off = unit.transmits;
  value.frames = *getSyncGenIndex(stream.frame_generator->generator) + 1;
  return value.word;
}

// A clock from outside arrives one bit late.
u32 delay_of(const Stream& stream, const SerialUnit& unit) {
  return unit.delay +
         (unit.transmits && !is_master(stream) && unit.endian == stream.frame_generator->flags[0]);
}

IoStatus enable_fifo(u32 index, const SerialUnit& unit, bool on) {
  if (index >= kPortUnits) return IoStatus::ok;
  if (!on) return reset(index, unit.transmits);
  return configure(index, unit.transmits, {4, static_cast<u8>(32 - unit.bits), 16, false});
}

IoStatus switch_unit(const Place& place, bool on) {
  const RegisterSwitch unit_switch[] = {
      {place.window, place.offset, kEnabled | kReset, kEnabled, kReset, kReset}};
  const IoStatus status = ::enable(unit_switch, on);
  if (status == IoStatus::timed_out)
    HMX_log(kLogError, "Polling for reset and reset_pending to clear, got value 0x%x",
            read_word(place.window, place.offset));
  return status;
}

IoStatus enable_unit(const Place& place, const Stream& stream, const SerialUnit& unit, bool on) {
  if (on && read_word(place.window, place.offset) & kEnabled) return IoStatus::busy;
  const u32 high = ~static_cast<u32>(unit.channels >> 32), low = ~static_cast<u32>(unit.channels);
  const u32 configuration = configuration_of(stream, unit), delay = delay_of(stream, unit);
  const u32 sources = (unit.pins & 3) | unit.sources << 16;
  const std::array<u32, 6> sent{configuration, delay, high, low, high, low};
  const std::array<u32, 5> received{sources, configuration, delay, high, low};
  const std::span<const u32> values = unit.transmits ? std::span<const u32>(sent) : received;
  if (on)
    for (u32 i = 0; i < values.size(); ++i)
      change_bits(place.window, place.offset + 4 + 4 * i, ~0u, values[i]);
  return switch_unit(place, on);
}
}  // namespace

bool isValidConfig(const SerialUnit& unit) {
  const char* text = nullptr;
  if (std::ranges::find(kBits, unit.bits) == std::end(kBits))
    text = "SerDesZ7740<%c%c%c%c>::isValidConfig() Number of bits per channel incorrect";
  else if (unit.transmits && unit.sources)
    text = "SerDes<%c%c%c%c>::isValidConfig() For Tx I2S mask and SerDes mask must be 0";
  else if (!unit.transmits && (unit.pins > 3 || unit.sources > 15))
    text = "SerDesZ7740<%c%c%c%c>::isValidConfig() SerDes source mark incorrect";
  if (text)
    HMX_log(kLogError, text, unit.unit >> 24, unit.unit >> 16 & 0xFF, unit.unit >> 8 & 0xFF,
            unit.unit & 0xFF);
  return !text && getSerDesIndex(unit.unit);
}

IoStatus reset_unit(u32 index, bool transmits) { return switch_unit(place_of(index, transmits), false); }

IoStatus enable(const Stream& stream, const SerialUnit& unit, bool on) {
  if (!isValidConfig(unit)) return IoStatus::bad_argument;
  const u32 index = *getSerDesIndex(unit.unit);
  const Place place = place_of(index, unit.transmits);
  return enable_in_order(3, on, [&](u64 step, bool on) {
    if (step == 0) return ::enable(place.power, on);
    return step == 1 ? enable_fifo(index, unit, on) : enable_unit(place, stream, unit, on);
  });
}
}  // namespace mca
