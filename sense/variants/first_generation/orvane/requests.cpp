// The host's requests for testing the front end and for programming it directly.
#include "sense/variants/first_generation/optical/requests.h"

#include <algorithm>

#include "common/reader.h"
#include "kernel/drivers/peripherals/dev_pins.h"
#include "sense/front_ends/command_words.h"
#include "sense/front_ends/direct_requests.h"
#include "sense/optical/front_end.h"
#include "sense/optical/modes.h"
#include "sense/optical/settings.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/variants/first_generation/orvane/orvane_pri.h"
#include "sense/variants/first_generation/orvane/settings.h"

OpticalBoardInfo optical_board{.calibration_group = ~0u};

namespace {
constexpr u16 kWindowFunctionPort = 0xF1;
constexpr u32 kWindowFunctionWordCount = 256;

IoStatus require_direct_host_control() {
  return orvane_pri.is_direct ? IoStatus::ok : IoStatus::not_permitted;
}
IoStatus status_from_success(bool success) { return success ? IoStatus::ok : IoStatus::error; }

IoStatus set_direct_host_control(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  if (orvane_pri.is_direct == bool(on)) return IoStatus::ok;
  if (on) {
    discard_unfinished_requests(orvane_pri);
    orvane_pri.is_direct = true;
    orvane_pri.wake();  // its thread then disables the watchdog, since the host may stop the frames
    return IoStatus::ok;
  }
  if (orvane_pri.state() != OrvaneFrontEnd::kIdle) return IoStatus::error;
  ignore(orvane_pri_request_stop());  // the host's last start may still be waiting
  orvane_pri_defaults_load();
  ignore(orvane_pri.restore_window_function());
  optical_restart_modes();
  orvane_pri.is_direct = false;
  const IoStatus status = result_to_io_status(orvane_pri_apply());
  orvane_pri.wake();
  return status;
}

IoStatus apply_settings(const u8& one) {
  return one == 1 ? result_to_io_status(orvane_pri_apply()) : IoStatus::bad_argument;
}

u8 measuring_state() {
  constexpr u8 kNeither = 255;
  switch (orvane_pri.state()) {
    case OrvaneFrontEnd::kIdle: return 0;
    case OrvaneFrontEnd::kRunning: return 1;
    default: return kNeither;
  }
}
IoStatus enable_measuring(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  // The next frame clears `apply_pending`. An idle chip that is told to stop sends none, so the flag must not be set.
  if (on || orvane_pri.state() != OrvaneFrontEnd::kIdle) orvane_pri.apply_pending = true;
  const CommStatus status = on ? orvane_pri_request_start() : orvane_pri_request_stop();
  if (!status) orvane_pri.apply_pending = false;
  return result_to_io_status(status);
}

u16 period() { return static_cast<u16>(orvane_pri.registers.get(kOrvanePeriod) + 1); }
IoStatus set_frame_period(const u16& period) {
  if (static_cast<s16>(period) < 1) return IoStatus::bad_argument;
  return result_to_io_status(orvane_pri_period_set(period));
}

IoStatus read_window_function(Writer& answer) {
  static u16 words[kWindowFunctionWordCount];
  if (!orvane_pri.read_port(kWindowFunctionPort, words)) return IoStatus::error;
  answer.write(words);
  return IoStatus::ok;
}
IoStatus write_window_function(std::span<const u8> data) {
  constexpr std::size_t kBytes = kWindowFunctionWordCount * sizeof(u16);
  if (data.size() < kBytes || data.size() > kBytes + 1) return IoStatus::bad_argument;
  auto& batch = orvane_pri.batch;
  const LockGuard guard(batch.lock);
  if (batch.free_word_count() <= kWindowFunctionWordCount + 2) return IoStatus::error;
  batch.add(select_page_command(0));
  batch.add(static_cast<u16>(kWindowFunctionPort << 8 | kWriteToPort));
  std::memcpy(&batch.words[batch.count], data.data(), kBytes);
  batch.count += kWindowFunctionWordCount;
  return IoStatus::ok;
}

struct BytePair {
  u8 first, second;
};
template <auto getter>
u8 get(auto... arguments) {
  u8 value = 0;
  ignore(getter(arguments..., &value));
  return value;
}
BytePair monitoring() {
  return {orvane_pri.saturation.has_own_monitoring,
          static_cast<u8>(orvane_pri.registers.get(kOrvaneSaturationMonitoring))};
}
// The first byte is 1 if the host controls the monitoring for saturation instead of the firmware. The second byte then
// switches the monitoring on or off; it may be missing, which means off.
IoStatus override_saturation_monitoring(std::span<const u8> data) {
  BytePair wanted{};
  if (data.empty() || data.size() > sizeof wanted) return IoStatus::bad_argument;
  std::memcpy(&wanted, data.data(), data.size());
  if (wanted.first > 1 || wanted.second > 1) return IoStatus::bad_argument;
  orvane_pri.saturation.has_own_monitoring = wanted.first;
  if (wanted.first) orvane_pri.registers.set(kOrvaneSaturationMonitoring, wanted.second);
  return IoStatus::ok;
}

constexpr u32 kTestPin = 97;
IoStatus set_test_pin(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  return status_from_success(always_on_pins.configure(kTestPin, KSQ_PIN_OUTPUT, nullptr) == KSQ_ST_OK &&
                             always_on_pins.set_level(kTestPin, on) == KSQ_ST_OK);
}
IoStatus set_power(const u8& on) {
  return on > 1 ? IoStatus::ok : result_to_io_status(orvane_pri_power_set(on));
}

IoStatus read_patterns(Writer& answer) {
  answer.write(static_cast<u8>(kOrvanePatternCount));
  for (u32 pattern = 0; pattern < kOrvanePatternCount; ++pattern) {
    const u32 entries = orvane_pri.registers.get(kOrvanePatternLength, pattern) + 1u;
    answer.write(BytePair{static_cast<u8>(pattern), static_cast<u8>(entries)});
    for (u32 entry = 0; entry < entries; ++entry)
      answer.write(get<orvane_pri_pattern_slot_get>(pattern, entry));
  }
  return IoStatus::ok;
}
// If a value is invalid, those before it stay set.
IoStatus set_patterns(std::span<const u8> data) {
  constexpr u32 kMaxEntries = 9, kMaxBytes = 145;
  if (data.size() > kMaxBytes) return IoStatus::bad_argument;
  Reader bytes(std::as_bytes(data));
  if (bytes.remaining() < 4) return IoStatus::error;
  const u32 count = bytes.read<u8>();
  if (count > kOrvanePatternCount) return IoStatus::error;
  for (u32 i = 0; i < count; ++i) {
    if (bytes.remaining() < 2) return IoStatus::error;
    const u32 pattern = bytes.read<u8>(), entries = bytes.read<u8>();
    if (entries > kMaxEntries || bytes.remaining() < entries ||
        !orvane_pri_pattern_length_set(pattern, entries))
      return IoStatus::error;
    for (u32 entry = 0; entry < entries; ++entry)
      if (!orvane_pri_pattern_slot_set(pattern, entry, bytes.read<u8>())) return IoStatus::error;
  }
  return IoStatus::ok;
}

IoStatus sequence(Writer& answer) {
  const u32 length = orvane_pri.registers.get(kOrvaneSequenceLength) + 1u;
  answer.write(static_cast<u8>(length));
  for (u32 position = 0; position < length; ++position)
    answer.write(BytePair{static_cast<u8>(position), get<orvane_pri_seq_pattern_get>(position)});
  return IoStatus::ok;
}
IoStatus set_pattern_sequence(std::span<const u8> data) {
  constexpr u32 kMaxBytes = 65;
  if (data.size() > kMaxBytes) return IoStatus::bad_argument;
  Reader bytes(std::as_bytes(data));
  if (bytes.remaining() < 2) return IoStatus::error;
  const u32 length = bytes.read<u8>();
  if (!orvane_pri_seq_length_set(length)) return IoStatus::error;
  for (u32 i = 0; i < length; ++i) {
    if (bytes.remaining() < 2) return IoStatus::error;
    const u32 position = bytes.read<u8>(), pattern = bytes.read<u8>();
    if (!orvane_pri_seq_pattern_set(position, pattern)) return IoStatus::error;
  }
  return IoStatus::ok;
}

// Reads or writes a setting of several slots, as pairs of slot and value.
using SlotGetter = CommStatus(u32 slot, u32 which, u8* value);
using SlotSetter = CommStatus(u32 slot, u32 which, u32 value);
template <SlotGetter getter, u32 which>
IoStatus read_slots(Writer& answer) {
  for (u8 slot = 0; slot < kOrvaneSlotCount; ++slot) answer.write(BytePair{slot, get<getter>(slot, which)});
  return IoStatus::ok;
}
// If a pair is invalid, those before it stay set.
template <SlotSetter set, u32 which>
IoStatus set_slots(std::span<const u8> pairs) {
  if (pairs.size() > 2 * kOrvaneSlotCount) return IoStatus::bad_argument;
  if (pairs.size() < 2) return IoStatus::error;
  for (; pairs.size() >= 2; pairs = pairs.subspan(2))
    if (!set(pairs[0], which, pairs[1])) return IoStatus::error;
  return pairs.empty() ? IoStatus::ok : IoStatus::error;
}
template <SlotGetter getter, SlotSetter setter, u32 which = 0>
constexpr HidRequest per_slot_request(u8 id) {
  return {id, reads<read_slots<getter, which>>(), writes<set_slots<setter, which>>(),
          require_direct_host_control};
}
// Reads a field that occurs only once in each slot, so the second parameter is ignored. For fields that occur several
// times in a slot, this parameter selects one of them.
template <RegisterField field>
CommStatus read_slot_field(u32 slot, u32, u8* value) {
  *value = static_cast<u8>(orvane_pri.registers.get(field, slot));
  return CommStatus::ok;
}
template <RegisterField field>
CommStatus write_slot_field(u32 slot, u32, u32 value) {
  if (slot >= kOrvaneSlotCount || value >> field.width) return CommStatus::failed;
  orvane_pri.registers.set(field, value, slot);
  return CommStatus::ok;
}

IoStatus read_pattern_enable_flags(Writer& answer) {
  if (!orvane_pri.saturation.has_own_enables) return IoStatus::ok;
  for (u32 pattern = 0; pattern < kOrvanePatternCount; ++pattern) {
    answer.write(BytePair{static_cast<u8>(pattern),
                          static_cast<u8>(orvane_pri.registers.get(kOrvanePatternFlag, pattern))});
    for (u32 entry = 0; entry < kOrvaneEntriesPerPattern; ++entry)
      answer.write(get<orvane_pri_pattern_enable_get>(pattern, entry));
  }
  return IoStatus::ok;
}
struct PatternEnables {
  u8 pattern, flag, entries[kOrvaneEntriesPerPattern];
};
IoStatus set_pattern_enable_flags(const PatternEnables& request) {
  if (!orvane_pri.saturation.has_own_enables) return IoStatus::error;
  if (request.pattern >= kOrvanePatternCount || request.flag > 1) return IoStatus::bad_argument;
  orvane_pri.registers.set(kOrvanePatternFlag, request.flag, request.pattern);
  for (u32 entry = 0; entry < kOrvaneEntriesPerPattern; ++entry)
    if (!orvane_pri_pattern_enable_set(request.pattern, entry, request.entries[entry]))
      return IoStatus::error;
  return IoStatus::ok;
}

struct RegisterRange {
  u8 page, first;
  u16 count;
};
IoStatus write_registers(std::span<const u8> data) {
  constexpr u32 kPages = 7;
  static u16 values[kRegistersPerPage];
  RegisterRange range;
  if (!parse_register_values(data, range, values) || range.first + range.count >= kRegistersPerPage)
    return IoStatus::bad_argument;
  auto& batch = orvane_pri.batch;
  const LockGuard guard(batch.lock);
  if (!range.count || range.page >= kPages || batch.free_word_count() < burst_word_count(range.count) + 1)
    return IoStatus::error;
  batch.add(select_page_command(range.page));
  batch.count += build_register_write_commands(&batch.words[batch.count], range.first, {values, range.count});
  return IoStatus::ok;
}
IoStatus read_register_values(Writer& answer) {
  return answer_read_back_values(orvane_pri.read_back, answer);
}
IoStatus read_registers(const RegisterRange& range) {
  if (range.count > ReadBackBuffer::kMaxWords) return IoStatus::bad_argument;
  if (orvane_pri.batch.count || orvane_pri.apply_pending) return IoStatus::not_ready;
  return result_to_io_status(orvane_pri.read_back.append(range.count, [&](std::span<u16> to) {
    return orvane_pri_reg_read(to.data(), range.page, range.first, range.count);
  }));
}

// Requests for register fields that the firmware itself does not use.
template <RegisterField field>
u8 read_register_field() {
  return static_cast<u8>(orvane_pri.registers.get(field));
}
template <RegisterField field, u32 largest, IoStatus refusal = IoStatus::error>
IoStatus write_register_field(const u8& value) {
  if (value > largest) return refusal;
  orvane_pri.registers.set(field, value);
  return IoStatus::ok;
}
template <RegisterField first, RegisterField second>
BytePair read_register_fields() {
  return {read_register_field<first>(), read_register_field<second>()};
}
template <RegisterField first, RegisterField second, u32 largest, IoStatus refusal = IoStatus::error>
IoStatus write_register_fields(const BytePair& values) {
  if (values.first > 1 || values.second > largest) return refusal;
  orvane_pri.registers.set(first, values.first);
  orvane_pri.registers.set(second, values.second);
  return IoStatus::ok;
}
constexpr RegisterField k2C{0, 0x2C, 0, 2}, k59Bit2{0, 0x59, 2, 1}, k59Bits10{0, 0x59, 10, 2},
    k23Bit4{0, 0x23, 4, 1}, k23Bit3{0, 0x23, 3, 1}, k2DBit6{0, 0x2D, 6, 1}, k2DBit7{0, 0x2D, 7, 1},
    kRegisterEE{0, 0xEE, 0, 16};

IoStatus read_saturation_settings(Writer& answer) {
  const OrvaneSaturation& saturation = orvane_pri.saturation;
  answer.write(saturation.limits.window);
  answer.write(saturation.limits.limit);
  answer.write(static_cast<u8>(saturation.is_blocked));
  answer.write(static_cast<u8>(orvane_pri.registers.get(kOrvaneLockOut)));
  answer.write(saturation.saturated_frames());
  return IoStatus::ok;
}
IoStatus set_saturation_settings(std::span<const u8> data) {
  if (data.size() < 3 || data.size() > 5) return IoStatus::bad_argument;
  if (!orvane_pri.saturation.limits.set(data[0] | u32{data[1]} << 8, data[2])) return IoStatus::error;
  if (data.size() == 3) return IoStatus::ok;
  if (data[3] > 1) return IoStatus::error;
  orvane_pri.saturation.is_blocked = data[3];
  if (!data[3])
    orvane_pri.registers.set(kOrvaneLockOut, 1);
  else if (data.size() == 5)
    orvane_pri_lockout_mode_set(data[4]);
  return IoStatus::ok;
}

IoStatus inject_faults(const OrvaneFrontEnd::FaultInjections& faults) {
  OrvaneFrontEnd::FaultInjections& injections = orvane_pri.injections;
  if (injections.status12 || injections.saturation || injections.tag8) return IoStatus::error;
  injections = faults;
  return IoStatus::ok;
}

void clear_errors() {
  orvane_pri.reset_max_queued_frames();
  std::ranges::fill(orvane_pri.errors.log, SaturatingCounter());
}

constexpr HidRequest kRequestTable[] = {
    {0x30, reads(orvane_pri.is_direct), writes<set_direct_host_control>()},
    {0x31, {}, writes<apply_settings>(), require_direct_host_control},
    {0x32, reads<measuring_state>(), writes<enable_measuring>(), require_direct_host_control},
    {0x33, reads<period>(), writes<set_frame_period>(), require_direct_host_control},
    {0x42, reads<read_window_function>(), writes<write_window_function>(), require_direct_host_control},
    {0x48, reads<monitoring>(), writes<override_saturation_monitoring>()},
    {0x4B, reads<read_pin_levels<kTestPin>>(), writes<set_test_pin>(), require_direct_host_control},
    {0x50, reads<read_patterns>(), writes<set_patterns>(), require_direct_host_control},
    {0x51, reads<sequence>(), writes<set_pattern_sequence>(), require_direct_host_control},
    per_slot_request<orvane_pri_slot_byte_get, orvane_pri_slot_byte_set, 0>(0x52),
    per_slot_request<orvane_pri_slot_byte_get, orvane_pri_slot_byte_set, 1>(0x53),
    per_slot_request<read_slot_field<kOrvaneSlotMode>, write_slot_field<kOrvaneSlotMode>>(0x54),
    per_slot_request<orvane_pri_slot_flag_get, orvane_pri_slot_flag_set, 0>(0x55),
    per_slot_request<orvane_pri_slot_flag_get, orvane_pri_slot_flag_set, 1>(0x56),
    per_slot_request<read_slot_field<kOrvaneSlotBit>, write_slot_field<kOrvaneSlotBit>>(0x57),
    per_slot_request<orvane_pri_slot_field3_get, orvane_pri_slot_field3_set, 0>(0x58),
    per_slot_request<orvane_pri_slot_field3_get, orvane_pri_slot_field3_set, 1>(0x59),
    per_slot_request<orvane_pri_slot_field3_get, orvane_pri_slot_field3_set, 2>(0x5A),
    per_slot_request<orvane_pri_slot_field3_get, orvane_pri_slot_field3_set, 3>(0x5B),
    per_slot_request<orvane_pri_slot_pd_get, orvane_pri_slot_pd_set, 0>(0x5C),
    per_slot_request<orvane_pri_slot_pd_get, orvane_pri_slot_pd_set, 1>(0x5D),
    per_slot_request<orvane_pri_slot_pd_get, orvane_pri_slot_pd_set, 2>(0x5E),
    per_slot_request<orvane_pri_slot_pd_get, orvane_pri_slot_pd_set, 3>(0x5F),
    per_slot_request<orvane_pri_slot_type_get, orvane_pri_slot_type_set, 0>(0x60),
    per_slot_request<orvane_pri_slot_type_get, orvane_pri_slot_type_set, 1>(0x61),
    per_slot_request<read_slot_field<kOrvaneUnknownSlotBits10>, write_slot_field<kOrvaneUnknownSlotBits10>>(
        0x62),
    {0x63, reads(orvane_pri.saturation.has_own_enables),
     writes(orvane_pri.saturation.has_own_enables, 1, IoStatus::bad_argument)},
    {0x64, reads<read_pattern_enable_flags>(), writes<set_pattern_enable_flags>()},
    {0x65, {}, writes<write_registers>(), require_direct_host_control},
    {0x66, reads<read_register_values>(), writes<read_registers>(), require_direct_host_control},
    {0x67, reads<read_pin_levels<OrvaneChip::kPowerPin>>(), writes<set_power>()},
    {0x68, reads<read_register_field<k2C>>(), writes<write_register_field<k2C, 3>>(),
     require_direct_host_control},
    {0x69, reads<read_register_fields<k59Bit2, k59Bits10>>(),
     writes<write_register_fields<k59Bit2, k59Bits10, 2>>(), require_direct_host_control},
    {0x6A, reads<read_register_fields<k23Bit4, k23Bit3>>(),
     writes<write_register_fields<k23Bit4, k23Bit3, 1>>(), require_direct_host_control},
    {0x6B, reads(orvane_pri.sends_raw_frames),
     writes(orvane_pri.sends_raw_frames, 1, IoStatus::bad_argument)},
    {0x6C, reads(orvane_pri.errors.log), clears_if_confirmed<clear_errors>()},
    {0x6D, reads<read_register_fields<k2DBit6, k2DBit7>>(),
     writes<write_register_fields<k2DBit6, k2DBit7, 1, IoStatus::bad_argument>>()},
    {0x6E, reads<read_register_field<kRegisterEE>>(),
     writes<write_register_field<kRegisterEE, 15, IoStatus::bad_argument>>()},
    {0x6F, reads<read_saturation_settings>(), writes<set_saturation_settings>()},
    {0x70, {}, writes<inject_faults>()},
};
}  // namespace

constinit const HidRequests kFrontEndRequests{kRequestTable, &kOpticalCoreRequests};
