#include "sense/touch/raw/device/requests.h"

#include <algorithm>
#include <cstring>

#include "kernel/time/timer.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/touch/device/controller.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/device/log.h"
#include "sense/touch/device/setting_requests.h"
#include "sense/touch/device/traces.h"
#include "sense/touch/raw/device/capture.h"
#include "sense/touch/raw/device/configuration.h"
#include "sense/touch/raw/device/controller_mode.h"
#include "sense/touch/raw/device/frames.h"
#include "sense/touch/raw/device/image_area.h"
#include "sense/touch/raw/device/readout.h"
#include "sense/touch/raw/device/state.h"

namespace {
IoStatus set_numbered_setting(std::span<const u8> data) {
  const NumberedSettingRequest setting = parse_numbered_setting_request(data);
  if (setting.has_number(NumberedSettingRequest::kImageRemapSetting))
    return stage_setting<&PendingSettings::remap>(setting.value);
  if (!setting.has_number(NumberedSettingRequest::kModeWordFlagSetting)) return IoStatus::not_permitted;
  mode_word_flag = setting.value != 0;
  ignore(KSQ_semaphore_signal(&tulvo_settings_sem));
  return IoStatus::ok;
}

// Sets images that replace the measured ones.
IoStatus set_test_images(std::span<const u8> data) {
  constexpr u8 kLoad = 0x81;
  constexpr u32 kTestMode = 8;
  if (data.size() != 1 && data.size() != 1 + sizeof test_images.values) return IoStatus::bad_argument;
  if (data[0] == kLoad) {
    std::memcpy(test_images.values, data.data() + 1, data.size() - 1);
    return IoStatus::ok;
  }
  if (data[0] > 1) return IoStatus::error;
  test_images.are_used = data[0];
  const bool is_written = tulvo_mode_write(data[0], data[0] ? kTestMode : 0);
  return is_written ? IoStatus::ok : IoStatus::error;
}

TouchKindAnswer read_estimated_touch_kind() {
  return touch_kind_answer(touch_state.contacts().screening.estimate);
}

IoStatus request_new_baseline(const u8&) {
  touch_state.images.request_new_baseline();
  ControllerRequest request;
  request.set(0xA3, u32{2});
  return request.status;
}

u8 data_select;
template <typename T>
IoStatus write_table(Writer& answer, const T& table) {
  answer.write_as_much_as_fits(&table, sizeof table);
  return IoStatus::ok;
}
IoStatus read_selected_data(Writer& answer) {
  enum DataSelector : u8 { kImageArea, kCommonModePattern, kResponseTable, kExtendedResponseTable };
  const bool has_node_mode =
      controller_data_mode == kReferenceDataMode || controller_data_mode == kPositionDataMode;
  if (data_select == kImageArea) {
    if (controller_data_mode < kChannelDataMode || controller_data_mode > kLastNodeDataMode)
      return IoStatus::not_permitted;
    const auto area = tulvo_param_area(controller_data_mode);
    answer.write_as_much_as_fits(area.data(), area.size());
    return IoStatus::ok;
  }
  if (data_select == kCommonModePattern && controller_data_mode == kReferenceDataMode)
    return write_table(answer, common_mode_pattern(touch_state.grid.rows));
  if (data_select == kResponseTable && has_node_mode)
    return write_table(answer, touch_state.parameters.response);
  if (data_select == kExtendedResponseTable && has_node_mode)
    return write_table(answer, touch_state.parameters.extended_response);
  return IoStatus::not_permitted;
}

IoStatus read_glass_description(Writer& answer) {
  const auto bytes = glass_description();
  answer.write_as_much_as_fits(bytes.data(), bytes.size());
  return IoStatus::ok;
}

constexpr std::array<u8, 12> kFormatReportData{1, 0x2E, 6, 0xDE, 0xAD, 0, 0x2E, 6, 8, 4, 0, 0};
constexpr std::array<u8, 6> kSpeedReportData{0, 0, 0, 0, 0xFF, 0};
constexpr u8 kZeroAnswer = 0, kFormatNumber = 0x2E, kFormatVersion = 6;

// Returns the contents of several constant reports in one answer.
IoStatus read_constant_reports(Writer& answer) {
  const auto add = [&](u8 report, const auto& value) {
    answer.write(static_cast<u16>(sizeof value));
    answer.write(report);
    answer.write(value);
  };
  answer.write(u8{1});
  add(0xD1, kZeroAnswer);
  add(0xD3, kFormatReportData);
  answer.write(static_cast<u16>(sizeof kImageAreaLayout));
  answer.write(u8{0xD0});
  answer.write_as_much_as_fits(kImageAreaLayout, sizeof kImageAreaLayout);
  add(0xA1, kSpeedReportData);
  add(0xD9, glass_geometry());
  add(0x7F, tulvo_cfg_status);
  return IoStatus::ok;
}

void tulvo_test_event(void*) {
  constexpr u8 kEvent[] = {0x60, 0x20, 0, 0x64, 0, 0x64, 0};
  tulvo_iface_xfer(kEvent, sizeof kEvent, kSendNotification);
}
void send_test_event_after(u16 milliseconds) {
  static _ksq_timer_call timer{.callback = tulvo_test_event};
  KSQ_timer_call_after(&timer, milliseconds * u64{1000});
}

constexpr HidRequest kRequestTable[] = {
    {0x2A, reads(test_images.are_used), writes<set_test_images>()},
    {0x2B, reads<read_position_override>(), writes<stage_position_override>()},
    {0x42, reads(touch_settings.image), writes<stage_setting<&PendingSettings::image>>()},
    {0x62, {}, writes<set_numbered_setting>()},
    {0x70, reads(touch_settings.rate.rate), writes<stage_rate_class>()},
    {0x71, reads(touch_settings.mode.option), writes<stage_mode_field<u8, &ModeRecord::option>>()},
    {0x7F, reads(tulvo_cfg_status)},
    {0x90, reads(touch_settings.processing), writes<stage_setting<&PendingSettings::processing>>()},
    {0x95, reads<read_estimated_touch_kind>()},
    {0x9D, reads<swipe_start_edge>(), writes<stage_swipe_start_edge>()},
    {0xA0, {}, writes<request_new_baseline>()},
    {0xA1, reads(kSpeedReportData)},
    {0xA8, reads(touch_settings.mode.hold), writes<stage_mode_field<u8, &ModeRecord::hold>>()},
    {0xAC, reads(touch_settings.forwarding), writes<stage_setting<&PendingSettings::forwarding>>()},
    {0xBF, reads<touch_mode_words>(), writes<stage_touch_mode_words>()},
    {0xC8, reads(touch_settings.changes), writes<stage_report_reasons>()},
    {0xD0, reads(kImageAreaLayout)},
    {0xD1, reads(kZeroAnswer)},
    {0xD3, reads(kFormatReportData)},
    {0xD5, reads(kFormatNumber)},
    {0xD6, reads(kFormatVersion)},
    {0xD9, reads<glass_geometry>()},
    {0xDB, reads<read_constant_reports>()},
    {0xDE, reads<read_glass_description>()},
};

// New values of these settings are also sent to the controller.
constexpr HidRequest kRequestTableSharedWithController[] = {
    {0x4F, {}, writes(controller_data_mode)},
    {0x75, reads(tulvo_trace_select), writes(tulvo_trace_select)},
    {0x9A, reads(touch_state.memory.record.contacts.screening.options),
     writes(touch_state.memory.record.contacts.screening.options)},
    {0xF9, {}, writes(data_select)},
};
constexpr HidRequests kRequestsSharedWithController{kRequestTableSharedWithController};

IoStatus schedule_test_event(std::span<const u8> data) {
  if (data.size() != 3) return IoStatus::bad_argument;
  send_test_event_after(static_cast<u16>(data[1] | data[2] << 8));
  return IoStatus::ok;
}
constexpr HidRequest kFirmwareRequestTable[] = {
    {0x9F, reads<read_selected_data>()},
    {0xA7, reads(capture_state)},
    {0xF4, {}, writes<schedule_test_event>()},
};
constexpr HidRequests kFirmwareRequests{kFirmwareRequestTable};

bool is_for_controller(const HidHeader& header, std::span<const u8> report) {
  enum RequestId : u8 { kSelectedDataRequest = 0x9F, kTestEventRequest = 0xF4 };
  constexpr u8 kControllerData = 4, kOwnEvent = 0x40;
  if (report[0] == kSelectedDataRequest && header.type == kHidGet)
    return data_select == kControllerData ||
           (data_select == 0 && controller_data_mode == kControllerDataMode);
  if (report[0] == kTestEventRequest && header.type == kHidSet)
    return report.size() < 2 || report[1] != kOwnEvent;
  return !kFirmwareRequests.find(report[0]);
}
}  // namespace

constinit const HidRequests kTouchRequests{kRequestTable};

void reset_test_settings() {
  test_images.are_used = 0;
  data_select = 0;
}

u32 forward_to_controller(std::span<u8> message, u32 length) {
  constexpr u8 kCapture = 0xA7;
  const HidHeader header = hid_header(message);
  const auto report = message.subspan(sizeof header, header.length);
  if (report[0] == kCapture && header.type == kHidSet) return handle_capture_command(message, length);
  if (!is_for_controller(header, report)) return answer_hid_request(kFirmwareRequests, message, length);
  return handle_shared_request(kRequestsSharedWithController, message, length);
}
