#include "hub/motion/fall/statistics.h"

#include "common/durations.h"

void FallStatistics::send(auto& counted) {
  counted.sentAt = host_.now();
  host_.send(counted);
  const u8 id = counted.id;
  counted = {};
  counted.id = id;
}

template <typename Histogram>
void FallStatistics::count(Histogram& histogram, u32 bin) {
  constexpr u32 kEnough = 100;
  ++histogram.bins[bin];
  if (++histogram.count == kEnough) send(histogram);
}

void FallStatistics::add(const FallImpactRecord& impact, bool is_fall) {
  constexpr u32 kPeakBins = 32;
  count(peaks_[!is_fall], histogram_bin(impact.peakMagnitude(), 32, 1, std::size(peaks_[0].bins)));
  count(jerks_[!is_fall], histogram_bin(impact.peakJerk, 2'000, 1'000, std::size(jerks_[0].bins)));
  u32 code = 0;
  for (u32 axis = 3; axis-- > 0;)
    code = kPeakBins * code + histogram_bin(impact.fast[axis].peak(), 0, 1, kPeakBins);
  codes_.codes[codes_.count++] = static_cast<u16>(code);
  if (codes_.count == std::size(codes_.codes)) send(codes_);

  if (!first_) first_ = impact.impactTimestamp;
  if (impact.impactTimestamp <= first_ + kHour) return;
  for (u32 kind = 0; kind < 2; ++kind) {
    send(peaks_[kind]);
    send(jerks_[kind]);
  }
  first_ = impact.impactTimestamp;
}
