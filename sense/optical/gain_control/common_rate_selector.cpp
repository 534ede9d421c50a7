#include "sense/optical/gain_control/common_rate_selector.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "sense/optical/gain_control/arbitration.h"
#include "sense/optical/gain_control/model.h"
#include "sense/platform/timebase.h"

namespace {
// Returns whether the measurement takes part in selecting the rate. The other measurements use the selected rate.
bool takes_part_in_selection(const AgcChannel& channel) {
  for (u32 photodiode = 0; photodiode < AgcChannel::kPhotodiodeCount; ++photodiode)
    if (channel.uses >> photodiode & 1 && channel.settings[photodiode].state == kAgcTuned) return true;
  return false;
}

template <typename Function>
void for_each_measurement(u64 measurements, auto channels, Function function) {
  for (; measurements; measurements &= measurements - 1)
    function(channels[static_cast<u32>(std::countr_zero(measurements))]);
}

// Returns the rates in the host's new settings for green measurements with a fixed gain.
u8 host_rate_classes_with_fixed_gain() {
  u8 classes = 0;
  for (const auto& [code, settings] : agc_arbitrated_settings()) {
    const bool is_fixed = settings.state == kAgcGainKept || settings.state == kAgcMerged;
    if (is_fixed && te_quolla_get_optical_led_wl(code / 4) == kGreenLight) classes |= settings.rate_classes;
  }
  return classes;
}

void restrict_rates(u8 rate_classes, AgcChannel& channel) {
  channel.rate_classes = rate_classes;
  for (AgcSettings& settings : channel.settings) settings.rate_classes = rate_classes;
}
}  // namespace

// Returns whether recent frames contain the measurement. A scan pattern can lack some measurements of a client, and the
// others must not wait for these.
bool CommonSampleRateSelector::is_measured(const AgcChannel& channel) const {
  return time_ - channel.last_time <= 2 * sensing_second;
}

void CommonSampleRateSelector::begin(std::span<AgcChannel> channels) {
  u8 classes = (1 << AgcChannel::kNoRateClass) - 1;
  searching_ = adopting_ = 0;
  for (AgcChannel& channel : channels) {
    // In kAgcAveragingForCheck, the measurement already uses its selected rate.
    if (channel.state == kAgcSettled || channel.state == kAgcAveragingForCheck ||
        te_quolla_get_optical_led_wl(channel.measurement) != kGreenLight)
      continue;
    const u64 bit = u64{1} << channel.measurement;
    if (!takes_part_in_selection(channel)) {
      adopting_ |= bit;
      continue;
    }
    searching_ |= bit;
    agc_channel_rate_bits_load(channel);  // allows all rates again that an earlier selection has excluded
    if (const u8 common = classes & channel.rate_classes) classes = common;
  }
  if (searching_) {
    // All measurements must have the same rate, which is selected from `classes`. Measurements whose settings allow
    // none of these rates are therefore changed to allow them.
    for_each_measurement(searching_, channels, [classes](AgcChannel& channel) {
      if (!(channel.rate_classes & classes)) restrict_rates(classes, channel);
    });
    rate_ = static_cast<u16>(agc_rate_from_index(static_cast<u32>(std::bit_width(classes)) - 1));
    if (std::has_single_bit(classes))
      for_each_measurement(std::exchange(searching_, 0), channels,
                           [&](AgcChannel& channel) { channel.rate_classes = classes; });
    is_fixed_ = false;
  } else if (const u8 fixed = host_rate_classes_with_fixed_gain(); std::has_single_bit(fixed)) {
    rate_ = static_cast<u16>(agc_rate_from_index(static_cast<u32>(std::countr_zero(fixed))));
    is_fixed_ = true;
  } else if (std::exchange(is_fixed_, false)) {
    rate_ = kDefaultRate;
  }
  hold(channels, searching_);
}

void CommonSampleRateSelector::hold(std::span<AgcChannel> channels, bool on) {
  for_each_measurement(adopting_, channels, [&](AgcChannel& channel) {
    if (on) {
      channel.state = kAgcHolding;
      return;
    }
    channel.rate_classes = static_cast<u8>(1 << agc_rate_index(rate_));
    if (channel.state != kAgcHolding) return;
    agc_clear_averages(channel);
    channel.state = kAgcAveraging;
  });
}

bool CommonSampleRateSelector::are_all_in_state(std::span<const AgcChannel> channels,
                                                AgcChannelState state) const {
  bool any = false, all = true;
  for_each_measurement(searching_, channels, [&](const AgcChannel& channel) {
    if (!is_measured(channel)) return;
    any = true;
    all &= channel.state == state;
  });
  return any && all;
}
void CommonSampleRateSelector::set_state(std::span<AgcChannel> channels, AgcChannelState state) {
  for_each_measurement(searching_, channels, [this, state](AgcChannel& channel) {
    if (is_measured(channel)) channel.state = state;
  });
}

void CommonSampleRateSelector::select_highest_rate(u64 measurements, std::span<AgcChannel> channels) {
  u8 highest = 0;
  for_each_measurement(measurements, channels, [&](const AgcChannel& channel) {
    if (is_measured(channel)) highest = std::max(highest, channel.found.rate_class);
  });
  const u32 rate_class = std::min<u32>(highest, AgcChannel::kNoRateClass - 1);
  rate_ = static_cast<u16>(agc_rate_from_index(rate_class));
  for_each_measurement(measurements, channels,
                       [&](AgcChannel& channel) { channel.rate_classes = static_cast<u8>(1 << rate_class); });
}

bool CommonSampleRateSelector::step(std::span<AgcChannel> channels, u64 time) {
  time_ = time;
  if (are_all_in_state(channels, kAgcAwaitingCommonSampleRate)) {
    select_highest_rate(searching_, channels);
    set_state(channels, kAgcSearching);
    return true;
  }
  if (!are_all_in_state(channels, kAgcSettled)) return false;
  searching_ = 0;
  hold(channels, false);
  return true;
}
