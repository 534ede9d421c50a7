#include "soc/hub/board.h"

#include <stdexcept>

namespace soc {
namespace {
struct UnconnectedSpiChip : SpiChip {
  void select() override {}
  u32 exchange(u32, u32) override { return ~0u; }
} unconnected_chip;
}  // namespace

HubBoard::HubBoard(Chip& chip, const HubBoardOptions& options)
    : options(options),
      pins(chip, chip::kFirstPinInterrupt),
      command_bus(chip, command_bus_wires, chip::kCommandBusInterrupt),
      shim(chip,
           {chip::kAlwaysOnShimInterrupt + 2, chip::kAlwaysOnShimInterrupt + 1, chip::kAlwaysOnShimInterrupt},
           Shim::kInterruptGroupOffset),
      baseband_uart(chip, chip::kBasebandUartInterrupt),
      baseband(chip, pins, baseband_uart),
      ranging_radio(chip, pins),
      microphone(chip, shim, pins),
      serial_ports(chip),
      audio_processor(chip, shim, serial_ports),
      amplifier(chip),
      bmi284(chip, wrist),
      bmi284tc(chip, wrist),
      bmi262(chip, wrist),
      environment(chip, wrist, pins, buses, options.environment),
      chip_(chip),
      display_mailbox_(chip.link(chip::kDisplayLink.index).window, [&chip] {
        constexpr u32 kDisplayGate = 1 << 2;
        if (!(chip.window("power gates").get(0) & kDisplayGate))
          throw std::runtime_error("the display's coprocessor is accessed while its power gate is closed");
      }) {
  chip.core.add_device(chip::kDisplayLink.peer_window_address(), chip::kMailboxSize, display_mailbox_);
  chip.core.add_device(chip::kPinsAddress, Pins::kRegisterWindowSize, pins);
  for (u32 number = 0; number < chip::kSequencerCount; ++number) add_sequencer(number);
  chip.core.add_device(chip::kCommandBusAddress, chip::kCommandBusSize, command_bus);
  chip.add_device(chip::kAlwaysOnShimAddress, Shim::kRegisterWindowSize, shim,
                  {chip::always_on_power_state(chip::kShimPowerDevice)});
  chip.add_device(chip::kBasebandUartAddress, 0x1000, baseband_uart,
                  {chip::always_on_power_state(chip::kBasebandUartPowerDevice)});
  // As in hub/audio/drivers/clock_table.cpp
  for (const auto& [domain, parent] : {std::pair(0x8'8098, 0x8'8010),
                                       {0x8'80A0, 0x8'8010},
                                       {0x8'8090, 0x8'80A0},
                                       {0x8'80A8, 0x8'80A0},
                                       {0x8'80B0, 0x8'80A0}})
    chip.power_manager.parents[domain] = parent;
  constexpr u32 kFabricPowerDevice = 63;  // connects the shim with memory
  chip.power_manager.parents[chip::always_on_power_state(chip::kShimPowerDevice)] =
      chip::always_on_power_state(kFabricPowerDevice);
  command_bus_wires.connect(0x30, amplifier);
  pins.names[47] = "amplifier_interrupt";
  amplifier.interrupt = [this](bool level) { pins.drive(47, !level); };
  amplifier.before_change = [this] { shim.transfer_until_now(); };
  audio_processor.play = [this](auto& frame, Time time) { play(frame, time); };
  baseband_uart.connect(shim, chip::kBasebandShimChannel);

  // The interrupt pins of the sensors trigger the sequencers that read them.
  connect_trigger(31, 0, 1);
  connect_trigger(117, 1, 1);
  connect_trigger(122, 2, 1);
  for (const auto& [pin, channel] : {std::pair(38u, 1u), {34u, 5u}, {39u, 2u}})
    connect_trigger(pin, 3, channel);
  connect_trigger(78, 4, 1);

  using InertialSensor = HubBoardOptions::InertialSensor;
  connect(unconnected_chip, 0, {1, 5});
  connect(unconnected_chip, 2, {2, 1});
  connect(ranging_radio.frames, 1, {1}, true);
  connect(ranging_radio.commands, 1, {2}, true);
  connect(ranging_radio.data, 1, {3}, true);
  bmi284.is_bmi286 = options.inertial == InertialSensor::bmi286;
  bmi262.is_bmi282 = options.inertial == InertialSensor::bmi282;
  switch (options.inertial) {
    case InertialSensor::none: break;
    case InertialSensor::bmi284:
    case InertialSensor::bmi286: attach_chip(bmi284, 0, {1, 5}, 31); break;
    case InertialSensor::bmi284tc: attach_chip(bmi284tc, 0, {1, 5}, 31); break;
    case InertialSensor::bmi262:
    case InertialSensor::bmi282: attach_chip(bmi262, 2, {2, 1}, 122); break;
  }
}

void HubBoard::play(const AudioProcessor::Frame& frame, Time time) {
  Transducer* const driven[] = {&speaker, &motor};
  for (u32 channel = 0; channel < std::size(driven); ++channel)
    if (amplifier.is_playing(channel)) driven[channel]->drive(time, frame[channel] / 32768.0);
}

void HubBoard::start_movements(std::vector<Wrist::MovementPhase> phases, WatchPlacement worn) {
  wrist = Wrist(std::move(phases), static_cast<double>(chip_.now()) / kSecond, worn);
}

void HubBoard::attach_chip(InertialChip& chip, u32 spi, std::initializer_list<u32> channels, u32 pin) {
  imu = &chip;
  pins.names[pin] = "motion_ready";
  chip.data_ready = [this, pin](bool level) { pins.drive(pin, level); };
  connect(chip, spi, channels);
}

void HubBoard::connect_trigger(u32 pin, u32 sequencer, u32 line) {
  pins.function(pin) = [this, sequencer, line](bool level) {
    sequencers[sequencer].set_trigger(line, level);
  };
}

void HubBoard::connect(SpiChip& chip, u32 spi, std::initializer_list<u32> channels, bool is_select_inverted) {
  SpiLink& link = links_.emplace_back(chip, is_select_inverted);
  for (const u32 channel : channels) sequencers[spi].connect(channel, link);
}

void HubBoard::add_sequencer(u32 number) {
  const u32 line = chip::sequencer_interrupt(number);
  const bool has_spi = number < chip::kSpiCount;
  RegisterStorage* interface = has_spi ? &serial_interfaces[number] : nullptr;
  Sequencer& sequencer =
      sequencers.emplace_back(chip_, Sequencer::InterruptLines{line, line + 1, line + 2}, interface);
  if (!has_spi) {
    TwoWireBus& bus = buses[number - chip::kSpiCount];
    interface = &bus_interfaces.emplace_back(chip_, bus, chip::serial_interface_interrupt(number));
    sequencer.connect(bus_interfaces.back());
  }
  chip_.core.add_device(chip::sequencer(number), Sequencer::kRegisterWindowSize, sequencer);
  chip_.core.add_device(chip::serial_interface_address(number), CommandBus::kRegisterWindowSize, *interface);
}

}  // namespace soc
