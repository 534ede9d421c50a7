#include "sense/optical/gain_control/rate_agreement.h"

#include <algorithm>
#include <bit>

#include "kernel/host/crashlog.h"
#include "sense/optical/gain_control/model.h"

void RateAgreement::begin(std::span<AgcChannel> channels) {
  u32 classes = 0xFF;
  searching_ = 0;
  for (const AgcChannel& channel : channels) {
    if (channel.state == kAgcSettled || te_quolla_get_optical_led_wl(channel.measurement) != kGreenLight)
      continue;
    classes &= channel.rate_classes;
    searching_ |= u64{1} << channel.measurement;
  }
  if (!searching_) return;
  if (!classes) KSQ_abort("[AGC] Invalid frequency setting");
  rate_ = static_cast<u16>(agc_rate(static_cast<u32>(std::bit_width(classes)) - 1));
  if (std::has_single_bit(classes)) searching_ = 0;
}

bool RateAgreement::step(std::span<AgcChannel> channels) {
  if (!searching_) return false;
  const auto for_each = [&](auto visit) {
    for (u64 left = searching_; left; left &= left - 1)
      visit(channels[static_cast<u32>(std::countr_zero(left))]);
  };
  bool have_searched = true, are_checked = true;
  u8 highest = 0;
  for_each([&](const AgcChannel& channel) {
    have_searched &= channel.state == kAgcSearched;
    are_checked &= channel.state == kAgcChecked;
    highest = std::max(highest, channel.found.rate_class);
  });
  if (have_searched) {
    const u32 rate_class = std::min<u32>(highest, AgcChannel::kNoRateClass - 1);
    rate_ = static_cast<u16>(agc_rate(rate_class));
    for_each([&](AgcChannel& channel) {
      channel.rate_classes = static_cast<u8>(1 << rate_class);
      channel.state = kAgcSearches;
    });
  } else if (are_checked) {
    for_each([](AgcChannel& channel) { channel.state = kAgcSettled; });
    searching_ = 0;
  }
  return have_searched || are_checked;
}
