// The hardware around the always-on processor: its pins, its sequencers and the chips on their buses.
#pragma once
#include "chip/hub.h"
#include "soc/chip.h"
#include "soc/command_bus.h"
#include "soc/hub/audio_processor.h"
#include "soc/hub/baseband.h"
#include "soc/hub/bmi262.h"
#include "soc/hub/bmi284.h"
#include "soc/hub/bmi284tc.h"
#include "soc/hub/cs35l92.h"
#include "soc/hub/environment.h"
#include "soc/hub/microphone.h"
#include "soc/hub/ranging_radio.h"
#include "soc/hub/transducer.h"
#include "soc/pins.h"
#include "soc/sequencer.h"

namespace soc {

// Selects the chips on the board. There are variants of the board with other chips, or without some of the chips.
struct HubBoardOptions {
  enum class InertialSensor { none, bmi284, bmi286, bmi284tc, bmi262, bmi282 };

  // Selects a chip, a movement or a sound by its name. For an unknown name, throws std::invalid_argument with a list of
  // all names.
  void select_option(std::string_view name);

  InertialSensor inertial = InertialSensor::bmi284;
  Environment::Options environment = {};
  // Movement and sound that the sensors measure when an image is demonstrated.
  Wrist::Movement movement = Wrist::still;
  double tone = 1000;  // Hz
};

class HubBoard {
 public:
  explicit HubBoard(Chip& chip, const HubBoardOptions& options = {});

  // Sets the wearer's movements from now on.
  void start_movements(std::vector<Wrist::MovementPhase> phases, WatchPlacement worn = {});

  const HubBoardOptions options;
  Wrist wrist;
  Pins pins;
  std::deque<Sequencer> sequencers;
  RegisterStorage serial_interfaces[chip::kSpiCount];
  TwoWireBus buses[chip::kTwoWireBusCount];  // connected to sequencers 3 and 4
  std::deque<CommandBus> bus_interfaces;
  TwoWireBus command_bus_wires;
  CommandBus command_bus;
  Shim shim;
  Uart baseband_uart;
  Baseband baseband;  // the baseband and the radio are off until the firmware switches them on
  RangingRadio ranging_radio;
  Microphone microphone;
  SerialPorts serial_ports;
  AudioProcessor audio_processor;
  Cs35l92 amplifier;
  Transducer speaker, motor;  // connected to the amplifier's two channels

  Bmi284 bmi284;
  Bmi284tc bmi284tc;
  Bmi262 bmi262;
  InertialChip* imu = nullptr;  // the inertial sensor that is mounted
  Environment environment;

 private:
  void play(const AudioProcessor::Frame& frame, Time time);
  void add_sequencer(u32 number);
  void attach_chip(InertialChip& chip, u32 spi, std::initializer_list<u32> channels, u32 pin);
  void connect_trigger(u32 pin, u32 sequencer, u32 line);
  void connect(SpiChip& chip, u32 spi, std::initializer_list<u32> channels, bool is_select_inverted = false);

  Chip& chip_;
  std::deque<SpiLink> links_;
  PoweredDevice display_mailbox_;  // the mailbox of the display's coprocessor, which has its own power gate
};

}  // namespace soc
