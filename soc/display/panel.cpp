#include "soc/display/panel.h"

#include <algorithm>

#include "chip/display.h"

namespace soc {
namespace {
// Commands of the standard MIPI display command set
enum PanelCommand : u8 {
  kEnterSleep = 0x10,
  kExitSleep = 0x11,
  kDisplayOff = 0x28,
  kDisplayOn = 0x29,
  kSetColumns = 0x2A,
  kSetRows = 0x2B,
  kSetBrightness = 0x51,
  kSetDisplayControl = 0x53,
  kUnlockCommands = 0xB0,  // from here on, the panel's manufacturer has defined the commands
  kReadIdentity = 0xB1,
  kSetLowVoltage = 0xC4,
  kSetCommonVoltage = 0xC5,
  kSelectMeasurement = 0xD6,
  kReadExtendedIdentity = 0xE0,
  kReadGlassSerial = 0xE4,
  kSupplyVoltage = 0xE5,
};
constexpr u8 kCommandPacketType = 0x05, kReadPacketType = 0x14,
             kSetMaxReturnSizePacketType = 0x37;  // packet types

u32 pair(std::span<const u8> bytes, std::size_t index) { return bytes[index] << 8 | bytes[index + 1]; }
}  // namespace

void MipiPanel::set(Line line, bool on) {
  if (lines_[line] == on) return;
  const bool was_powered = is_powered();
  lines_[line] = on;
  switches.push_back({chip_.now(), line, on});
  if (on && ((line == vdd && !lines_[dvdd]) || (line == vci && !lines_[vdd])))
    protocol_errors.push_back("the supplies were switched on in the wrong order");
  if (line <= vci && !lines_[reset])
    protocol_errors.push_back("a supply was switched while the reset was not asserted");
  if (line == reset && !on && !lines_[clock]) protocol_errors.push_back("the reset ended without a clock");
  if (line == vdd) vdd_switched_ = chip_.now();
  if (line == vci && on) check_delay(vdd_switched_, kMillisecond, "VCI was switched on too soon after VDD");
  if (line == reset && !on) {
    check_delay(powered_, kMillisecond, "the reset ended too soon after the supplies were switched on");
    reset_ended_ = chip_.now();
  }
  if (is_powered() && !was_powered) powered_ = chip_.now();
  if (is_awake() && !accepts_commands())
    protocol_errors.push_back("the panel lost its power or clock, or was reset, while it was awake");
  if (sent_to_sleep_ && !accepts_commands())
    check_delay(sent_to_sleep_, 80 * kMillisecond,
                "the panel lost its power or clock, or was reset, before it was asleep");
  if (!accepts_commands()) reset_state();
}

void MipiPanel::reset_state() {
  state_ = State::asleep;
  is_controlled_ = is_open_ = is_supply_measurable_ = has_picture_ = false;
  window = {};
  level_ = 0;
  supply_voltage_ = kDefaultVoltage;
  sent_to_sleep_ = 0;
  max_answer_size_ = 1;
}

void MipiPanel::check_delay(Time event, Time delay, const char* error) {
  if (chip_.now() - event < delay) protocol_errors.push_back(error);
}

void MipiPanel::receive(u8 type, const std::vector<u8>& bytes) {
  if (!accepts_commands()) {
    protocol_errors.push_back("a packet was sent while the panel had no power or clock, or was reset");
    return;
  }
  check_delay(reset_ended_, 5 * kMillisecond, "a packet was sent too soon after the reset");
  packets.push_back({chip_.now(), type, bytes});
  if (bytes.empty() || type == kReadPacketType) return;
  if (type == kSetMaxReturnSizePacketType) {
    max_answer_size_ = bytes[0];
    return;
  }
  // A short packet always has two bytes. Without a parameter, the second one has no meaning.
  const std::span all(bytes);
  execute({bytes[0], type == kCommandPacketType ? std::span<const u8>() : all.subspan(1)});
  check_picture();
}

void MipiPanel::receive_picture(bool is_whole) {
  if (!accepts_commands() || !is_awake()) return;
  if (!is_whole && !has_picture_)
    protocol_errors.push_back("the panel received only a part of its first picture");
  has_picture_ = true;
}

void MipiPanel::check_picture() {
  if (is_on() && brightness() && !has_picture_ && !starts_black)
    protocol_errors.push_back("the panel was lit before it received a picture");
}

void MipiPanel::execute(const Command& command) {
  const auto& parameters = command.parameters;
  switch (command.code) {
    case kExitSleep:
      if (state_ == State::asleep) state_ = State::awake;
      woken_ = chip_.now();
      return;
    case kEnterSleep:
      state_ = State::asleep;
      sent_to_sleep_ = chip_.now();
      return;
    case kDisplayOn:
      check_delay(woken_, 50 * kMillisecond, "the panel was switched on before it was awake");
      if (is_awake()) state_ = State::on;
      return;
    case kDisplayOff:
      if (is_on()) state_ = State::awake;
      return;
    default:
      if (command.code >= kUnlockCommands || parameters.size() >= 2) return write_register(command);
      if (command.code == kSetDisplayControl && !parameters.empty()) is_controlled_ = parameters[0] & 0x20;
  }
}

void MipiPanel::write_register(const Command& command) {
  const auto& [code, parameters] = command;
  if (code == kSetBrightness) level_ = parameters[0] << 2 | (parameters[1] & 3);
  if (code == kSetDisplayControl) is_controlled_ = parameters[0] & 0x20;
  if (code == kUnlockCommands && !parameters.empty()) is_open_ = parameters[0] == chip::kPanelUnlockKey;
  if (code > kUnlockCommands && !is_open_)
    protocol_errors.push_back("the manufacturer's registers were written while they were locked");
  if (code == kSelectMeasurement && !parameters.empty()) is_supply_measurable_ = parameters[0] == 8;
  if (code == kSupplyVoltage && parameters.size() == 3) supply_voltage_ = parameters[2];
  if (parameters.size() < 4) return;
  if (code == kSetColumns) {
    window.first_column = pair(parameters, 0);
    window.last_column = pair(parameters, 2);
  }
  if (code == kSetRows) {
    window.first_row = pair(parameters, 0);
    window.last_row = pair(parameters, 2);
  }
}

std::vector<u8> MipiPanel::answer(u8 address) const {
  if (!accepts_commands() || is_silent) return {};
  const std::vector<u8> nothing(1);
  const std::vector<u8>* value = &nothing;
  if (address == kReadIdentity) value = &identity;
  if (address == kReadExtendedIdentity) value = &more_identity;
  if (address == kSetLowVoltage) value = &voltages[0];
  if (address == kSetCommonVoltage) value = &voltages[1];
  if (address == kReadGlassSerial && is_open_) value = &glass_serial;
  return {value->begin(),
          value->begin() + static_cast<long>(std::min<std::size_t>(value->size(), max_answer_size_))};
}

}  // namespace soc
