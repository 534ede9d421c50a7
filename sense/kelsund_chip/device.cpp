// The host's interface to the kelsund chip behind the second sensing coprocessor.
#include <cstring>
#include <utility>

#include "sense/front_ends/direct_requests.h"
#include "sense/kelsund/requests.h"
#include "sense/kelsund/settings.h"
#include "sense/kelsund_chip/control.h"
#include "sense/kelsund_chip/errors.h"
#include "sense/kelsund_chip/lines.h"
#include "sense/kelsund_chip/link.h"
#include "sense/kelsund_chip/registers.h"
#include "sense/kelsund_chip/stream.h"
#include "sense/kelsund_chip/sync_clock.h"
#include "sense/platform/dock/tl_scm.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/startup.h"
#include "sense/platform/timebase.h"
#include "sense/platform/votes.h"

KelsundBoardInfo kelsund_board{.device_name = 0x2'8000, .board_revision = ~0u, .third_value = 2};

namespace {
// Properties that the host sets

u8 scale_calibration[16], trim_calibration[16];
HidPropertyStatus property_status;
constexpr HidProperty kProperties[] = {
    property(0, "device-name", kelsund_board.device_name),
    property(1, "board-rev", kelsund_board.board_revision),
    property(2, nullptr, kelsund_board.third_value),
    calibration(0x8000, "cal-QzMF", scale_calibration, 2, 2),
    calibration(0x8001, "cal-QzHC", trim_calibration, 1, 1),
};
constexpr HidProperties kAllProperties{kProperties, &property_status};

u32 kelsund_property_set(u16 id, comm_iovec* value) {
  constexpr u16 kScale = 0x8000, kTrim = 0x8001;
  if (kAllProperties.set(id, {static_cast<const u8*>(value->bytes), value->length}) != IoStatus::ok)
    return kHidFailed;
  if (id == kScale) {
    std::memcpy(&kelsund_scale.offset, &scale_calibration[4], sizeof kelsund_scale.offset);
    kelsund_scale.factor = scale_calibration[8];
    kelsund_scale.is_known = true;
  }
  if (id == kTrim) {
    const u8* const from = &trim_calibration[4];
    const LockGuard guard(kls_lock);
    kelsund_trim = {true, from[0], from[1], from[2], from[3], from[4]};
    kls_apply_calibration();
  }
  return kHidDone;
}
u32 kelsund_property_get(u16 id, comm_iovec* value) {
  const HidProperty* const found = kAllProperties.find(id);
  if (!found) return kHidFailed;
  *value = {found->place, found->size};
  return kHidDone;
}

// Requests that start and stop the stream.

IoStatus require_manual_mode() { return kelsund_is_manual ? IoStatus::ok : IoStatus::not_permitted; }

u8 mode() { return static_cast<u8>(kelsund_mode.current); }
IoStatus set_mode(const u8& mode) {
  constexpr u8 kOff = 0, kStream = 2;
  if (kelsund_is_manual) return IoStatus::not_permitted;
  const bool is_steady =
      kls_state == kKelsundReady || kls_state == kKelsundStreaming || kls_state == kKelsundRunning;
  if ((mode != kOff && mode != kStream) || !is_steady) return IoStatus::unsupported;
  if (const auto answer = kelsund_mode.request(mode)) return *answer;
  if (mode == kStream) {
    client_level_vote(kKelsundActivityLevelClient, ActivityLevel::high);
    ignore(kls_start(true));
  } else if (kls_state == kKelsundRunning) {
    kls_state = kKelsundStopping;
  }
  return IoStatus::ok;
}

IoStatus set_manual_mode(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  if (kelsund_is_manual == bool(on)) return IoStatus::ok;
  if (on) {
    kls_read_back.pop_values();  // an earlier host can have given up before it has fetched them
    kls_store_settings();
    kelsund_is_manual = true;
    if (kls_state >= kKelsundReady) kls_wdg_set(0);
    return result_to_io_status(kls_link_enable(true));
  }
  if (kls_state != kKelsundReady) return IoStatus::error;
  kelsund_is_manual = false;
  kelsund_mode_reset();
  kls_restore_settings();
  kls_registers.set(kKelsundRunBit, 0);
  kls_apply_calibration();  // it may have arrived meanwhile
  // The host may have written other values directly to the chip. If its link is off, it cannot be reached now.
  if (kls_link_is_enabled()) kls_registers.mark_all_changed();
  ignore(kls_shadow_flush());
  return result_to_io_status(kls_link_enable(kelsund_holds_link));
}

IoStatus keep_link_on(const u8& on) {
  if (kelsund_is_manual) return IoStatus::bad_argument;
  if (std::exchange(kelsund_holds_link, on != 0) == (on != 0)) return IoStatus::ok;
  if (on) return comm_status_to_hid_status(kls_link_enable(true));
  kls_stream_update();
  return IoStatus::ok;
}

// The host can mark two periods of time, `first` and `second`, during a measurement. The entries of a marked period
// carry a flag. Lengths are in 1/2048 s; 0: the period lasts until the host ends it.

struct HostMarkedPeriodsRequest {
  u8 first, second, first_length, second_length;
};
struct HostMarkedPeriodFlags {
  u8 first, second;
};
union HostMarkedPeriodsRegister {
  u32 word = 0;
  Field32<0, 4> second_length;
  Field32<8, 12> first_length;
  Bit32<13> second;
  Bit32<14> first;
};
HostMarkedPeriodFlags kls_get_reg0f_flags() {
  u16 word = 0;
  // If the chip does not answer, uses the firmware's copy of the register, with which the chip will be configured.
  if (kls_state >= kKelsundStreaming && !kls_reg_read(&word, kKelsundHostMarkedPeriods.address, 1))
    word = kls_registers.get(kKelsundHostMarkedPeriods);
  const HostMarkedPeriodsRegister marks{word};
  return {static_cast<u8>(+marks.first), static_cast<u8>(+marks.second)};
}
CommStatus kls_set_reg0f(const HostMarkedPeriodsRequest& periods) {
  constexpr u32 kKept = 0x80E0;
  if (kls_state < kKelsundStreaming) return CommStatus::wrong_state;
  HostMarkedPeriodsRegister marks{kls_registers.get(kKelsundHostMarkedPeriods) & kKept};
  marks.first = periods.first != 0;
  marks.second = periods.second != 0;
  marks.first_length = periods.first_length;
  marks.second_length = periods.second_length;
  ignore(kls_reg_write(kKelsundHostMarkedPeriods, marks.word));
  return CommStatus::ok;
}
constexpr u8 kMaxHostMarkedPeriodLength = 31;
IoStatus mark_measurement_periods(const HostMarkedPeriodsRequest& marks) {
  const auto [first, second, first_length, second_length] = marks;
  if (first_length > kMaxHostMarkedPeriodLength || second_length > kMaxHostMarkedPeriodLength ||
      (!first && first_length) || (!second && second_length))
    return IoStatus::bad_argument;
  if ((first_length && kelsund_host_marked_periods[0].is_open()) ||
      (second_length && kelsund_host_marked_periods[1].is_open()))
    return IoStatus::not_ready;
  if (kelsund_is_manual) return IoStatus::bad_argument;
  if (kls_state != kKelsundRunning) return IoStatus::not_ready;
  if (const CommStatus result = kls_set_reg0f(marks); !result) return comm_status_to_hid_status(result);
  const u64 now = timebase_now_32k();
  kelsund_host_marked_periods[0].set_marked(first, first_length, now);
  kelsund_host_marked_periods[1].set_marked(second, second_length, now);
  return IoStatus::ok;
}
IoStatus mark_measurement_periods_manually(const HostMarkedPeriodsRequest& marks) {
  if (marks.first > 1 || marks.second > 1 || marks.first_length > kMaxHostMarkedPeriodLength ||
      marks.second_length > kMaxHostMarkedPeriodLength)
    return IoStatus::error;
  return result_to_io_status(kls_set_reg0f(marks));
}

// Requests about the chip's control lines, and about the clock that synchronises other measurements with this chip.

u8 level_of_run_line_2() { return kls_line_get(kKelsundRunLine2); }
IoStatus set_run_line_2(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  if (kelsund_is_manual || kls_line_is_held[kKelsundRunLine2]) return IoStatus::ok;
  return comm_status_to_hid_status(kls_line_drive(kKelsundRunLine2, on));
}
struct ControlLineOverride {
  u8 line, holds, level;
};
IoStatus override_control_line(const ControlLineOverride& request) {
  const auto [line, holds, level] = request;
  if (line >= kKelsundLineCount || holds > 1 || level > 1) return IoStatus::error;
  kls_line_is_held[line] = holds;
  return holds ? result_to_io_status(kls_line_drive(static_cast<KelsundLine>(line), level)) : IoStatus::ok;
}
constexpr u32 kResetPin = 44;
IoStatus hold_in_reset(const u8& on) {
  return on > 1 ? IoStatus::bad_argument : result_to_io_status(kls_gpio44_set(on));
}

IoStatus enable_sync_clock(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  kls_clock_enable(on);
  kelsund_settings.shares_clock = on;
  return IoStatus::ok;
}
u16 sync_period = kDefaultSyncPeriod;
IoStatus set_sync_period(const u16& period) {
  if (!period || !kls_clock_set_period(period)) return IoStatus::bad_argument;
  sync_period = period;
  return IoStatus::ok;
}

// Requests with which the host controls the chip directly.

IoStatus refuse_to_read_measurement_range(Writer& answer) {
  answer.write(u8{0});
  return IoStatus::bad_argument;
}
IoStatus set_measurement_range(const u8& range) {
  constexpr u8 kMaxValue = 4;
  if (!kls_is_active() || range > kMaxValue) return IoStatus::bad_argument;
  if (!kelsund_is_manual) ignore(kls_reg_write(kKelsundMeasurementRange, range));
  return IoStatus::ok;
}

u8 running_state_code() {
  constexpr u8 kCodes[] = {0xFF, 0xFF, 0, 0, 0, 0, 0xFF, 0xFF, 1};
  return kCodes[kls_state];
}
IoStatus run(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  if (on) return result_to_io_status(kls_enter_run());
  if (kls_state < kKelsundStreaming) return IoStatus::error;
  if (kls_state == kKelsundRunning) kls_state = kKelsundPausing;
  return IoStatus::ok;
}
u8 streaming_state() {
  constexpr u8 kCodes[] = {0xFF, 0xFF, 0, 0xFF, 0xFF, 1, 1, 1, 1};
  return kCodes[kls_state];
}
IoStatus stream(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  return result_to_io_status(on ? kls_start(false) : kls_stop());
}

u8 channels() {
  u32 bits = 0;
  for (u32 channel = 0; channel < kKelsundChannels.width; ++channel) {
    const bool is_off = kls_registers.get(kelsund_channel_disable(channel));
    bits |= (is_off ? kls_state >= kKelsundStreaming : kls_registers.get(kKelsundChannels) >> channel & 1)
            << channel;
  }
  return static_cast<u8>(bits);
}
struct ChannelSetting {
  u8 channel, on, level;
};
IoStatus set_channel(const ChannelSetting& setting) {
  const auto [channel, on, level] = setting;
  if (channel >= kKelsundChannels.width || on > 1 || level > 1) return IoStatus::bad_argument;
  const u32 bit = 1u << channel, others = kls_registers.get(kKelsundChannels) & ~bit;
  ignore(kls_reg_write(kelsund_channel_disable(channel), !on));
  ignore(kls_reg_write(kKelsundChannels, on && level ? others | bit : others));
  if (channel == 1) ignore(kls_reg_write(kKelsundChannelPair, on ? 3 : 0));
  return IoStatus::ok;
}

#pragma pack(push, 1)
struct RegisterRange {
  u8 first;
  u16 count;
};
#pragma pack(pop)
IoStatus write_registers(std::span<const u8> data) {
  static u16 values[kRegistersPerPage];
  RegisterRange range;
  if (!parse_register_values(data, range, values) || u32{range.first} + range.count > kRegistersPerPage)
    return IoStatus::bad_argument;
  return result_to_io_status(kls_block_write(range.first, values, range.count));
}
IoStatus read_register_values(Writer& answer) { return answer_read_back_values(kls_read_back, answer); }
IoStatus read_registers(const RegisterRange& range) {
  if (range.count > kRegistersPerPage) return IoStatus::bad_argument;
  return result_to_io_status(kls_read_back.append(
      range.count, [&](std::span<u16> to) { return kls_reg_read(to.data(), range.first, range.count); }));
}

IoStatus refuse_writing(std::span<const u8>) { return IoStatus::bad_argument; }
constexpr u8 kZeroAnswer = 0;

constexpr HidRequest kRequestTable[] = {
    {0x00, reads<mode>(), writes<set_mode>()},
    {0x01, reads<kls_get_reg0f_flags>(), writes<mark_measurement_periods>()},
    {0x02, reads<level_of_run_line_2>(), writes<set_run_line_2>()},
    {0x03, reads(kZeroAnswer), writes<refuse_writing>()},
    {0x04, reads<refuse_to_read_measurement_range>(), writes<set_measurement_range>(), nullptr,
     kFullLengthForRefusedGet},
    {0x07, reads(kelsund_settings.shares_clock), writes<enable_sync_clock>()},
    {0x08, reads(sync_period), writes<set_sync_period>()},
    {0x09, reads(kelsund_holds_link), writes<keep_link_on>()},
    {0x0A, {}, writes<refuse_unsupported<2>>()},
    {0x0B, reads(kZeroAnswer), writes<refuse_unsupported<1>>()},
    {0x0C, reads(kZeroAnswer), writes<refuse_unsupported<1>>()},
    {0x30, reads(kelsund_is_manual), writes<set_manual_mode>()},
    {0x32, reads<running_state_code>(), writes<run>(), require_manual_mode},
    {0x33, reads<kls_get_reg0f_flags>(), writes<mark_measurement_periods_manually>(), require_manual_mode},
    {0x34, reads<streaming_state>(), writes<stream>(), require_manual_mode},
    {0x35, reads<channels>(), writes<set_channel>(), require_manual_mode},
    {0x40, {}, writes<write_registers>(), require_manual_mode},
    {0x41, reads<read_register_values>(), writes<read_registers>(), require_manual_mode},
    {0x49, reads<read_pin_levels<kResetPin>>(), writes<hold_in_reset>()},
    {0x4A, {}, writes<override_control_line>()},
    {0x4D, reads(kelsund_errors), clears_if_confirmed<kelsund_clear_errors>()},
    {0xA0, reads(property_status)},
};

constexpr HidRequests kRequests{kRequestTable, &kKelsundRequests};
u32 answer_request_with_lock(std::span<u8> message, u32 length) {
  const LockGuard guard(kls_lock);
  return answer_hid_request(kRequests, message, length);
}

constexpr auto kReportDescriptor = report_descriptor(0x0A, 0x10, {{0x32, 141}, {0x33, 342}, {0x41, 310}});
static_assert(kReportDescriptor.size() == 45);

// Called when the host starts the device. Until then, the chip is held in reset.
void kelsund_properties_apply() {
  static bool is_applied;
  const LockGuard guard(kls_lock);
  if (std::exchange(is_applied, true)) return;
  kls_stream_update();
  ignore(kls_gpio44_set(true));
}

constexpr hid_device kDevice{.requests = {.rows = {}, .otherwise = answer_request_with_lock},
                             .reports = kReportDescriptor,
                             .properties = {kProperties, &property_status},
                             .write_data = kelsund_property_set,
                             .read_data = kelsund_property_get,
                             .trigger = kelsund_properties_apply};

bool start() {
  comm_stats_add(kKelsund, comm_failed_reports[kKelsund]);
  comm_stats_add(kKelsund, kelsund_statistics);
  return kls_stream_start() && comm_iface_register(kKelsund, &kDevice) == 0;
}
}  // namespace

REGISTER_START(kelsund, start);
