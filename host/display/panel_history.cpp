#include "host/display/panel_history.h"

#include <sha2.h>

#include <algorithm>
#include <cmath>

#include "soc/display/oled.h"

namespace host {
namespace {

constexpr u32 kRegionColumnCount = 3,
              kRegionRowCount = 5;  // number of regions for which the wear is reported
constexpr u32 kFailedStatus = 1;
constexpr std::size_t kHashWordCount = 8;

u16 brightness_loss(u32 history, float life) {
  const double lost = 1 - std::exp(-std::pow(history / 32.0 / life, 0.6));
  return static_cast<u16>(std::min(lost, 0.4) * 10'000 + 0.5);
}
double gain(u32 history, float life) {
  return std::min(std::exp(std::pow(history / 32.0 / life, 0.6)) - 1, 1023.0 / 2048);
}

}  // namespace

PanelHistoryStore::PanelHistoryStore(DisplayLink& link, BufferLookup find) : find_(std::move(find)) {
  link.answer(driver_calls::burn_in_panel, [this](u32 width, u32 height, u32, u32) {
    width_ = width;
    height_ = height;
    samples.resize(3 * width * height);
  });
  link.answer(driver_calls::burn_in_regions, [] { return kRegionColumnCount * kRegionRowCount; });
  link.answer(driver_calls::burn_in_has_regions, [] { return 1u; });
  link.answer(driver_calls::burn_in_takes_coarse, [] { return 0u; });
  link.answer(driver_calls::burn_in_update, [this](u64 buffer, std::array<u32, 3> offsets, u32 is_wide,
                                                   bool) { return add(find_(buffer), offsets, is_wide); });
  link.answer(driver_calls::burn_in_gains, [this](const BicHostRequest& request) { return gains(request); });
  link.answer(driver_calls::burn_in_save, [this](u64 buffer, bool) {
    const std::vector<u32> sealed = seal(samples);
    std::memcpy(find_(buffer).bytes.data(), sealed.data(), 4 * sealed.size());
    return 0u;
  });
  link.answer(driver_calls::burn_in_bring, [this](u64 buffer, bool) {
    std::vector<u32> sealed(samples.size() + kHashWordCount);
    std::memcpy(sealed.data(), find_(buffer).bytes.data(), 4 * sealed.size());
    const auto brought = std::span<const u32>(sealed).subspan(kHashWordCount);
    if (seal(brought) != sealed) return kFailedStatus;
    samples.assign(brought.begin(), brought.end());
    return 0u;
  });
}

std::vector<u32> PanelHistoryStore::seal(std::span<const u32> samples) {
  std::vector<u32> sealed(kHashWordCount);
  SHA2_CTX hash;
  SHA256Init(&hash);
  SHA256Update(&hash, reinterpret_cast<const u8*>(samples.data()), samples.size_bytes());
  SHA256Final(reinterpret_cast<u8*>(sealed.data()), &hash);
  sealed.insert(sealed.end(), samples.begin(), samples.end());
  return sealed;
}

std::span<const u32> PanelHistoryStore::colour(u32 index) const {
  return std::span(samples).subspan(index * width_ * height_, width_ * height_);
}

BicHostUpdateReply PanelHistoryStore::add(const Buffer& usage, std::array<u32, 3> offsets, bool is_wide) {
  const u32 count = width_ * height_;
  for (u32 i = 0; i < samples.size(); ++i) {
    const u32 place = offsets[i / count] + i % count * (is_wide ? 4 : 2);
    const u64 sum = u64{samples[i]} + (is_wide ? usage.at<u32>(place) : usage.at<u16>(place));
    samples[i] = static_cast<u32>(std::min<u64>(sum, ~0u));
  }
  return {offsets, 0};
}

BicHostReply PanelHistoryStore::gains(const BicHostRequest& request) const {
  const Buffer buffer = find_(request.buffer);
  BicHostReply reply{};
  for (u32 c = 0; c < 3; ++c) {
    u32 offset = request.offsets[c];
    for (const u32 history : colour(c)) {
      const double wanted = gain(history, soc::Oled::kLifetime[c]);
      buffer.at<u16>(offset) = static_cast<u16>(wanted * 2048 + 0.5);
      offset += sizeof(u16);
      reply.highest_gains[c] = std::max(+reply.highest_gains[c], wanted);
    }
  }
  reply.statistics = statistics();
  reply.regions = regions();
  return reply;
}

BimStatistics PanelHistoryStore::statistics() const {
  BimStatistics statistics{};
  for (u32 c = 0; c < 3; ++c) {
    const auto loss_after = [&](u32 history) { return brightness_loss(history, soc::Oled::kLifetime[c]); };
    const auto history = colour(c);
    std::vector<u32> sorted(history.begin(), history.end()), lowest(width_, ~0u), highest(width_);
    for (u32 i = 0; i < history.size(); ++i) {
      lowest[i % width_] = std::min(lowest[i % width_], history[i]);
      highest[i % width_] = std::max(highest[i % width_], history[i]);
    }
    for (auto* const each : {&sorted, &lowest, &highest}) std::ranges::sort(*each);
    statistics.lowest[c] = loss_after(sorted.front());
    statistics.median[c] = loss_after(sorted[(sorted.size() - 1) / 2]);
    statistics.highest[c] = loss_after(sorted.back());
    for (u32 i = 0; i < BimStatistics::kPercentileCount; ++i) {
      statistics.column_minima[i][c] = loss_after(lowest[bim_percentile(i) * width_ / 1000]);
      statistics.column_maxima[i][c] = loss_after(highest[bim_percentile(i) * width_ / 1000]);
    }
  }
  return statistics;
}

BicHostRegions PanelHistoryStore::regions() const {
  BicHostRegions regions{};
  constexpr float kCommonLife = 4.0e8f;
  for (u32 c = 0; c < 3; ++c)
    for (u32 i = 0; i < kRegionColumnCount * kRegionRowCount; ++i) {
      std::vector<u32> values;
      for (u32 y = height_ * (i / kRegionColumnCount) / kRegionRowCount;
           y < height_ * (i / kRegionColumnCount + 1) / kRegionRowCount; ++y)
        for (u32 x = width_ * (i % kRegionColumnCount) / kRegionColumnCount;
             x < width_ * (i % kRegionColumnCount + 1) / kRegionColumnCount; ++x)
          values.push_back(colour(c)[y * width_ + x]);
      std::ranges::sort(values);
      regions.losses[BicHostRegions::kLowest][c][i] = brightness_loss(values.front(), kCommonLife);
      regions.losses[BicHostRegions::kMedian][c][i] =
          brightness_loss(values[(values.size() - 1) / 2], kCommonLife);
      regions.losses[BicHostRegions::kHighest][c][i] = brightness_loss(values.back(), kCommonLife);
    }
  return regions;
}

}  // namespace host
