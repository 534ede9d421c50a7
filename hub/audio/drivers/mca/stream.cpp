#include "hub/audio/drivers/mca/stream.h"

#include <algorithm>

#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/in_order.h"
#include "hub/audio/drivers/mca/serial_unit.h"
#include "hub/audio/drivers/switches.h"
#include "hub/audio/failure.h"
#include "hub/framework/sleep.h"
#include "kernel/host/crashlog.h"

using namespace mca;

namespace {
constexpr AudioWindow kWindow = AudioWindow::serial_audio;
enum PortRegister : u32 {
  kClockGenerator = 0x000,
  kClockSource = 0x004,
  kFrameGenerator = 0x100,
  kFrameSource = 0x104,
  kFramePhases = 0x108,
  kPinsEnabled = 0x600,
  kPinClocks = 0x604,
  kPortOutputs = 0x608,  // which transmitters are on the data pin
  kProcessorOutputs = 0x60C,
};
constexpr u32 kMasterPin = 1 << 0, kBitClockPin = 1 << 1, kFrameClockPin = 1 << 2, kDataPin = 1 << 3;
constexpr u32 kEnabled = 1, kExternalOutput = 1 << 15;

constexpr u32 in_port(u32 port, PortRegister which) { return kPortStep * port + which; }

IoStatus enable_port(u32 port, std::span<const RegisterSwitch> switches, bool on) {
  return enable_in_order(2, on, [&](u64 step, bool on) {
    return step ? enable(switches, on) : enable(port ? Block::mca1 : Block::mca0, on);
  });
}

template <typename Enable>
IoStatus for_pins(u32 pins, bool on, Enable enable) {
  return enable_in_order(mca::kPorts, on, [&](u64 port, bool on) {
    return pins >> port & 1 ? enable(static_cast<u32>(port), on) : IoStatus::ok;
  });
}

constinit UseCount master_pins[mca::kPorts];  // streams may share one

constexpr Block kOscillators[] = {Block::xi0, Block::pllf, Block::plla};
}  // namespace

IoStatus MCAStream::enable_layer(UseCount& users, bool (*is_valid)(const Stream&),
                                 std::span<const Step> steps, bool on) {
  return users.modifyRefCount(on, [&](bool on) {
    if (!is_valid(configuration_)) return IoStatus::bad_argument;
    return enable_in_order(steps.size(), on, [&](u64 i, bool on) {
      const auto& [text, enable] = steps[i];
      const IoStatus status = (this->*enable)(on);
      if (status != IoStatus::ok && is_debugged_)
        KSQ_abort("KessaAudioDrivers panicked.. condition failed: (%s(%d)) != 0", text, on);
      return driver_failure(Failed::call, text, status);
    });
  });
}

IoStatus MCAStream::enableMCLK(bool on) {
  constexpr Step kSteps[] = {{"enable_master_clock", &MCAStream::enable_master_clock},
                             {"enable_master_pins", &MCAStream::enable_master_pins}};
  return enable_layer(master_clock_, validateMCLKConfig, kSteps, on);
}

IoStatus MCAStream::enableClockGen(bool on) {
  constexpr Step kSteps[] = {{"enable_own_master_clock", &MCAStream::enable_own_master_clock},
                             {"enable_clock_generator", &MCAStream::enable_clock_generator},
                             {"enable_pins_without_frames", &MCAStream::enable_pins_without_frames}};
  return enable_layer(clock_generator_, validateClockGenConfig, kSteps, on);
}

IoStatus MCAStream::enableSyncClocks(bool on) {
  constexpr Step kSteps[] = {{"enable_sync_pins", &MCAStream::enable_sync_pins},
                             {"enable_own_clock", &MCAStream::enable_own_clock},
                             {"configure_frames", &MCAStream::configure_frames},
                             {"enable_frames", &MCAStream::enable_frames}};
  return enable_layer(sync_clocks_, validateSyncClocksConfig, kSteps, on);
}

IoStatus MCAStream::startData(bool on) {
  constexpr Step kSteps[] = {{"configure_frames", &MCAStream::configure_frames},
                             {"enable_units", &MCAStream::enable_units},
                             {"enable_outputs", &MCAStream::enable_outputs},
                             {"await_last_frames", &MCAStream::await_last_frames}};
  return enable_layer(data_, validateDataConfig, kSteps, on);
}

IoStatus MCAStream::enable_master_clock(bool on) {
  if (!has_master_clock(configuration_)) return IoStatus::ok;
  const MasterClock& clock = *configuration_.master_clock;
  const Block block = *getMCLKIndex(clock.clock) ? Block::mck1 : Block::mck0;
  const auto source =
      std::ranges::find(kOscillators, clock.source, [](Block it) { return record_of(it).id; });
  if (source == std::end(kOscillators)) return IoStatus::not_found;
  if (on)
    if (const IoStatus status = configure(ClockChoice{block, *source, clock.frequency});
        status != IoStatus::ok)
      return status;
  return enable(block, on);
}

IoStatus MCAStream::enable_master_pins(bool on) {
  constexpr u32 kExternal = 7;
  const MasterClock& clock = *configuration_.master_clock;
  const u32 source = getMCLKIndex(clock.clock).value_or(kExternal);
  return for_pins(clock.pins, on, [&](u32 port, bool on) {
    const RegisterSwitch switches[] = {{kWindow, in_port(port, kPinClocks), 7, source, 0, 0, true},
                                       {kWindow, in_port(port, kPinsEnabled), kMasterPin, kMasterPin}};
    return master_pins[port].modifyRefCount(on, [&](bool on) { return enable_port(port, switches, on); });
  });
}

IoStatus MCAStream::enable_own_master_clock(bool on) {
  const bool is_external = configuration_.clock_generator->generator == kExternalSyncClocks;
  return has_master_clock(configuration_) && !is_external ? enableMCLK(on) : IoStatus::ok;
}

IoStatus MCAStream::enable_clock_generator(bool on) {
  const ClockGenerator& clock = *configuration_.clock_generator;
  if (clock.generator == kExternalSyncClocks) return IoStatus::ok;
  const u32 port = *getClockGenIndex(clock.generator);
  const bool is_inside = has_master_clock(configuration_);
  if (is_inside && *getMCLKIndex(configuration_.master_clock->clock) != port) return IoStatus::bad_argument;
  if (clock.divisor > 31) return IoStatus::bad_argument;
  const u32 source = is_inside ? 0 : *getPortIndex(clock.source) + 1;
  const RegisterSwitch switches[] = {
      {kWindow, in_port(port, kClockSource), ~0u, source | u32{clock.divisor} << 8, 0, 0, true},
      {kWindow, in_port(port, kClockGenerator), kEnabled, kEnabled}};
  return enable_port(port, switches, on);
}

IoStatus MCAStream::enable_pins_without_frames(bool on) {
  const bool has_frames =
      configuration_.frame_generator && configuration_.clock_generator->generator != kExternalSyncClocks;
  return has_frames ? IoStatus::ok : enable_sync_pins(on);
}

IoStatus MCAStream::enable_sync_pins(bool on) {
  constexpr u32 kExternal = 15;
  const FrameGenerator* frames = configuration_.frame_generator;
  if (!configuration_.clock_generator || (frames && !is_master(configuration_))) return IoStatus::ok;
  const u32 source = frames ? *getSyncGenIndex(frames->generator) + 1 : kExternal;
  return for_pins(configuration_.clock_generator->pins, on, [&](u32 port, bool on) {
    const RegisterSwitch switches[] = {
        {kWindow, in_port(port, kPinClocks), 0xF00, source << 8, 0, 0, true},
        {kWindow, in_port(port, kPinsEnabled), kFrameClockPin, kFrameClockPin},
        {kWindow, in_port(port, kPinsEnabled), kBitClockPin, kBitClockPin},
    };
    return enable_port(port, switches, on);
  });
}

IoStatus MCAStream::enable_own_clock(bool on) {
  return is_master(configuration_) ? enableClockGen(on) : IoStatus::ok;
}

// Data and clocks both need it.
IoStatus MCAStream::configure_frames(bool on) {
  if (has_external_data(configuration_)) return IoStatus::ok;
  const FrameGenerator& frames = *configuration_.frame_generator;
  const u32 port = *getSyncGenIndex(frames.generator);
  const u32 source = is_master(configuration_) ? port + 1 : *getPortIndex(frames.source) + 7;
  const u32 flags = u32{!frames.flags[0]} << 9 | u32{!frames.flags[1]} << 10;
  const RegisterSwitch switches[] = {
      {kWindow, in_port(port, kFrameSource), ~0u, source | flags, 0, 0, true},
      {kWindow, in_port(port, kFramePhases), ~0u, frames.phases[0] - 1, 0, 0, true},
      {kWindow, in_port(port, kFramePhases) + 4, ~0u, frames.phases[1] - 1, 0, 0, true},
  };
  return frames_.modifyRefCount(on, [&](bool on) { return enable_port(port, switches, on); });
}

IoStatus MCAStream::enable_frames(bool on) {
  const u32 port = *getSyncGenIndex(configuration_.frame_generator->generator);
  const RegisterSwitch generator[] = {{kWindow, in_port(port, kFrameGenerator), kEnabled, kEnabled}};
  return enable(generator, on);
}

IoStatus MCAStream::await_last_frames(bool on) {
  constexpr u32 kLastFrames = 200;  // microseconds
  if (!on && !has_external_data(configuration_)) HMX_sleep_us(kLastFrames);
  return IoStatus::ok;
}

IoStatus MCAStream::enable_units(bool on) {
  if (has_external_data(configuration_)) return IoStatus::ok;
  const u32 port = *getSyncGenIndex(configuration_.frame_generator->generator);
  if (on && read_word(kWindow, in_port(port, kFrameGenerator)) & kEnabled)
    return driver_failure(Failed::condition,
                          "!(mCollection.SyncGen[SyncGenIndex]->getComponent().isEnabled())", IoStatus::busy);
  return enable_in_order(configuration_.units.size(), on, [&](u64 i, bool on) {
    return mca::enable(configuration_, configuration_.units[i], on);
  });
}

// A data pin stays on while somebody else's transmitter is on it.
IoStatus MCAStream::enable_outputs(bool on) {
  u32 all_pins = 0;
  for (const SerialUnit& unit : configuration_.units) all_pins |= unit.transmits ? unit.pins : 0;
  return for_pins(all_pins, on, [&](u32 port, bool on) {
    u32 own = 0, processors = 0;
    for (const SerialUnit& unit : configuration_.units) {
      if (!unit.transmits || !(unit.pins >> port & 1)) continue;
      const auto index = getSerDesIndex(unit.unit);
      if (!index || *index < kPortUnits)
        own |= index ? 1 << *index : kExternalOutput;
      else
        processors |= 1 << (*index - kPortUnits);
    }
    return enable_in_order(2, on, [&](u64 step, bool on) {
      if (!step) return enable(port ? Block::mca1 : Block::mca0, on);
      change_bits(kWindow, in_port(port, kPortOutputs), own, on ? own : 0);
      change_bits(kWindow, in_port(port, kProcessorOutputs), processors, on ? processors : 0);
      const bool is_used = read_word(kWindow, in_port(port, kPortOutputs)) & 0x800F ||
                           read_word(kWindow, in_port(port, kProcessorOutputs)) & 0xFFF;
      change_bits(kWindow, in_port(port, kPinsEnabled), kDataPin, is_used ? kDataPin : 0);
      return IoStatus::ok;
    });
  });
}
