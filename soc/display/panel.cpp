#include "soc/display/panel.h"

#include <algorithm>

#include "chip/display.h"

namespace soc {
namespace {
// Commands of the standard MIPI display command set
enum Code : u8 {
  kEnterSleep = 0x10,
  kExitSleep = 0x11,
  kDisplayOff = 0x28,
  kDisplayOn = 0x29,
  kColumns = 0x2A,
  kRows = 0x2B,
  kBrightness = 0x51,
  kControl = 0x53,
  kAccess = 0xB0,  // from here on, the panel's manufacturer has defined the commands
  kIdentity = 0xB1,
  kLowVoltage = 0xC4,
  kMiddleVoltage = 0xC5,
  kMeasurement = 0xD6,
  kMoreIdentity = 0xE0,
  kGlassSerial = 0xE4,
  kSupplyVoltage = 0xE5,
};
constexpr u8 kRead = 0x14, kSetLongestAnswer = 0x37;  // packet types

u32 pair(std::span<const u8> bytes, std::size_t index) { return bytes[index] << 8 | bytes[index + 1]; }
}  // namespace

void MipiPanel::set(Line line, bool on) {
  if (lines_[line] == on) return;
  const bool was_powered = is_powered();
  lines_[line] = on;
  switches.push_back({chip_.now(), line, on});
  if (line == reset && !on) {
    expect_since(powered_, kMillisecond, "its reset ends too soon after its supplies have come");
    reset_ended_ = chip_.now();
  }
  if (is_powered() && !was_powered) powered_ = chip_.now();
  if (is_awake_ && !is_listening()) mistakes.push_back("it is cut off while it is awake");
  if (sent_to_sleep_ && !is_listening())
    expect_since(sent_to_sleep_, 80 * kMillisecond, "it is cut off before it sleeps");
  if (!is_listening()) forget();
}

void MipiPanel::forget() {
  is_awake_ = is_on_ = is_controlled_ = is_open_ = false;
  is_measurable_ = false;
  level_ = 0;
  supply_voltage_ = kDefaultVoltage;
  sent_to_sleep_ = 0;
  max_answer_size_ = 1;
}

void MipiPanel::expect_since(Time event, Time rest, const char* what) {
  if (chip_.now() - event < rest) mistakes.push_back(what);
}

void MipiPanel::receive(u8 type, const std::vector<u8>& bytes) {
  if (!is_listening()) {
    mistakes.push_back("it is spoken to while it cannot hear");
    return;
  }
  expect_since(reset_ended_, 5 * kMillisecond, "it is spoken to too soon after its reset");
  packets.push_back({chip_.now(), type, bytes});
  if (bytes.empty() || type == kRead) return;
  if (type == kSetLongestAnswer)
    max_answer_size_ = bytes[0];
  else
    execute({bytes[0], std::span(bytes).subspan(1)});
}

void MipiPanel::execute(const Command& command) {
  const auto& parameters = command.parameters;
  switch (command.code) {
    case kExitSleep:
      is_awake_ = true;
      woken_ = chip_.now();
      return;
    case kEnterSleep:
      is_awake_ = is_on_ = false;
      sent_to_sleep_ = chip_.now();
      return;
    case kDisplayOn:
      expect_since(woken_, 50 * kMillisecond, "it is switched on before it is awake");
      is_on_ = is_awake_;
      return;
    case kDisplayOff: is_on_ = false; return;
    default:
      if (command.code >= kAccess || parameters.size() >= 2) return change_register(command);
      if (command.code == kControl && !parameters.empty()) is_controlled_ = parameters[0] & 0x20;
  }
}

void MipiPanel::change_register(const Command& command) {
  const auto& [code, parameters] = command;
  if (code == kBrightness) level_ = parameters[0] << 2 | (parameters[1] & 3);
  if (code == kControl) is_controlled_ = parameters[0] & 0x20;
  if (code == kAccess && !parameters.empty()) is_open_ = parameters[0] == chip::kPanelUnlock;
  if (code > kAccess && !is_open_)
    mistakes.push_back("its maker's registers are written while they are closed");
  if (code == kMeasurement && !parameters.empty()) is_measurable_ = parameters[0] == 8;
  if (code == kSupplyVoltage && parameters.size() == 3) supply_voltage_ = parameters[2];
  if (parameters.size() < 4) return;
  if (code == kColumns) {
    window.first_column = pair(parameters, 0);
    window.last_column = pair(parameters, 2);
  }
  if (code == kRows) {
    window.first_row = pair(parameters, 0);
    window.last_row = pair(parameters, 2);
  }
}

std::vector<u8> MipiPanel::answer(u8 address) const {
  if (!is_listening() || is_silent) return {};
  const std::vector<u8> nothing(1);
  const std::vector<u8>* value = &nothing;
  if (address == kIdentity) value = &identity;
  if (address == kMoreIdentity) value = &more_identity;
  if (address == kLowVoltage) value = &voltages[0];
  if (address == kMiddleVoltage) value = &voltages[1];
  if (address == kGlassSerial && is_open_) value = &glass_serial;
  return {value->begin(),
          value->begin() + static_cast<long>(std::min<std::size_t>(value->size(), max_answer_size_))};
}

}  // namespace soc
