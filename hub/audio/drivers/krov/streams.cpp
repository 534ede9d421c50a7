#include "hub/audio/drivers/krov/streams.h"

#include <array>

#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/switches.h"
#include "hub/framework/sleep.h"

namespace krov {
namespace {
using enum AudioWindow;

// Twelve connects receive and two transmit. Each follows a frame generator of its own number.
constexpr u32 kReceivers = 12, kTransmitters = 2, kConnects = kReceivers + kTransmitters;
constexpr auto kConnectSwitches = [] {
  constexpr u32 kFrameSources = 0x120, kEnables = 0x37C, kFirstTransmitter = 18;
  std::array<RegisterSwitch, kConnects + 1> switches{};
  for (u32 i = 0; i < kConnects; ++i)
    switches[i] = {krov_wrapper,
                   kFrameSources + 4 * i,
                   ~0u,
                   i < kReceivers ? i : kFirstTransmitter + i - kReceivers,
                   0,
                   0,
                   true};
  constexpr u32 kAll = ((1 << kReceivers) - 1) | ((1 << kTransmitters) - 1) << 16;
  switches[kConnects] = {krov_wrapper, kEnables, kAll, kAll};
  return switches;
}();

// The units that the haptic stream uses, with two channels each.
constexpr struct {
  u8 unit;
  bool is_second, transmits;
  u8 bits_code;  // 1: 16, 3: 24
} kUnits[] = {{0, false, false, 1}, {0, true, false, 1}, {1, false, false, 1}, {1, true, false, 1},
              {2, false, false, 1}, {2, true, false, 1}, {0, false, true, 3},  {0, true, true, 3}};

constexpr auto kUnitSwitches = [] {
  constexpr u32 kEnabled = 1, kReset = 2, kChannelMask = 3, kChannels = 2;
  constexpr u32 kSkipsMasked = 1 << 12, kRestarts = 1 << 13, kIdleOff = 1 << 14, kFirstSync = 1 << 16,
                kEndian = 1 << 10;
  std::array<RegisterSwitch, 6 * 6 + 2 * 7>
      switches{};  // six registers of a receiver, seven of a transmitter
  auto* next = switches.begin();
  for (const auto& unit : kUnits) {
    const u32 base = 0x800 * unit.unit + (unit.is_second ? 0x400 : 0x200) + (unit.transmits ? 0x100 : 0);
    const u32 configuration = (kChannels - 1) | unit.bits_code << 6 | kEndian | kSkipsMasked | kRestarts |
                              kFirstSync | (unit.transmits ? kIdleOff : 0);
    const u32 received[] = {1, configuration, 0, ~0u, ~kChannelMask};
    const u32 transmitted[] = {configuration, 0, ~0u, ~kChannelMask, ~0u, ~kChannelMask};
    u32 offset = base + 4;
    for (const u32 value :
         unit.transmits ? std::span<const u32>(transmitted) : std::span<const u32>(received)) {
      *next++ = {krov_serial, offset, ~0u, value, 0, 0, true};
      offset += 4;
    }
    *next++ = {krov_serial, base, kEnabled | kReset, kEnabled, kReset, kReset};
  }
  return switches;
}();

// A frame has 249 clocks and begins with one of them. Both transmitters go to the first pin.
constexpr RegisterSwitch kDataSwitches[] = {
    {serial_audio, 0x104, ~0u, 1, 0, 0, true},   {serial_audio, 0x108, ~0u, 0, 0, 0, true},
    {serial_audio, 0x10C, ~0u, 248, 0, 0, true}, {serial_audio, 0x60C, 3, 3},
    {serial_audio, 0x600, 1 << 3, 1 << 3},
};
constexpr RegisterSwitch kClockSwitches[] = {
    {serial_audio, 0x604, 0xF00, 0x100, 0, 0, true},
    {serial_audio, 0x600, 1 << 2, 1 << 2},
    {serial_audio, 0x600, 1 << 1, 1 << 1},
    {serial_audio, 0x004, ~0u, 1 << 8, 0, 0, true},
    {serial_audio, 0x000, 1, 1},
    {serial_audio, 0x100, 1, 1},
};

// Blocks first; if what they power does not go on, they go off again.
IoStatus enable_with(std::span<const Block> blocks,
                     std::initializer_list<std::span<const RegisterSwitch>> groups, bool on) {
  if (on)
    if (const IoStatus status = enable(blocks, true); status != IoStatus::ok) return status;
  IoStatus status = IoStatus::ok;
  for (const auto group : groups)
    if (status == IoStatus::ok) status = enable(group, on);
  const bool is_on = on == (status == IoStatus::ok);
  if (!is_on) ignore(enable(blocks, false));
  return status;
}
}  // namespace

IoStatus enable_connects(bool on) {
  const IoStatus status = enable(kConnectSwitches, on);
  if (!on || status != IoStatus::ok) return status;
  constexpr u32 kMailboxes = 0xF0'1000 + 8 * kReceivers;
  for (u32 i = 0; i < kTransmitters; ++i)
    for (int times = 0; times < 2; ++times) change_bits(krov_memory, kMailboxes + 8 * i, ~0u, 0);
  return status;
}

IoStatus enable_serial_data(bool on) {
  constexpr Block kBlocks[] = {Block::mca0};
  constexpr u32 kLastFrames = 200;  // microseconds
  if (!on) HMX_sleep_us(kLastFrames);
  return enable_with(kBlocks, {kUnitSwitches, kDataSwitches}, on);
}

IoStatus enable_serial_clocks(bool on) {
  constexpr Block kBlocks[] = {Block::mck0, Block::mca0};
  constexpr ClockChoice kMaster{Block::mck0, Block::xi0, 12'000'000};
  if (on)
    if (const IoStatus status = configure(kMaster); status != IoStatus::ok) return status;
  return enable_with(kBlocks, {kClockSwitches}, on);
}
}  // namespace krov
