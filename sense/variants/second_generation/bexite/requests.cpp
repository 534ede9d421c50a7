// The host's requests for testing the front end and for programming it directly.
#include "sense/variants/second_generation/optical/requests.h"

#include <algorithm>

#include "kernel/drivers/peripherals/dev_pins.h"
#include "sense/front_ends/command_words.h"
#include "sense/front_ends/direct_requests.h"
#include "sense/optical/front_end.h"
#include "sense/optical/modes.h"
#include "sense/optical/settings.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/variants/second_generation/bexite/bexite_pri.h"
#include "sense/variants/second_generation/bexite/error_log.h"
#include "sense/variants/second_generation/bexite/supply.h"

OpticalBoardInfo optical_board{0x1'0000, ~0u, ~0u};

namespace {
constexpr u32 kWindowFunctionWordCount = 256;

IoStatus require_manual_mode() { return bexite_pri.is_direct ? IoStatus::ok : IoStatus::not_permitted; }

IoStatus set_manual_mode(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  if (bexite_pri.is_direct == bool(on)) return IoStatus::ok;
  if (on) {
    discard_unfinished_requests(bexite_pri);
    bexite_pri.is_direct = true;
    bexite_pri.wake();
    return IoStatus::ok;
  }
  if (bexite_pri.state() != BexiteFrontEnd::kIdle) return IoStatus::error;
  for (u32 resource = 0; resource < kBexiteResourceCount; ++resource) {
    bexite_pri.request_stop(resource);  // the host's last start may still be waiting
    bexite_resource_changed[resource] = true;
  }
  bexite_pri_load_defaults();  // the host may have changed any setting, and the algorithms only set some of them
  optical_restart_modes();
  bexite_pri.is_direct = false;
  const IoStatus status = result_to_io_status(bexite_pri.write_all_settings());
  bexite_pri.wake();  // the front end's thread starts the optical modes again
  return status;
}

IoStatus apply_settings(const u8& one) {
  return one == 1 ? result_to_io_status(bexite_pri_apply()) : IoStatus::bad_argument;
}

// The front end's thread starts and stops the chip shortly after the host's request. In manual mode, the host already
// gets the state that its request leads to.
u8 measuring_state() {
  constexpr u8 kNeither = 0xFF;
  const BexiteFrontEnd::State state = bexite_pri.state();
  const bool is_running = state == BexiteFrontEnd::kRunning;
  const bool will_run = bexite_pri.is_direct ? bexite_pri.is_light_requested() : is_running;
  if (state == BexiteFrontEnd::kIdle) return will_run;
  return is_running && will_run ? 1 : kNeither;
}
IoStatus enable_measuring(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  if (!bexite_pri.is_started()) return IoStatus::error;
  const bool is_idle = bexite_pri.state() == BexiteFrontEnd::kIdle;
  for (u32 resource = 0; resource < kBexiteResourceCount; ++resource) {
    if (on)
      bexite_pri.request_start(resource);
    else
      bexite_pri.request_stop(resource);
  }
  if (on || is_idle) return IoStatus::ok;
  const IoStatus status = result_to_io_status(bexite_pri_apply());
  bexite_pri.wake();  // the chip stops at once instead of after the next frame
  return status;
}

template <u32 resource>
u16 period() {
  return bexite_regs.get(kBexiteMeasurementPeriod[resource]);
}
template <u32 resource>
IoStatus set_frame_period(const u16& period) {
  if (static_cast<s16>(period) < 1) return IoStatus::bad_argument;
  return result_to_io_status(bexite_pri_set_period(resource, period));
}

// Read and write one field of a register, with values up to `largest`. If the field belongs to a resource (a measuring
// unit of the chip), writing marks the resource as changed.
template <RegisterField field>
u8 read_register_field() {
  return static_cast<u8>(bexite_regs.get(field));
}
constexpr u32 kNoResource = kBexiteResourceCount;
template <RegisterField field, u32 largest, u32 resource = kNoResource>
IoStatus write_register_field(const u8& value) {
  if (value > largest) return IoStatus::bad_argument;
  bexite_regs.set(field, value);
  if constexpr (resource != kNoResource) bexite_resource_changed[resource] = true;
  return IoStatus::ok;
}
constexpr RegisterField kUnknownRegisterAEBit0{0, 0xAE, 0, 1}, kUnknownRegister00Bit4{0, 0x00, 4, 1},
    kUnknownRegister00Bits6{0, 0x00, 6, 2}, kUnknownRegisterD6Bit8{0, 0xD6, 8, 1};

u8 heart_rate_resource_mode() { return static_cast<u8>(bexite_regs.get(kBexiteMode[0])); }
u8 skin_resource_mode() { return !bexite_regs.get(kBexiteMode[1]); }
template <u32 resource>
IoStatus set_mode(const u8& mode) {
  return mode > 1 ? IoStatus::bad_argument : result_to_io_status(bexite_pri_set_mode_preset(resource, mode));
}

// Settings with several values, which are read or written one after the other. If a value is invalid, those before it
// stay set.
using Getter = CommStatus (*)(u32 index, u8* value);
using Setter = CommStatus (*)(u32 index, u32 value);
template <Getter getter, u32 count>
IoStatus read_indexed_values(Writer& answer) {
  for (u32 index = 0; index < count; ++index) {
    u8 value;
    if (!getter(index, &value)) return IoStatus::error;
    answer.write(value);
  }
  return IoStatus::ok;
}
template <Setter setter, std::size_t count>
IoStatus write_indexed_values(const std::array<u8, count>& values) {
  for (u32 index = 0; index < count; ++index)
    if (!setter(index, values[index])) return IoStatus::error;
  return IoStatus::ok;
}
template <Getter getter, Setter setter, u32 count>
constexpr HidRequest indexed_request(u8 id) {
  return {id, reads<read_indexed_values<getter, count>>(), writes<write_indexed_values<setter, count>>(),
          require_manual_mode};
}

template <u32 resource>
CommStatus get_led_level(u32 slot, u8* level) {
  *level = static_cast<u8>(bexite_regs.get(bexite_slot_led_level(resource, slot)));
  return CommStatus::ok;
}
// For settings that each slot has twice, once for each half of the photodiodes. Messages contain the settings of all
// slots for the first half, and then those for the second half.
template <CommStatus (*getter)(u32, u32, u8*), u32 count>
CommStatus get_setting_of_photodiode_half(u32 index, u8* value) {
  return getter(index % count, index / count, value);
}
template <CommStatus (*setter)(u32, u32, u32), u32 count>
CommStatus set_setting_of_photodiode_half(u32 index, u32 value) {
  return setter(index % count, index / count, value);
}
// The host's message contains the number of slots, and then which LED each slot uses.
template <u32 resource, Getter getter>
CommStatus get_slot_count_or_led(u32 index, u8* value) {
  if (index) return getter(index - 1, value);
  *value = static_cast<u8>(bexite_regs.get(kBexiteSlotCount[resource]));
  return CommStatus::ok;
}
template <u32 resource, Setter setter>
CommStatus set_slot_count_or_led(u32 index, u32 value) {
  return index ? setter(index - 1, value) : bexite_pri_set_slot_count(resource, value, false);
}
IoStatus set_heart_rate_slots(const std::array<u8, 9>& slots) {
  if (slots[0] > kBexiteMaxSlots[0]) return IoStatus::bad_argument;
  return write_indexed_values<set_slot_count_or_led<0, bexite_pri_set_selector_field>>(slots);
}

IoStatus read_saturation_settings(Writer& answer) {
  answer.write(bexite_supply.limits.window);
  answer.write(bexite_supply.limits.limit);
  answer.write(static_cast<u8>(bexite_supply.is_kick_blocked));
  answer.write(static_cast<u8>(!bexite_supply.is_monitored));
  answer.write(bexite_saturated_frame_count());
  return IoStatus::ok;
}
IoStatus set_saturation_settings(std::span<const u8> data) {
  constexpr u32 kLightMonitorPin = 53;
  if (data.size() < 3 || data.size() > 5) return IoStatus::bad_argument;
  if (!bexite_supply.limits.set(data[0] | u32{data[1]} << 8, data[2])) return IoStatus::error;
  if (data.size() == 3) return IoStatus::ok;
  if (data[3] > 1) return IoStatus::error;
  if (!data[3] && always_on_pins.set_level(kLightMonitorPin, 1) != KSQ_ST_OK) return IoStatus::error;
  bexite_supply.is_kick_blocked = data[3];
  if (data.size() == 5 && data[3]) ignore(bexite_pri_line53_set(data[4]));
  return IoStatus::ok;
}

struct RegisterRange {
  u8 first, count;
};
IoStatus write_registers(std::span<const u8> data) {
  static u16 values[kRegistersPerPage];
  RegisterRange range;
  if (!parse_register_values(data, range, values) || range.first + range.count >= kRegistersPerPage)
    return IoStatus::bad_argument;
  BexiteCommandBatch& batch = bexite_pri.batch;
  const LockGuard guard(batch.lock);
  if (!range.count || batch.free_word_count() <= burst_word_count(range.count)) return IoStatus::error;
  batch.count += build_register_write_commands(&batch.words[batch.count], range.first, {values, range.count});
  batch.ends_with_window_function = false;
  return IoStatus::ok;
}
IoStatus read_register_values(Writer& answer) {
  return answer_read_back_values(bexite_pri.read_back, answer);
}
IoStatus read_registers(const RegisterRange& range) {
  return result_to_io_status(bexite_pri.read_back.append(range.count, [&](std::span<u16> to) {
    return bexite_pri_reg_read(to.data(), range.first, range.count);
  }));
}

IoStatus read_window_function(Writer& answer) {
  static u16 words[kWindowFunctionWordCount];
  if (!bexite_pri.read_window_function(words)) return IoStatus::error;
  answer.write(words);
  return IoStatus::ok;
}
// Adds a window (a block of words for the chip's window port) to the host's commands. Commands that are already in the
// list are sent before it.
IoStatus write_window_function(std::span<const u8> data) {
  constexpr std::size_t kBytes = kWindowFunctionWordCount * sizeof(u16);
  if (data.size() < kBytes || data.size() > kBytes + 1) return IoStatus::bad_argument;
  BexiteCommandBatch& batch = bexite_pri.batch;
  const LockGuard guard(batch.lock);
  if (batch.free_word_count() <= kWindowFunctionWordCount + 1) return IoStatus::error;
  batch.add(chip_command(kWriteToPort, kBexiteWindowFunctionPort));
  std::memcpy(&batch.words[batch.count], data.data(), kBytes);
  batch.count += kWindowFunctionWordCount;
  batch.ends_with_window_function = true;
  return IoStatus::ok;
}

struct BytePair {
  u8 first, second;
};
BytePair led_supply_override() {
  constexpr u8 kUnknown = 0xFF;
  u8 level;
  return {bexite_supply.is_overridden, !bexite_pri_line103_get(&level) ? kUnknown : level};
}
// First byte: whether the host controls the LEDs' supply. Second byte: the level of the supply's pins, only needed if
// the first byte is 1.
IoStatus override_led_supply(std::span<const u8> data) {
  BytePair wanted{};
  if (data.empty() || data.size() > sizeof wanted) return IoStatus::bad_argument;
  std::memcpy(&wanted, data.data(), data.size());
  if (wanted.first > 1 || wanted.second > 1) return IoStatus::bad_argument;
  bexite_supply.is_overridden = wanted.first;
  if (wanted.first) {
    ignore(bexite_pri_line103_set(wanted.second));
    ignore(bexite_pri_line45_set(wanted.second));
  } else {
    bexite_pri_pending_service();
  }
  return IoStatus::ok;
}

IoStatus set_reset_lines(const BytePair& levels) {
  const auto drive = [](u32 line, u8 level) {
    return level > 1 ? CommStatus::ok : bexite_pri_reset_line_set(line, level);
  };
  const CommStatus first = drive(0, levels.first);
  return result_to_io_status(!first ? first : drive(1, levels.second));
}
IoStatus set_strobe_line(const u8& on) {
  return on > 1 ? IoStatus::bad_argument : result_to_io_status(bexite_pri_strobe_set(on));
}

u8 output_mode() {
  return static_cast<u8>(bexite_regs.get(kUnknownRegister00Bits6) +
                         (bexite_regs.get(kUnknownRegisterD6Bit8) ? 3 : 0));
}
IoStatus set_output_mode(const u8& mode) {
  if (mode > 5) return IoStatus::error;
  bexite_regs.set(kUnknownRegister00Bits6, mode % 3);
  bexite_regs.set(kUnknownRegisterD6Bit8, mode / 3);
  return IoStatus::ok;
}

struct TrimSettings {
  u8 a, b, checks;
};
TrimSettings trim_settings() { return {bexite_pri.trims.a, bexite_pri.trims.b, bexite_pri.checks_start}; }
IoStatus set_trims(const TrimSettings& settings) {
  const BexiteTrims trims{settings.a, settings.b};
  if (!trims.are_valid() || settings.checks > 1) return IoStatus::bad_argument;
  bexite_pri.trims = trims;
  bexite_pri.checks_start = settings.checks;
  return IoStatus::ok;
}

void clear_errors() {
  bexite_pri.reset_max_queued_frames();
  std::ranges::fill(_bexite_pri_error_log, SaturatingCounter());
}

constexpr HidRequest kRequestTable[] = {
    {0x30, reads(bexite_pri.is_direct), writes<set_manual_mode>()},
    {0x31, {}, writes<apply_settings>(), require_manual_mode},
    {0x32, reads<measuring_state>(), writes<enable_measuring>(), require_manual_mode},
    {0x33, reads<period<0>>(), writes<set_frame_period<0>>(), require_manual_mode},
    {0x34, reads<heart_rate_resource_mode>(), writes<set_mode<0>>(), require_manual_mode},
    {0x35, reads<read_indexed_values<get_slot_count_or_led<0, bexite_pri_get_field>, 9>>(),
     writes<set_heart_rate_slots>(), require_manual_mode},
    {0x36, reads<read_register_field<kBexiteSampleMode[0]>>(),
     writes<write_register_field<kBexiteSampleMode[0], 2, 0>>(), require_manual_mode},
    indexed_request<get_led_level<0>, bexite_pri_set_slot_level0, kBexiteMaxSlots[0]>(0x37),
    indexed_request<get_setting_of_photodiode_half<bexite_pri_get_channel_field, kBexiteChannelCount>,
                    set_setting_of_photodiode_half<bexite_pri_set_channel_field, kBexiteChannelCount>,
                    2 * kBexiteChannelCount>(0x38),
    indexed_request<get_setting_of_photodiode_half<bexite_pri_get_pair_field, kBexitePhotodiodePairCount>,
                    set_setting_of_photodiode_half<bexite_pri_set_pair_field, kBexitePhotodiodePairCount>,
                    2 * kBexitePhotodiodePairCount>(0x39),
    {0x3A, reads<read_register_field<kUnknownRegisterAEBit0>>(),
     writes<write_register_field<kUnknownRegisterAEBit0, 1>>(), require_manual_mode},
    {0x3C, reads(bexite_pri.sends_raw_frames),
     writes(bexite_pri.sends_raw_frames, 1, IoStatus::bad_argument)},
    {0x3D, reads(bexite_pri.has_strobe), writes(bexite_pri.has_strobe, 1, IoStatus::bad_argument)},
    {0x3E, reads<read_saturation_settings>(), writes<set_saturation_settings>()},
    {0x40, {}, writes<write_registers>(), require_manual_mode},
    {0x41, reads<read_register_values>(), writes<read_registers>(), require_manual_mode},
    {0x42, reads<read_window_function>(), writes<write_window_function>(), require_manual_mode},
    {0x43, reads<period<1>>(), writes<set_frame_period<1>>(), require_manual_mode},
    {0x44, reads<skin_resource_mode>(), writes<set_mode<1>>(), require_manual_mode},
    indexed_request<get_slot_count_or_led<1, bexite_pri_get_gain_field>,
                    set_slot_count_or_led<1, bexite_pri_set_gain_field>, 5>(0x45),
    {0x46, reads<read_register_field<kBexiteSampleMode[1]>>(),
     writes<write_register_field<kBexiteSampleMode[1], 2, 1>>(), require_manual_mode},
    indexed_request<get_led_level<1>, bexite_pri_set_slot_level1, kBexiteMaxSlots[1]>(0x47),
    {0x48, reads<led_supply_override>(), writes<override_led_supply>()},
    {0x49, reads<read_pin_levels<44, 52>>(), writes<set_reset_lines>()},
    {0x4A, reads<output_mode>(), writes<set_output_mode>(), require_manual_mode},
    {0x4B, reads<read_pin_levels<102>>(), writes<set_strobe_line>(), require_manual_mode},
    {0x4C, reads<read_pin_levels<94>>()},
    {0x4D, reads(_bexite_pri_error_log), clears_if_confirmed<clear_errors>()},
    {0x4E, reads<trim_settings>(), writes<set_trims>(), require_manual_mode},
    {0x4F, reads<read_register_field<kUnknownRegister00Bit4>>(),
     writes<write_register_field<kUnknownRegister00Bit4, 1>>(), require_manual_mode},
};
}  // namespace

constinit const HidRequests kFrontEndRequests{kRequestTable, &kOpticalCoreRequests};
