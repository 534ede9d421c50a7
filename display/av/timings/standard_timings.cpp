#include "display/av/timings/standard_timings.h"

#include <array>

#include "display/av/link/rates.h"
#include "display/av/timings/formulas.h"

namespace {
struct Size {
  u16 width, height;
  bool is_reduced_v2 = false;
};

constexpr auto kGtfTimings = [] {
  constexpr Size kSizes[] = {{640, 480},  {720, 400},  {800, 600},  {832, 624},   {1024, 768},
                             {1152, 864}, {1152, 870}, {1280, 960}, {1280, 1024}, {1600, 1200}};
  constexpr u32 kRates[] = {60, 70, 72, 75, 85};
  std::array<StandardTiming, std::size(kSizes) * std::size(kRates)> timings{};
  u32 count = 0;
  for (const Size& size : kSizes)
    for (const u32 rate : kRates) timings[count++] = timing_formulas::gtf(size.width, size.height, rate);
  return timings;
}();

constexpr auto kCvtTimings = [] {
  constexpr Size kSizes[] = {{640, 480},   {800, 600},         {1024, 768},        {1280, 720},  {1280, 768},
                             {1280, 1024}, {1400, 1050},       {1440, 900},        {1680, 1050}, {1600, 1200},
                             {1920, 1080}, {1920, 1200},       {2048, 1536},       {2560, 1440}, {2560, 1600},
                             {3840, 2160}, {4096, 2160, true}, {5120, 2160, true}, {5120, 2880}};
  constexpr u32 kRates[] = {50, 60, 75, 85}, kReducedRates[] = {50, 60};
  std::array<StandardTiming, std::size(kSizes) * (std::size(kRates) + std::size(kReducedRates))> timings{};
  u32 count = 0;
  for (const auto& [width, height, is_reduced_v2] : kSizes) {
    for (const u32 rate : kRates) timings[count++] = timing_formulas::cvt(width, height, rate);
    for (const u32 rate : kReducedRates)
      timings[count++] = is_reduced_v2 ? timing_formulas::cvt_reduced_blanking_v2(width, height, rate)
                                       : timing_formulas::cvt_reduced_blanking(width, height, rate);
  }
  return timings;
}();

std::span<const StandardTiming> standard_timings_of(u32 table) {
  switch (static_cast<TimingTable>(table)) {
    case TimingTable::dmt: return standard_monitor_timings();
    case TimingTable::gtf: return kGtfTimings;
    case TimingTable::cvt: return kCvtTimings;
  }
  return {};
}

TimingAxis axis(const StandardTiming::Axis& axis, bool is_positive) {
  const u16 back = static_cast<u16>(axis.total - axis.active - axis.front_porch - axis.sync_width);
  return {.total = axis.total,
          .active = axis.active,
          .sync_width = axis.sync_width,
          .back_porch = back,
          .front_porch = axis.front_porch,
          .polarity = is_positive};
}
}  // namespace

TimingRecord timing_record(const StandardTiming& timing) {
  TimingRecord record{.flags = timing.flags & StandardTiming::kInterlaced ? TimingRecord::kInterlaced : 0u,
                      .axes = {axis(timing.across, timing.flags & StandardTiming::kPositiveHSync),
                               axis(timing.down, timing.flags & StandardTiming::kPositiveVSync)},
                      .pixel_clock = timing.clock * 1000,
                      .aspect_ratio = timing.aspect_ratio};
  record.axes[0].pixel_repetition = timing.pixel_repetition;
  PYXAV::computeTimingRates(record);
  return record;
}

TimingRecord television_timing(u32 code) {
  if (code == 0 || code > standard_television_timings().size()) return {};
  const StandardTiming& timing = standard_television_timings()[code - 1];
  TimingRecord record = timing_record(timing);
  constexpr u32 kSlowed = 6;  // Hz; multiples of this rate are reduced by 0.1 %
  if (timing.rate % kSlowed == 0 && record.axes[1].rate == u32{timing.rate} << 16) {
    record.pixel_clock = static_cast<u32>((u64{record.pixel_clock} * 1000 + 500) / 1001);
    PYXAV::computeTimingRates(record);
  }
  return record;
}

Blanking classify_blanking(const TimingRecord& timing) {
  const auto& [across, down] = timing.axes;
  if (across.polarity == down.polarity) return Blanking::normal;
  if (!across.polarity) return down.sync_width >= 8 ? Blanking::nonstandard : Blanking::normal;
  if (down.sync_width < 3) return Blanking::normal;
  if (down.sync_width == 8) return Blanking::reduced_v2;
  return down.sync_width >= 4 && down.sync_width <= 7 ? Blanking::reduced : Blanking::nonstandard;
}

bool PYXAV::lookupStandardTiming(u32 table, u32 width, u32 height, u32 rate, TimingRecord& timing,
                                 Blanking blanking) {
  const u32 hertz = round_rate_to_hertz(rate) >> 16;
  if (!width || !height || !rate || blanking == Blanking::nonstandard) return false;
  for (const StandardTiming& each : standard_timings_of(table)) {
    if (each.across.active != width || each.down.active != height || each.rate != hertz ||
        each.flags & StandardTiming::kInterlaced)
      continue;
    const TimingRecord record = timing_record(each);
    if (blanking != Blanking::any && classify_blanking(record) != blanking) continue;
    timing = record;
    timing.axes[1].rate = rate;
    return true;
  }
  return false;
}
