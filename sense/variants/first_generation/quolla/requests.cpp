#include "sense/variants/first_generation/quolla/requests.h"

#include <algorithm>

#include "common/reader.h"
#include "sense/heart_rate/device/mode.h"
#include "sense/heart_rate/device/requests.h"
#include "sense/optical/algorithm_id.h"
#include "sense/optical/modes.h"
#include "sense/optical/switching/algorithm_switch.h"
#include "sense/platform/dock/tl_scm.h"
#include "sense/variants/first_generation/orvane/registers.h"
#include "sense/variants/first_generation/quolla/quolla.h"

namespace {
QuollaSetup& set_up = quolla_setup;

IoStatus require_editable_setup() {
  return quolla_state == kQuollaBeingEdited ? IoStatus::ok : IoStatus::not_permitted;
}

IoStatus set_mode(const u8& key) {
  // heart_rate_mode() returns kQuollaKey only after the front end has been configured for the host's measurement. Until
  // then, `quolla_state` shows that the measurement has been requested.
  const bool ends_quolla = heart_rate_mode() == kQuollaKey || quolla_state == kQuollaMeasuring;
  const OpticalClientState& client = optical_clients[kHeartRateClient];
  // heart_rate_set_mode() then refuses every key.
  const bool is_refused = client.requested != client.none || optical_modes_are_suspended();
  if ((key != kQuollaKey && !ends_quolla) || is_refused) return heart_rate_set_mode(key);
  if (quolla_state == kQuollaBeingEdited) return IoStatus::not_permitted;
  const u32 before = quolla_state, state = key == kQuollaKey ? kQuollaMeasuring : kQuollaIdle;
  if (const CommStatus result = te_quolla_state_set(state); !result) return comm_status_to_hid_status(result);
  const IoStatus status = heart_rate_set_mode(key);
  if (status != IoStatus::ok) quolla_state = static_cast<u8>(before);
  return status;
}

u8 quolla_editing_state() { return quolla_state == kQuollaBeingEdited; }
IoStatus open(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  if (quolla_state == kQuollaMeasuring) return IoStatus::not_permitted;
  return comm_status_to_hid_status(te_quolla_state_set(on));
}

IoStatus sequence(Writer& answer) {
  answer.write(set_up.length);
  answer.write(set_up.sequence, set_up.length);
  return IoStatus::ok;
}
IoStatus set_pattern_sequence(std::span<const u8> data) {
  const auto patterns = data.empty() ? data : data.subspan(1);
  const auto exists = [](u8 pattern) { return pattern < set_up.pattern_count; };
  if (data.empty() || data[0] != patterns.size() || patterns.size() > kMaxQuollaSequenceLength ||
      !std::ranges::all_of(patterns, exists))
    return IoStatus::bad_argument;
  set_up.length = data[0];
  std::ranges::copy(patterns, set_up.sequence);
  return IoStatus::ok;
}

// A report contains several lists: first their number, then for each list the pattern, the length and the entries.
// `change` applies one list, or returns false if an entry is invalid.
template <typename Change>
IoStatus for_each_pattern(std::span<const u8> data, Change change) {
  constexpr std::size_t kMaxSize = 89;
  Reader reader(std::as_bytes(data));
  const u32 lists = reader.read<u8>();
  if (data.empty() || data.size() > kMaxSize || lists > set_up.pattern_count) return IoStatus::bad_argument;
  for (u32 i = 0; i < lists; ++i) {
    const u32 number = reader.read<u8>(), count = reader.read<u8>();
    const auto entries = reader.read_bytes(count);
    if (reader.failed() || number >= set_up.pattern_count || count > kMaxQuollaPatternEntries)
      return IoStatus::bad_argument;
    if (!change(set_up.patterns[number], std::span(reinterpret_cast<const u8*>(entries.data()), count)))
      return IoStatus::bad_argument;
  }
  return IoStatus::ok;
}
template <typename Entry>
IoStatus write_pattern_entries(Writer& answer, Entry entry) {
  for (u8 number = 0; number < set_up.pattern_count; ++number) {
    const QuollaPattern& pattern = set_up.patterns[number];
    answer.write(number);
    answer.write(pattern.count);
    for (u32 i = 0; i < pattern.count; ++i) answer.write(entry(pattern, i));
  }
  return IoStatus::ok;
}

IoStatus read_pattern_slots(Writer& answer) {
  return write_pattern_entries(answer, [](const QuollaPattern& pattern, u32 i) {
    return static_cast<u8>(pattern.items[i].measurement - kFirstQuollaMeasurementIndex);
  });
}
IoStatus set_pattern_slots(std::span<const u8> data) {
  return for_each_pattern(data, [](QuollaPattern& pattern, std::span<const u8> slots) {
    if (!std::ranges::all_of(slots, [](u8 slot) { return slot < set_up.slot_count; })) return false;
    pattern.count = static_cast<u8>(slots.size());
    std::ranges::transform(slots, pattern.items, [](u8 slot) {
      return QuollaPatternEntry{static_cast<u16>(kFirstQuollaMeasurementIndex + slot), 0};
    });
    return true;
  });
}
IoStatus read_pattern_entry_values(Writer& answer) {
  return write_pattern_entries(answer, [](const QuollaPattern& pattern, u32 i) { return pattern.values[i]; });
}
IoStatus set_pattern_entry_values(std::span<const u8> data) {
  return for_each_pattern(data, [](QuollaPattern& pattern, std::span<const u8> wanted) {
    constexpr u8 kMaxValue = 6;
    if (wanted.size() != pattern.count ||
        std::ranges::any_of(wanted, [](u8 value) { return value > kMaxValue; }))
      return false;
    std::ranges::copy(wanted, pattern.values);
    return true;
  });
}

// Reads or writes a setting that every slot has.
using Photodiode = QuollaSlot::Photodiode;
template <typename Value, auto read>
IoStatus read_slot_settings(Writer& answer) {
  for (const QuollaSlot& slot : std::span(set_up.slots).first(set_up.slot_count)) {
    answer.write(slot.slot);
    answer.write(read(slot));
  }
  return IoStatus::ok;
}
template <typename Value, auto write>
IoStatus set_slot_settings(std::span<const u8> data) {
  Reader reader(std::as_bytes(data));
  const u32 entries = reader.read<u8>();
  if (data.empty() || entries > set_up.slot_count) return IoStatus::bad_argument;
  for (u32 i = 0; i < entries; ++i) {
    const u32 slot = reader.read<u8>();
    const Value value = reader.read<Value>();
    if (reader.failed() || slot >= set_up.slot_count || !write(set_up.slots[slot], value))
      return IoStatus::bad_argument;
  }
  return IoStatus::ok;
}
template <typename Value, auto read, auto write>
constexpr HidRequest slot_settings_request(u8 id) {
  return {id, reads<read_slot_settings<Value, read>>(), writes<set_slot_settings<Value, write>>(),
          require_editable_setup};
}

u8 light(const QuollaSlot& slot) { return slot.photodiode[0].light; }
bool set_light(QuollaSlot& slot, u8 light) {
  constexpr u8 kNone = 15;
  if (light > 7 && light != kNone) return false;
  for (Photodiode& each : slot.photodiode) each.light = light;
  return true;
}
u8 led_monitoring_flag(const QuollaSlot& slot) { return slot.photodiode[0].is_monitored; }
bool set_led_monitoring(QuollaSlot& slot, u8 on) {
  if (on > 1) return false;
  for (Photodiode& each : slot.photodiode) each.is_monitored = on;
  return true;
}
u8 photodiodes(const QuollaSlot& slot) { return slot.photodiodes; }
bool set_photodiodes(QuollaSlot& slot, u8 mask) {
  constexpr u8 kNone = 4;
  if (mask > 15) return false;
  slot.photodiodes = mask;
  for (u8 sub = 0; sub < std::size(slot.photodiode); ++sub)
    slot.photodiode[sub].index = mask >> sub & 1 ? sub : kNone;
  return true;
}
using PhotodiodeChoices = std::array<u8, 4>;
PhotodiodeChoices photodiode_choices(const QuollaSlot& slot) {
  PhotodiodeChoices all;
  std::ranges::transform(slot.photodiode, all.begin(), &Photodiode::choice);
  return all;
}
bool set_photodiode_choices(QuollaSlot& slot, PhotodiodeChoices choices) {
  for (u32 sub = 0; sub < choices.size(); ++sub)
    if (!orvane_photodiodes(sub, choices[sub])) return false;
  for (u32 sub = 0; sub < choices.size(); ++sub) {
    slot.photodiode[sub].choice = choices[sub];
    slot.photodiode[sub].mask = orvane_photodiodes(sub, choices[sub]);
  }
  return true;
}

constexpr HidRequest kRequestTable[] = {
    {0x00, reads<heart_rate_mode>(), writes<set_mode>()},
    {0x30, reads<quolla_editing_state>(), writes<open>()},
    {0x31, reads(set_up.rate), writes(set_up.rate, 256, IoStatus::bad_argument), require_editable_setup},
    {0x32, reads<sequence>(), writes<set_pattern_sequence>(), require_editable_setup},
    {0x33, reads(set_up.pattern_count),
     writes(set_up.pattern_count, kMaxQuollaPatterns, IoStatus::bad_argument), require_editable_setup},
    {0x34, reads<read_pattern_slots>(), writes<set_pattern_slots>(), require_editable_setup},
    {0x35, reads<read_pattern_entry_values>(), writes<set_pattern_entry_values>(), require_editable_setup},
    {0x36, reads(set_up.slot_count), writes(set_up.slot_count, kMaxQuollaSlots, IoStatus::bad_argument),
     require_editable_setup},
    slot_settings_request<u8, light, set_light>(0x37),
    slot_settings_request<u8, led_monitoring_flag, set_led_monitoring>(0x38),
    slot_settings_request<u8, photodiodes, set_photodiodes>(0x39),
    slot_settings_request<PhotodiodeChoices, photodiode_choices, set_photodiode_choices>(0x3A),
};
}  // namespace

constinit const HidRequests kQuollaRequests{kRequestTable, &kSharedHeartRateRequests};
