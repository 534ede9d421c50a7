// The host's device for the auxiliary front end: the host starts its stream, tunes it, and may program the chip
// directly.
#include <algorithm>

#include "sense/front_ends/direct_requests.h"
#include "sense/kelsund/requests.h"
#include "sense/kelsund/settings.h"
#include "sense/kelsund/thread.h"
#include "sense/platform/dock/tl_scm.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/startup.h"
#include "sense/platform/votes.h"
#include "sense/platform/watchdog.h"
#include "sense/variants/first_generation/orvane_aux/orvane_aux.h"

KelsundBoardInfo kelsund_board{.device_name = 0x2'8000, .board_revision = ~0u, .third_value = 3};

namespace {
FrontEndRegisters& registers = orvane_aux.registers;

// Values that the host stores in the device

u8 first_calibration[16], second_calibration[16];
HidPropertyStatus property_status{.missing = 3, .requested = 3, .invalid = 3, .pending = 3};
constexpr HidProperty kProperties[] = {
    property(0, "device-name", kelsund_board.device_name),
    property(1, "board-rev", kelsund_board.board_revision),
    property(2, nullptr, kelsund_board.third_value),
    calibration(0x8000, nullptr, first_calibration, 2, 2),
    calibration(0x8001, nullptr, second_calibration, 1, 1),
};

// Conditions for requests: the mode and state that the front end must have.

IoStatus require_idle() {
  return orvane_aux.state() == AuxiliaryFrontEnd::kIdle ? IoStatus::ok : IoStatus::error;
}
IoStatus require_direct_host_control() {
  return orvane_aux.is_direct ? IoStatus::ok : IoStatus::not_permitted;
}
IoStatus require_direct_mode_and_idle() {
  return require_direct_host_control() == IoStatus::ok ? require_idle() : IoStatus::not_permitted;
}

enum ClientMode : u8 { kOff, kUnknownMode, kStreamMode, kSingleMeasurementMode };
bool can_change_to_mode(u8 mode) {
  switch (orvane_aux.state()) {
    case AuxiliaryFrontEnd::kIdle: return mode != kUnknownMode;
    case AuxiliaryFrontEnd::kStreaming: return mode == kOff || mode == kStreamMode;
    case AuxiliaryFrontEnd::kSingleMeasurement: return mode == kOff || mode == kSingleMeasurementMode;
    default: return false;
  }
}
IoStatus set_mode(const u8& mode) {
  if (orvane_aux.is_direct) return IoStatus::not_permitted;
  if (mode > kSingleMeasurementMode || !can_change_to_mode(mode)) return IoStatus::unsupported;
  if (const auto answer = kelsund_mode.request(mode)) return *answer;
  if (mode) client_level_vote(kKelsundActivityLevelClient, ActivityLevel::high);
  constexpr u8 kKinds[] = {0, 0, 1, 2};
  ignore(orvane_aux_request(kKinds[mode]));
  return IoStatus::ok;
}
u8 mode() { return static_cast<u8>(kelsund_mode.current); }

IoStatus refuse_nonzero_byte_pair(std::span<const u8> data) {
  return data.size() == 2 && (data[0] || data[1]) ? IoStatus::unsupported : IoStatus::bad_argument;
}
template <u32 size>
std::array<u8, size> zeros() {
  return {};
}
template <u32 size>
IoStatus refuse_read(Writer& answer) {
  answer.write(zeros<size>());
  return IoStatus::unsupported;
}

// Handlers of the requests that change the stream's settings.

// Settings can only change while the chip is idle. In direct mode, the host uses other requests for them.
IoStatus require_changeable_settings() {
  if (orvane_aux.state() != AuxiliaryFrontEnd::kIdle) return IoStatus::not_permitted;
  return orvane_aux.is_direct ? IoStatus::bad_argument : IoStatus::ok;
}
IoStatus flush_settings() { return !orvane_aux_flush() ? IoStatus::bad_argument : IoStatus::ok; }

struct BytePair {
  u8 first, second;
};
IoStatus change_step_settings(const BytePair& step) {
  if (orvane_aux.is_direct) return IoStatus::bad_argument;
  return comm_status_to_hid_status(orvane_aux_mode_set(step.first, step.second));
}
IoStatus select_measurement_source(const u8& source) {
  if (source > 3) return IoStatus::bad_argument;
  orvane_aux.selection = source;
  registers.set(kFirstAuxMeasurement.selection, source);
  registers.set(kSecondAuxMeasurement.selection, source);
  return flush_settings();
}
u8 rate() { return static_cast<u8>(orvane_aux.rate + 1); }
IoStatus set_rate(const u8& number) {
  if (!number || number > std::size(kAuxSampleRateSettings)) return IoStatus::bad_argument;
  orvane_aux.rate = static_cast<u8>(number - 1);
  const AuxSampleRateSettings& rate = kAuxSampleRateSettings[number - 1];
  for (const AuxMeasurement& measurement : {kFirstAuxMeasurement, kSecondAuxMeasurement}) {
    registers.set(measurement.filter, rate.filter);
    registers.set(measurement.shift, rate.shift);
  }
  registers.set(kAuxSamplePeriod, rate.period);
  return flush_settings();
}

// Requests with which the host drives the chip directly

// The registers from before the host's direct control.
u16 usual_settings[kAuxRegisters.size()];
IoStatus set_direct_host_control(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  if (orvane_aux.is_direct == bool(on)) return IoStatus::ok;
  if (on) {
    orvane_aux.read_back.pop_values();  // an earlier host can have given up before it has fetched them
    std::ranges::copy(registers.values(), usual_settings);
    orvane_aux.is_direct = true;
    orvane_aux.wake();  // lets its thread disable the watchdog
    return IoStatus::ok;
  }
  if (orvane_aux.state() != AuxiliaryFrontEnd::kIdle) return IoStatus::error;
  orvane_aux.is_direct = false;
  kelsund_mode_reset();
  // The host may have changed the registers, also directly on the chip, or the chip may have restarted.
  registers.restore(usual_settings);
  registers.set(kAuxRunMode, kAuxStopped);
  registers.mark_all_changed();
  ignore(orvane_aux_flush());
  return IoStatus::ok;
}
IoStatus change_step_settings_in_direct_mode(const BytePair& step) {
  constexpr u8 kMaxValue = 31;
  if (step.first > kAuxDisableSteps || step.second > kMaxValue) return IoStatus::error;
  return result_to_io_status(orvane_aux_mode_set(step.first, step.second));
}
u8 measuring_state() {
  switch (orvane_aux.state()) {
    case AuxiliaryFrontEnd::kIdle: return 0;
    case AuxiliaryFrontEnd::kStartingStream:
    case AuxiliaryFrontEnd::kStreaming: return 1;
    case AuxiliaryFrontEnd::kSingleMeasurement: return 2;
    default: return 255;
  }
}
IoStatus enable_measuring(const u8& kind) {
  if (kind > 2) return IoStatus::bad_argument;
  const CommStatus status = orvane_aux_request(kind);
  return status == CommStatus::not_ready ? IoStatus::not_ready : result_to_io_status(status);
}

IoStatus set_power(const u8& on) {
  return on > 1 ? IoStatus::bad_argument : result_to_io_status(orvane_aux_power_set(on));
}

struct RegisterRange {
  u8 page, first;
  u16 count;
};
IoStatus write_registers(std::span<const u8> data) {
  static u16 values[kRegistersPerPage];
  RegisterRange range;
  if (!parse_register_values(data, range, values) || range.page > 1 ||
      u32{range.first} + range.count > kRegistersPerPage)
    return IoStatus::bad_argument;
  return result_to_io_status(orvane_aux_block_write(range.page, range.first, values, range.count));
}

IoStatus read_register_values(Writer& answer) {
  return answer_read_back_values(orvane_aux.read_back, answer);
}
IoStatus read_registers(const RegisterRange& range) {
  if (range.page > 1 || u32{range.first} + range.count > kRegistersPerPage) return IoStatus::bad_argument;
  return result_to_io_status(orvane_aux.read_back.append(range.count, [&](std::span<u16> to) {
    return orvane_aux_reg_read(range.page, to.data(), range.first, range.count);
  }));
}
CommStatus orvane_aux_reg_read_append(u32 port, u32 count) {
  return orvane_aux.read_back.append(count,
                                     [=](std::span<u16> to) { return orvane_aux.read_port(port, to); });
}
IoStatus read_port(const RegisterRange& range) {
  if (range.page > 1 || range.count > kRegistersPerPage) return IoStatus::bad_argument;
  return result_to_io_status(orvane_aux_reg_read_append(range.first, range.count));
}

IoStatus coefficients(Writer& answer) {
  static u16 words[kAuxCoefficientCount];
  if (orvane_aux.state() != AuxiliaryFrontEnd::kIdle || !orvane_aux.read_port(kAuxCoefficientPort, words))
    return IoStatus::error;
  answer.write(words);
  return IoStatus::ok;
}
struct Coefficients {
  u16 words[kAuxCoefficientCount];
};
IoStatus set_coefficients(const Coefficients& request) {
  std::ranges::copy(request.words, orvane_aux.coefficients.begin());
  ignore(orvane_aux_coeff_upload());
  return IoStatus::ok;
}

// read_register_field_from_chip() reads a field of a register from the chip, read_stored_register_field() returns the
// value that was set last.
IoStatus read_register_word(const RegisterField& field, u16& word) {
  if (orvane_aux.state() == AuxiliaryFrontEnd::kOff) return IoStatus::not_ready;
  return result_to_io_status(orvane_aux_reg_read(field.page, &word, field.address, 1));
}
constexpr u8 extract_field(u16 word, const RegisterField& field) {
  return static_cast<u8>(word >> field.first & ((1 << field.width) - 1));
}
template <RegisterField field>
IoStatus read_register_field_from_chip(Writer& answer) {
  u16 word;
  const IoStatus status = read_register_word(field, word);
  if (status == IoStatus::ok) answer.write(extract_field(word, field));
  return status;
}
template <RegisterField field>
u8 read_stored_register_field() {
  return static_cast<u8>(registers.get(field));
}
template <RegisterField field, u32 largest, u32 missing = ~0u>
IoStatus write_register_field_to_chip(const u8& value) {
  if (value > largest || value == missing) return IoStatus::bad_argument;
  return result_to_io_status(orvane_aux.write_register_field_to_chip(field, value));
}
IoStatus set_run_bit(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  registers.set(kAuxRunBit, on);  // written with the next changes
  return IoStatus::ok;
}

IoStatus read_reference_field(Writer& answer) {
  constexpr u8 kNone = 2;
  u16 word;
  const IoStatus status = read_register_word(kAuxReference, word);
  if (status == IoStatus::ok) answer.write(word & 1 ? static_cast<u8>(word >> 1 & 1) : kNone);
  return status;
}
IoStatus set_reference(const u8& which) {
  if (which > 2) return IoStatus::bad_argument;
  return result_to_io_status(
      orvane_aux.write_register_field_to_chip(kAuxReference, which == 2 ? 0 : which << 1 | 1u));
}

struct MeasurementSettings {
  u8 selection, value3, filter, shift;

  bool is_valid() const { return selection <= 3 && value3 <= 7 && filter <= 8 && shift >= 1 && shift <= 6; }
};
#pragma pack(push, 1)
struct TimedMeasurementSettings : MeasurementSettings {
  u16 period;
};
#pragma pack(pop)
void apply_measurement_settings(const AuxMeasurement& measurement, const MeasurementSettings& settings) {
  registers.set(measurement.selection, settings.selection);
  registers.set(measurement.value3, settings.value3);
  registers.set(measurement.filter, settings.filter);
  registers.set(measurement.shift, settings.shift);
}
IoStatus read_first_measurement(Writer& answer) {
  u16 words[3];
  if (orvane_aux.state() == AuxiliaryFrontEnd::kOff) return IoStatus::not_ready;
  if (!orvane_aux_reg_read(0, words, kFirstAuxMeasurement.value3.address, std::size(words)))
    return IoStatus::error;
  answer.write(MeasurementSettings{extract_field(words[0], kFirstAuxMeasurement.selection),
                                   extract_field(words[0], kFirstAuxMeasurement.value3),
                                   extract_field(words[0], kFirstAuxMeasurement.filter),
                                   extract_field(words[2], kFirstAuxMeasurement.shift)});
  return IoStatus::ok;
}
IoStatus set_first_measurement(const MeasurementSettings& settings) {
  if (!settings.is_valid()) return IoStatus::bad_argument;
  apply_measurement_settings(kFirstAuxMeasurement, settings);
  return result_to_io_status(orvane_aux_flush());
}
TimedMeasurementSettings second_measurement_settings() {
  return {{read_stored_register_field<kSecondAuxMeasurement.selection>(),
           read_stored_register_field<kSecondAuxMeasurement.value3>(),
           read_stored_register_field<kSecondAuxMeasurement.filter>(),
           read_stored_register_field<kSecondAuxMeasurement.shift>()},
          registers.get(kAuxSamplePeriod)};
}
IoStatus set_second_measurement(const TimedMeasurementSettings& settings) {
  if (!settings.is_valid()) return IoStatus::bad_argument;
  apply_measurement_settings(kSecondAuxMeasurement, settings);
  registers.set(kAuxSamplePeriod, settings.period);
  return result_to_io_status(orvane_aux_flush());
}
u16 gain() {
  const u32 filter = registers.get(kFirstAuxMeasurement.filter),
            shift = registers.get(kFirstAuxMeasurement.shift);
  u32 sum = 128;
  if (filter == 1) sum = 134;
  if (filter > 1) sum = 128 << (filter - 1) & 0xFF80;
  return static_cast<u16>(sum >> shift);
}
u16 period() { return registers.get(kAuxSamplePeriod); }

void clear_errors() {
  orvane_aux.reset_max_queued_frames();
  std::ranges::fill(orvane_aux.errors.log, SaturatingCounter());
}

constexpr HidRequest kRequestTable[] = {
    {0x00, reads<mode>(), writes<set_mode>()},
    {0x01, reads<refuse_read<2>>(), writes<refuse_unsupported<4>>(), nullptr, kFullLengthForRefusedGet},
    {0x02, reads<zeros<1>>(), writes<refuse_unsupported<1, 1>>()},
    {0x03, reads<zeros<1>>(), writes<refuse_unsupported<1, 1>>()},
    {0x04, reads<refuse_read<1>>(), writes<refuse_unsupported<1>>(), nullptr, kFullLengthForRefusedGet},
    {0x07, reads<zeros<1>>(), writes<refuse_unsupported<1, 1>>()},
    {0x08, reads<zeros<2>>(), writes<refuse_nonzero_byte_pair>()},
    {0x09, reads<zeros<1>>(), writes<refuse_unsupported<1>>()},
    {0x0A, {}, writes<change_step_settings>()},
    {0x0B, reads(orvane_aux.selection), writes<select_measurement_source>(), require_changeable_settings},
    {0x0C, reads<rate>(), writes<set_rate>(), require_changeable_settings},
    {0x30, reads(orvane_aux.is_direct), writes<set_direct_host_control>()},
    {0x33, {}, writes<change_step_settings_in_direct_mode>(), require_direct_host_control},
    {0x49, reads<read_pin_levels<AuxiliaryFrontEnd::kPowerPin>>(), writes<set_power>()},
    {0x4D, reads(orvane_aux.errors.log), clears_if_confirmed<clear_errors>()},
    {0x50, {}, writes<write_registers>(), require_direct_host_control},
    {0x51, reads<read_register_values>(), writes<read_registers>(), require_direct_host_control},
    {0x52, reads<measuring_state>(), writes<enable_measuring>(), require_direct_host_control},
    {0x53, reads<read_register_field_from_chip<kAuxRange>>(),
     writes<write_register_field_to_chip<kAuxRange, 7, 3>>(), require_direct_mode_and_idle},
    {0x54, reads<read_reference_field>(), writes<set_reference>(), require_direct_mode_and_idle},
    {0x55, reads<read_stored_register_field<kAuxInput>>(),
     writes<write_register_field_to_chip<kAuxInput, 3>>(), require_direct_mode_and_idle},
    {0x56, reads<read_first_measurement>(), writes<set_first_measurement>(), require_direct_mode_and_idle},
    {0x57, reads<second_measurement_settings>(), writes<set_second_measurement>(),
     require_direct_mode_and_idle},
    {0x58, reads<gain>()},
    {0x59, reads<period>()},
    {0x5A, reads<read_register_field_from_chip<kAuxRegister28Bit8>>(),
     writes<write_register_field_to_chip<kAuxRegister28Bit8, 1>>(), require_direct_mode_and_idle},
    {0x5B, reads<read_stored_register_field<kAuxRegister2BBit0>>(),
     writes<write_register_field_to_chip<kAuxRegister2BBit0, 1>>(), require_direct_mode_and_idle},
    {0x5C, reads<coefficients>(), writes<set_coefficients>(), require_idle},
    {0x61, reads<read_register_values>(), writes<read_port>(), require_direct_host_control},
    {0x62, reads<read_stored_register_field<kAuxRunBit>>(), writes<set_run_bit>(),
     require_direct_mode_and_idle},
    {0xA0, reads(property_status)},
};

constexpr auto kReportDescriptor = report_descriptor(0x0A, 0x10, {{0x34, 251}, {0x35, 470}, {0x42, 478}});
static_assert(kReportDescriptor.size() == 45);

void kelsund_trigger() { orvane_aux.switch_on(); }
void kelsund_sample_process() { orvane_aux.handle_next_event(); }
void orvane_aux_wdg_expired(u32) { orvane_aux.on_watchdog_timeout(); }

constexpr hid_device kDevice{.requests = {kRequestTable, &kKelsundRequests},
                             .reports = kReportDescriptor,
                             .properties = {kProperties, &property_status},
                             .trigger = kelsund_trigger};

bool start() {
  comm_stats_add(kKelsund, comm_failed_reports[kKelsund]);
  comm_stats_add(kKelsund, orvane_aux.errors.statistics);
  constexpr wdg_config kWatchdog{.limit = 20, .expired = orvane_aux_wdg_expired, .name = "orv_aux"};
  return sequencer.table && orvane_aux.start(wdg_register(&kWatchdog)) &&
         kelsund_start_thread(kelsund_sample_process) && comm_iface_register(kKelsund, &kDevice) == 0;
}
}  // namespace

REGISTER_START(kelsund, start);
