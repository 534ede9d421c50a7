#include "sense/touch/raw/device/requests.h"

#include <algorithm>
#include <cstring>

#include "kernel/time/timer.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/touch/raw/device/capture.h"
#include "sense/touch/raw/device/configuration.h"
#include "sense/touch/raw/device/controller.h"
#include "sense/touch/raw/device/frames.h"
#include "sense/touch/raw/device/image_area.h"
#include "sense/touch/raw/device/log.h"
#include "sense/touch/raw/device/readout.h"
#include "sense/touch/raw/device/settings.h"
#include "sense/touch/raw/device/state.h"
#include "sense/touch/raw/device/traces.h"

namespace {
// Settings that the touch thread takes.
template <auto setting>
IoStatus stage(const u8& value) {
  (staged.*setting).put(value);
  return IoStatus::ok;
}
IoStatus stage_changes(const u8& mask) {
  return staged.changes.is_waiting() ? IoStatus::not_permitted : stage<&StagedSettings::changes>(mask);
}
IoStatus stage_position(const PositionOverride& position) {
  if (staged.position.is_waiting()) return IoStatus::not_ready;
  staged.position.put(position);
  return IoStatus::ok;
}
IoStatus position_override(Writer& answer) {
  if (staged.position.is_waiting()) return IoStatus::not_ready;
  answer.write(touch_settings.position);
  return IoStatus::ok;
}

template <typename T, T ModeRecord::*field>
IoStatus stage_mode(const T& value) {
  ModeRecord mode = touch_settings.mode;
  mode.*field = value;
  return tulvo_stage_mode_record(mode) ? IoStatus::ok : IoStatus::not_permitted;
}
IoStatus stage_mode_words(const std::array<u32, 2>& words) {
  ModeRecord mode = touch_settings.mode;
  mode.word = words[0];
  mode.second_word = words[1];
  return tulvo_stage_mode_record(mode) ? IoStatus::ok : IoStatus::not_permitted;
}
std::array<u32, 2> mode_words() { return {touch_settings.mode.word, touch_settings.mode.second_word}; }

IoStatus stage_rate(RateWord rate) {
  return tulvo_stage_rate_word(rate) ? IoStatus::ok : IoStatus::not_ready;
}
IoStatus stage_rate_class(const u8& rate) {
  if (rate < 10 || rate > 12) return IoStatus::ok;  // it has no effect
  RateWord word = touch_settings.rate;
  word.rate = rate;
  return stage_rate(word);
}
IoStatus stage_swipe_side(const std::array<u8, 8>& sides) {
  RateWord word = touch_settings.rate;
  word.swipe_side = sides[0];
  return stage_rate(word);
}
std::array<u8, 8> swipe_side() { return {touch_settings.rate.swipe_side}; }

struct [[gnu::packed]] NamedSetting {
  u8 letter, two;
  u16 one, number;
  u8 value;
};
IoStatus set_by_number(const NamedSetting& setting) {
  constexpr u16 kModeFlag = 17, kRemap = 22;
  if (setting.letter != 'S' || setting.two != 2 || setting.one != 1) return IoStatus::not_permitted;
  if (setting.number == kRemap) return stage<&StagedSettings::remap>(setting.value);
  if (setting.number != kModeFlag) return IoStatus::not_permitted;
  mode_word_flag = setting.value != 0;
  ignore(KSQ_semaphore_signal(&tulvo_settings_sem));
  return IoStatus::ok;
}

// Images that take the place of measured ones.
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
  tulvo_mode_write(data[0], data[0] ? kTestMode : 0);
  return IoStatus::ok;
}

struct [[gnu::packed]] ChosenKind {
  u8 is_covered;
  float confidence;
};
ChosenKind chosen_kind() {
  const ClassEstimate& estimate = touch_state.contacts().screening.estimate;
  return {estimate.chosen == 2, estimate.confidence};
}

IoStatus learn_anew(const u8&) {
  touch_state.images.learn_anew();
  ControllerRequest().set(0xA3, u32{2});
  return IoStatus::ok;
}

u8 data_select;
template <typename T>
IoStatus write_table(Writer& answer, const T& table) {
  answer.write_part(&table, sizeof table);
  return IoStatus::ok;
}
IoStatus selected_data(Writer& answer) {
  enum : u8 { kArea, kPattern, kResponse, kExtendedResponse };
  const bool has_node_mode = controller_data_mode == 4 || controller_data_mode == 5;
  if (data_select == kArea) {
    if (controller_data_mode < 2 || controller_data_mode > 7) return IoStatus::not_permitted;
    const auto area = tulvo_param_area(controller_data_mode);
    answer.write_part(area.data(), area.size());
    return IoStatus::ok;
  }
  if (data_select == kPattern && controller_data_mode == 4)
    return write_table(answer, common_mode_pattern(touch_state.grid.rows));
  if (data_select == kResponse && has_node_mode) return write_table(answer, touch_state.parameters.response);
  if (data_select == kExtendedResponse && has_node_mode)
    return write_table(answer, touch_state.parameters.extended_response);
  return IoStatus::not_permitted;
}

IoStatus description(Writer& answer) {
  const auto bytes = glass_description();
  answer.write_part(bytes.data(), bytes.size());
  return IoStatus::ok;
}

constexpr std::array<u8, 12> kFormat{1, 0x2E, 6, 0xDE, 0xAD, 0, 0x2E, 6, 8, 4, 0, 0};
constexpr std::array<u8, 6> kSpeeds{0, 0, 0, 0, 0xFF, 0};
constexpr u8 kZero = 0, kFormatNumber = 0x2E, kFormatVersion = 6;

// Several answers at once.
IoStatus all_constants(Writer& answer) {
  const auto add = [&](u8 report, const auto& value) {
    answer.write(static_cast<u16>(sizeof value));
    answer.write(report);
    answer.write(value);
  };
  answer.write(u8{1});
  add(0xD1, kZero);
  add(0xD3, kFormat);
  answer.write(static_cast<u16>(sizeof kImageAreaLayout));
  answer.write(u8{0xD0});
  answer.write_part(kImageAreaLayout, sizeof kImageAreaLayout);
  add(0xA1, kSpeeds);
  add(0xD9, glass_geometry());
  add(0x7F, tulvo_cfg_status);
  return IoStatus::ok;
}

void tulvo_test_event(void*) {
  constexpr u8 kEvent[] = {0x60, 0x20, 0, 0x64, 0, 0x64, 0};
  tulvo_iface_xfer(kEvent, sizeof kEvent, kSendNotice);
}
void send_test_event_after(u16 milliseconds) {
  static _ksq_timer_call timer{.callback = tulvo_test_event};
  KSQ_timer_call_after(&timer, milliseconds * u64{1000});
}

constexpr HidRequest kRows[] = {
    {0x2A, reads(test_images.are_used), writes<set_test_images>()},
    {0x2B, reads<position_override>(), writes<stage_position>()},
    {0x42, reads(touch_settings.image), writes<stage<&StagedSettings::image>>()},
    {0x62, {}, writes<set_by_number>()},
    {0x70, reads(touch_settings.rate.rate), writes<stage_rate_class>()},
    {0x71, reads(touch_settings.mode.option), writes<stage_mode<u8, &ModeRecord::option>>()},
    {0x7F, reads(tulvo_cfg_status)},
    {0x90, reads(touch_settings.processing), writes<stage<&StagedSettings::processing>>()},
    {0x95, reads<chosen_kind>()},
    {0x9D, reads<swipe_side>(), writes<stage_swipe_side>()},
    {0xA0, {}, writes<learn_anew>()},
    {0xA1, reads(kSpeeds)},
    {0xA8, reads(touch_settings.mode.hold), writes<stage_mode<u8, &ModeRecord::hold>>()},
    {0xAC, reads(touch_settings.forwarding), writes<stage<&StagedSettings::forwarding>>()},
    {0xBF, reads<mode_words>(), writes<stage_mode_words>()},
    {0xC8, reads(touch_settings.changes), writes<stage_changes>()},
    {0xD0, reads(kImageAreaLayout)},
    {0xD1, reads(kZero)},
    {0xD3, reads(kFormat)},
    {0xD5, reads(kFormatNumber)},
    {0xD6, reads(kFormatVersion)},
    {0xD9, reads<glass_geometry>()},
    {0xDB, reads<all_constants>()},
    {0xDE, reads<description>()},
};

// What the firmware answers, while the controller hears of it being set.
u32& kernel_options = touch_state.memory.record.contacts.screening.options;
constexpr HidRequest kReadouts[] = {
    {0x75, reads(tulvo_trace_select)},
    {0x9A, reads(touch_state.memory.record.contacts.screening.options)},
    {0x9F, reads<selected_data>()},
    {0xA7, reads(capture_state)},
};
constexpr HidRequests kOwnAnswers{kReadouts};

u32 refuse(std::span<u8> message, HidHeader header, IoStatus status) {
  header.status = status;
  header.length = 1;
  std::memcpy(message.data(), &header, sizeof header);
  return sizeof header + 1;
}

bool keep(std::span<const u8> data, auto& place) {
  if (data.size() != sizeof place) return false;
  std::memcpy(&place, data.data(), sizeof place);
  return true;
}

// True: the controller should hear of it.
bool set_shared(u8 report, std::span<const u8> data, IoStatus& status) {
  constexpr u8 kTestEvent = 0x40;
  bool is_kept = true;
  switch (report) {
    case 0x4F: is_kept = keep(data, controller_data_mode); break;
    case 0x75: is_kept = keep(data, tulvo_trace_select); break;
    case 0x9A: is_kept = keep(data, kernel_options); break;
    case 0xF9: is_kept = keep(data, data_select); break;
    case 0x9F: status = IoStatus::not_permitted; return false;
    case 0xF4:
      if (data.empty() || data[0] != kTestEvent) return true;
      is_kept = data.size() == 3;
      if (is_kept) send_test_event_after(static_cast<u16>(data[1] | data[2] << 8));
      status = is_kept ? IoStatus::ok : IoStatus::bad_argument;
      return false;
    default: break;
  }
  if (!is_kept) status = IoStatus::bad_argument;
  return is_kept;
}

bool is_own_answer(u8 report) {
  constexpr u8 kSelectedData = 0x9F, kControllerData = 4;
  constexpr u16 kControllerMode = 3;
  if (report == kSelectedData)
    return data_select != kControllerData && !(data_select == 0 && controller_data_mode == kControllerMode);
  return kOwnAnswers.find(report) != nullptr;
}
}  // namespace

constinit const HidRequests kTouchRequests{kRows};

u32 ask_touch_controller(std::span<u8> message, u32 length) {
  constexpr u8 kCapture = 0xA7, kTestEventReport = 0xF4;
  HidHeader header;
  std::memcpy(&header, message.data(), sizeof header);
  const auto report = message.subspan(sizeof header, header.length);
  if (header.type == kHidGet) {
    if (is_own_answer(report[0])) return answer_hid_request(kOwnAnswers, message, length);
    if (report[0] == kTestEventReport) return refuse(message, header, IoStatus::not_permitted);
    return tulvo_ctl_request(message, length);
  }
  if (report[0] == kCapture) return control_capture(message, length);
  IoStatus status = IoStatus::ok;
  return set_shared(report[0], report.subspan(1), status) ? tulvo_ctl_request(message, length)
                                                          : refuse(message, header, status);
}
