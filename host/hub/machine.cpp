#include "host/hub/machine.h"

#include <algorithm>

#include "chip/hub.h"
#include "host/machines.h"

namespace host {
namespace {
constexpr std::string_view kCodeSegment = "__ETEXT", kDataSegment = "__EDATA";

soc::ChipOptions always_on_chip_options() {
  using namespace chip;
  return {.wrapper = kAlwaysOnWrapperRegistersAddress,
          .control_block = kAlwaysOnControlBlockAddress,
          .power_manager = kAlwaysOnPowerManagerAddress,
          .power_manager_size = kAlwaysOnPowerManagerSize,
          .power_states = {{always_on_power_state(0), always_on_power_state(0xFF)}},
          .power_configurations = {{always_on_power_configuration_address(0),
                                    always_on_power_configuration_address(0xFF)}},
          .links = {kSensingLink, kDisplayLink, kBluetoothLink},
          .windows = {std::begin(kAlwaysOnStorageWindows), std::end(kAlwaysOnStorageWindows)}};
}
}  // namespace

extern const MachineFactory hub_machine = {
    "hubfw", [](std::string_view image, const MachineOptions& options) -> std::unique_ptr<Machine> {
      soc::HubBoardOptions board;
      for (const std::string& choice : options.choices) board.select_option(choice);
      return std::make_unique<HubMachine>(image, options, board);
    }};

HubMachine::HubMachine(std::string_view image, const MachineOptions& options,
                       const soc::HubBoardOptions& board_options)
    : Machine(image, options, always_on_chip_options()),
      board(chip, board_options),
      overlay_code(load_segment_into_dram(kCodeSegment, 'EC0p')),
      overlay_data(load_segment_into_dram(kDataSegment, 'ED0p')) {
  constexpr u32 kAmplifierReset = 'gP23';
  controller.keys[kAmplifierReset] = {};
  controller.on_write = [this](u32 key) {
    if (key == kAmplifierReset)
      board.amplifier.set_reset_released(std::to_integer<u32>(controller.keys[key].at(0)) & 1);
  };
  session.is_up = [this] {
    return session.management.is_up() && session.syslog.has_line("===( BEV IS READY )===");
  };
}

HubMachine::~HubMachine() = default;

Buffer HubMachine::load_segment_into_dram(std::string_view name, u32 patch) {
  const auto segments = session.image.segments();
  const auto segment = std::ranges::find(segments, name, &Image::Segment::name);
  if (segment == segments.end()) return {};
  const Buffer memory = session.memory.allocate(segment->size);
  copy_segment(memory, *segment);
  session.image.patches().set(patch, memory.address);
  return memory;
}

void HubMachine::copy_segment(const Buffer& memory, const Image::Segment& segment) {
  std::ranges::fill(memory.bytes, std::byte{});
  std::ranges::copy(segment.content, memory.bytes.begin());
  for (const auto& section : segment.sections)
    if (section.is_code)
      chip.core.replace_unsupported_instructions(
          memory.bytes.subspan(section.address - segment.address, section.size));
}

void HubMachine::restart() {
  for (const Image::Segment& segment : session.image.segments()) {
    if (segment.name == kCodeSegment) copy_segment(overlay_code, segment);
    if (segment.name == kDataSegment) copy_segment(overlay_data, segment);
  }
  session.syslog.lines.clear();
  session.start();
}

}  // namespace host
