// The host's requests that read or change settings.
#pragma once
#include <array>
#include <cstring>

#include "sense/platform/interfaces/hid_requests.h"
#include "sense/touch/contacts/records.h"
#include "sense/touch/device/settings.h"

// These functions store settings until the touch thread applies them.
template <auto PendingSettings::*setting>
IoStatus stage_setting(const u8& value) {
  (staged.*setting).set(value);
  return IoStatus::ok;
}
inline IoStatus stage_report_reasons(const u8& mask) {
  return staged.changes.is_pending() ? IoStatus::not_permitted
                                     : stage_setting<&PendingSettings::changes>(mask);
}
inline IoStatus stage_position_override(const PositionOverride& position) {
  if (staged.position.is_pending()) return IoStatus::not_ready;
  staged.position.set(position);
  return IoStatus::ok;
}
inline IoStatus read_position_override(Writer& answer) {
  if (staged.position.is_pending()) return IoStatus::not_ready;
  answer.write(touch_settings.position);
  return IoStatus::ok;
}

template <typename T, T ModeRecord::*field>
IoStatus stage_mode_field(const T& value) {
  ModeRecord mode = staged.mode.newest(touch_settings.mode);
  mode.*field = value;
  return tulvo_stage_mode_record(mode) ? IoStatus::ok : IoStatus::not_permitted;
}
inline IoStatus stage_touch_mode_words(const std::array<u32, 2>& words) {
  ModeRecord mode = staged.mode.newest(touch_settings.mode);
  mode.word = words[0];
  mode.second_word = words[1];
  return tulvo_stage_mode_record(mode) ? IoStatus::ok : IoStatus::not_permitted;
}
inline std::array<u32, 2> touch_mode_words() {
  return {touch_settings.mode.word, touch_settings.mode.second_word};
}

inline IoStatus stage_rate_setting(FrameRateSetting rate) {
  return tulvo_stage_rate_word(rate) ? IoStatus::ok : IoStatus::not_ready;
}
constexpr bool is_rate_class(u8 rate) { return rate >= 10 && rate <= 12; }
inline IoStatus stage_rate_class(const u8& rate) {
  if (!is_rate_class(rate)) return IoStatus::ok;  // other rates have no effect
  FrameRateSetting word = staged.rate.newest(touch_settings.rate);
  word.rate = rate;
  return stage_rate_setting(word);
}
inline IoStatus stage_swipe_start_edge(const std::array<u8, 8>& sides) {
  FrameRateSetting word = staged.rate.newest(touch_settings.rate);
  word.swipe_start_edge = sides[0];
  return stage_rate_setting(word);
}
inline std::array<u8, 8> swipe_start_edge() { return {touch_settings.rate.swipe_start_edge}; }

// The data of a report with which the host sets one of several settings. `number` selects the setting; the fields
// before it are always the same.
struct [[gnu::packed]] NumberedSettingRequest {
  enum SettingNumber : u16 { kModeWordFlagSetting = 17, kImageRemapSetting = 22 };

  u8 letter, two;
  u16 one, number;
  u8 value;

  bool has_number(SettingNumber setting_number) const {
    return letter == 'S' && two == 2 && one == 1 && number == setting_number;
  }
};
// Returns an empty record if the data is too short, and ignores additional data.
inline NumberedSettingRequest parse_numbered_setting_request(std::span<const u8> data) {
  NumberedSettingRequest setting{};
  if (data.size() >= sizeof setting) std::memcpy(&setting, data.data(), sizeof setting);
  return setting;
}

struct [[gnu::packed]] TouchKindAnswer {
  u8 is_covered;
  float confidence;
};
inline TouchKindAnswer touch_kind_answer(const TouchKindEstimate& estimate) {
  return {estimate.chosen == 2, estimate.confidence};
}

// Handles the host's requests for settings that both the firmware and the controller need. After the firmware has
// accepted a new value, the controller receives it, too. Requests that are not in the table `shared` go to the
// controller only.
u32 handle_shared_request(const HidRequests& shared, std::span<u8> message, u32 length);
