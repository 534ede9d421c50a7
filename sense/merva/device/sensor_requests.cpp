// Requests about the sensor's chip: its exposure, its pin, and its registers if the host may access them.
#include "sense/front_ends/command_words.h"
#include "sense/front_ends/direct_requests.h"
#include "sense/merva/device/requests.h"
#include "sense/merva/sensor/exposure.h"
#include "sense/merva/sensor/frames.h"
#include "sense/merva/sensor/output.h"
#include "sense/merva/sensor/registers.h"
#include "sense/platform/devices.h"

namespace {
IoStatus select_exposure_profile(const u8& profile) { return accept_if(!merva_chip_select_profile(profile)); }
struct [[gnu::packed]] SelectedExposure {
  u8 profile;
  u16 exposure;
};
SelectedExposure selected_exposure() {
  return {merva_exposure.profile, merva_exposure.selected_exposure_time()};
}

IoStatus set_output_pin(const MervaOutputPin& output) {
  merva_set_output_pin(output);
  return IoStatus::ok;
}

MervaOutputPin processor_pin;  // a pin of this processor; `merva_output_pin` is a pin of the sensor's chip
IoStatus set_processor_pin(const MervaOutputPin& output) {
  constexpr u32 kPin = 51, kDriven = 0x4'0001, kOff = KSQ_PIN_OFF;
  if (always_on_pins.configure(kPin, output.is_driven ? kDriven : kOff, nullptr) != KSQ_ST_OK)
    return IoStatus::error;
  if (output.is_driven && always_on_pins.set_level(kPin, output.level != 0) != KSQ_ST_OK)
    return IoStatus::error;
  processor_pin = output;
  return IoStatus::ok;
}

struct RegisterRange {
  u8 first = 0, count = 1;
} selected_range;
IoStatus select_register_range(const RegisterRange& range) {
  if (range.first + range.count > int{kMervaMaxTransferWords}) return IoStatus::error;
  selected_range = range;
  return IoStatus::ok;
}
IoStatus read_register_range(Writer& answer) {
  u16 words[kMervaMaxTransferWords] = {};
  const std::span values = std::span(words).first(selected_range.count);
  const u16 command = chip_command(kReadRegisters, selected_range.first, selected_range.count);
  if (merva_chip_mode != kMervaDirectSensorAccess || merva_chip_xfer(command, values)) return IoStatus::error;
  return accept_if(answer.write(words, values.size_bytes()));
}
IoStatus write_register_range(std::span<const u8> data) {
  RegisterRange range;
  u16 words[kMervaMaxTransferWords];
  if (merva_chip_mode != kMervaDirectSensorAccess || !parse_register_values(data, range, words))
    return IoStatus::error;
  const u16 command = chip_command(kWriteRegisters, range.first, range.count);
  return accept_if(!merva_chip_xfer(command, std::span(words).first(range.count)));
}

IoStatus reset(const u8& kind) { return accept_if(!merva_chip_reset(kind)); }
IoStatus write_configuration(std::span<const u8> data) {
  const bool is_confirmed = data.size() == 1 || (!data.empty() && data[0] == kClearConfirmationValue);
  return is_confirmed ? accept_if(!merva_chip_write_config()) : IoStatus::bad_argument;
}

u8 unused_setting;

constexpr HidRequest kSensorRequestTable[] = {
    {0x10, reads(merva_exposure.profile), writes<select_exposure_profile>()},
    {0x11, reads(merva_exposure.profiles[kMervaHostProfile]),
     writes(merva_exposure.profiles[kMervaHostProfile]), refuse_during_direct_access},
    {0x12, reads(merva_exposure.limit), writes(merva_exposure.limit, kMaxMervaExposure),
     refuse_during_direct_access},
    {0x13, reads(merva_output_pin), writes<set_output_pin>(), refuse_during_direct_access},
    {0x14, reads<selected_exposure>(), writes<ignore_request>()},
    {0x15, reads(unused_setting), writes(unused_setting)},
    {0x17, reads(processor_pin), writes<set_processor_pin>()},
    {0x30, reads<write_empty_answer>(), writes<write_register_range>()},
    {0x31, reads<read_register_range>(), writes<select_register_range>()},
    {0x32, reads<write_empty_answer>(), writes<reset>()},
    {0x33, reads<write_empty_answer>(), writes<write_configuration>()},
};
}  // namespace

constinit const HidRequests kMervaSensorRequests{kSensorRequestTable, &kMervaStatisticsRequests};
