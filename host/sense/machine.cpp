#include "host/sense/machine.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "chip/mailbox32.h"
#include "chip/sense.h"
#include "host/machines.h"
#include "kernel/protocol/system_endpoints.h"
#include "soc/sense/bexite.h"
#include "soc/sense/orvane.h"

namespace host {
namespace {
constexpr u32 kTouchChannels[] = {1, 2, 11, 12}, kTouchTriggerLine = 1;
constexpr u32 kOpticalCommandChannel = 3,
              kOpticalFrameChannel = 4;  // sequencer channels
constexpr u32 kAuxiliaryCommandChannel = 0, kAuxiliaryFrameChannel = 5;
// These pins switch the optical front end: kOpticalPowerPin in the first generation, kOpticalResetPin in the second
// one, where it also switches the kelsund chip.
constexpr u32 kOpticalPowerPin = 71, kOpticalResetPin = 44;
constexpr u32 kPinsDrivenAtStart[] = {41, 44, 45,  52,
                                      57, 71, 103, 112};  // already outputs when the firmware starts
constexpr u32 kManagementEndpointNumber = 34;

bool is_second_generation(std::string_view image) {
  return image != "sensefw_wx72" && image != "sensefw_wx73";
}
const chip::SensingAddressMap& sensing_memory_map(std::string_view image) {
  return chip::kSensingAddressMaps[is_second_generation(image)];
}

soc::ChipOptions sensing_chip_options(const chip::SensingAddressMap& map) {
  return {.wrapper = map.wrapper,
          .control_block = map.control_block,
          .power_manager = map.power_manager,
          .power_manager_size = map.power_manager_size,
          .power_states = {{0x8'C000, 0x8'C060}, {0x1A0, 0x1A0}},
          .links = {chip::kSensingManagementLink},
          .windows = {map.settings}};
}
std::unique_ptr<soc::TouchController> make_touch_controller(SensingMachine& machine, std::string_view image) {
  const auto call = [&sequencer = machine.sequencer](bool calls) {
    sequencer.set_trigger(kTouchTriggerLine, calls);
  };
  if (image == "sensefw_wx72") return soc::make_raw_touch_controller(machine.chip, call);
  if (image == "sensefw_wx76") return soc::make_contact_touch_controller(machine.chip, call);
  return soc::make_clean_touch_controller(machine.chip, call);
}
std::unique_ptr<soc::FrontEndChip> make_front_end(soc::ChipInterface& chip, soc::Skin& skin,
                                                  std::string_view image) {
  if (is_second_generation(image)) return std::make_unique<soc::Bexite>(chip, skin);
  return std::make_unique<soc::OrvanePrimary>(chip, skin);
}

// Returns the code of AlwaysOnProcessor::Activity.
u8 activity_code(soc::Wrist::Movement movement) {
  switch (movement) {
    case soc::Wrist::walking: return 3;
    case soc::Wrist::running: return 4;
    case soc::Wrist::exercising: return 7;
    default: return 0;
  }
}
}  // namespace

extern const MachineFactory sense_machine = machine_factory<SensingMachine>("sensefw_");

SensingMachine::SensingMachine(std::string_view image, const MachineOptions& options)
    : Machine(image, options, sensing_chip_options(sensing_memory_map(image))),
      dma(chip, sensing_memory_map(image).dma_interrupt),
      sequencer(
          chip,
          {sensing_memory_map(image).sequencer_interrupt, sensing_memory_map(image).sequencer_interrupt + 2,
           sensing_memory_map(image).sequencer_interrupt + 4},
          &serial_interface),
      watchdog(chip, sensing_memory_map(image).watchdog_interrupt),
      optical_front_end(make_front_end(chip, skin, image)),
      touch(make_touch_controller(*this, image)),
      crown(is_second_generation(image) ? std::make_unique<soc::Crown>(chip, pins) : nullptr),
      always_on(session),
      coprocessor_mailbox(chip, sensing_memory_map(image).coprocessor_interrupt_line),
      second_coprocessor(session, coprocessor_mailbox),
      bridged_device(is_second_generation(image) ? nullptr
                                                 : std::make_unique<BridgedDevice>(second_coprocessor)),
      kelsund_stream(is_second_generation(image)
                         ? std::make_unique<KelsundStream>(second_coprocessor, chip, kelsund)
                         : nullptr),
      host(session, dock),
      management_(chip.core, chip.link(chip::kSensingManagementLink.index).peer) {
  const chip::SensingAddressMap& map = sensing_memory_map(image);
  chip.core.add_device(map.power_gates, chip::kPowerGatesSize, gates);
  chip.core.add_device(chip::kPoweredDomainsRegister, 4, gates.powered);
  chip.core.add_device(map.dock, chip::kDockSize, dock.event_registers);
  chip.core.add_device(map.dock + chip::kDockFifoOffset, chip::kDockFifoSize, dock);
  chip.core.add_device(map.dma, map.dma_size, dma);
  chip.core.add_device(chip::kSensingPinsAddress, soc::Pins::kRegisterWindowSize, pins);
  chip.core.add_device(map.serial_interface, 0x100, serial_interface);
  chip.core.add_device(map.sequencer, soc::Sequencer::kRegisterWindowSize, sequencer);
  chip.core.add_device(chip::watchdog_timer_address(map), 8, watchdog);
  if (kelsund_stream)
    chip.core.add_device(chip::kSyncClockAddress, chip::kSyncClockRegistersSize, sync_clock);
  const u64 coprocessor_power = map.coprocessor_power - map.power_manager;
  chip.add_device(map.coprocessor, kMailbox32Size, coprocessor_mailbox, {coprocessor_power});
  chip.power_manager.connect(coprocessor_power, [this] { second_coprocessor.power_off(); });
  for (const u32 channel : kTouchChannels) sequencer.connect(channel, *touch);
  sequencer.connect(kOpticalCommandChannel, optical_link_);
  sequencer.connect(kOpticalFrameChannel, optical_link_);
  const u32 optical_line = is_second_generation(image) ? 3 : 4;
  optical_front_end->frame_is_ready = [this, optical_line](bool level) {
    sequencer.set_trigger(optical_line, level);
  };
  if (!is_second_generation(image)) {
    sequencer.connect(kAuxiliaryCommandChannel, auxiliary_link_);
    sequencer.connect(kAuxiliaryFrameChannel, auxiliary_link_);
    auxiliary_front_end.frame_is_ready = [this](bool level) {
      sequencer.set_trigger(kAuxiliaryFrameChannel, level);
    };
  }
  for (const u32 pin : kPinsDrivenAtStart) pins.set(sizeof(u32) * pin, soc::Pins::kDrivenLowValue);
  pins.names[kOpticalPowerPin] = "optical_power";
  pins.names[kOpticalResetPin] = "optical_reset";
  pins.output(is_second_generation(image) ? kOpticalResetPin : kOpticalPowerPin) = [this](bool on) {
    if (kelsund_stream) kelsund.set_power(on);
    optical_front_end->set_power(on);
    auxiliary_front_end.set_power(on);
  };
  management_[kManagementEndpointNumber].on_message([this](u64 word) {
    constexpr u64 kDone = 0xFF00;
    management_words.push_back(word);
    if (management_answers) management_[kManagementEndpointNumber].send(kDone);
  });
  dma.before_copy = [this] {
    constexpr u32 kHostMemory = 1;
    if (!(gates.powered.get(0) & kHostMemory))
      throw std::runtime_error("the image copies to or from the host's memory without having switched it on");
  };
  if (is_second_generation(image)) {
    always_on.on_dma_power = [this](bool on) { dma.set_power(on); };
    dma.set_power(false);
  }
  host.reset_touch_controller = [this] {
    constexpr soc::Time kStartupTime = 100 * soc::kMillisecond;
    touch->reset(kStartupTime);
  };
  session.is_up = [this] { return always_on.is_up(); };
  session.protocols[KSQ_EP_PEER_CRASHLOG] = kKernelProtocols.at(KSQ_EP_CRASHLOG);
}

SensingMachine::~SensingMachine() = default;

void SensingMachine::start_movements(std::vector<soc::Wrist::MovementPhase> phases) {
  const double start = static_cast<double>(chip.now()) / soc::kSecond;
  const u32 steps_before = always_on.activity(start).steps;
  wrist_ = soc::Wrist(std::move(phases), start);
  always_on.acceleration = [this](double seconds) {
    // People do not move like clocks: the pace varies by 3 %.
    const soc::Vector now = wrist_.readings_at(seconds + 0.04 * std::sin(0.8 * seconds)).acceleration;
    return AlwaysOnProcessor::Acceleration{now.x, now.y, now.z};
  };
  skin.acceleration = always_on.acceleration;
  always_on.activity = [this, steps_before](double seconds) {
    return AlwaysOnProcessor::Activity{activity_code(wrist_.movement(seconds)),
                                       steps_before + wrist_.step_count(seconds)};
  };
}

}  // namespace host
