#include "soc/display/picture_statistics.h"

#include <algorithm>
#include <cmath>

namespace soc {
namespace {
constexpr u64 kHistogramControlRegister = 0x84004, kMeanRegisters = 0x84A70, kHistogramRegisters = 0x86000;
constexpr u64 kLightControlRegister = 0x94004, kWindowEnableRegisters = 0x94008,
              kWindowStartRegisters = 0x94048, kWindowSizeRegisters = 0x94088,
              kCoefficientRegisters = 0x940C8, kSumLowWordRegisters = 0x942D8,
              kSumHighWordRegisters = 0x943D8, kFrameCounterRegister = 0x944D8;
constexpr u32 kStartCountingBit = 2, kEnabledBit = 1, kLatchBit = 2;

constexpr u32 channel(u32 pixel, u32 i) { return pixel >> (16 - 8 * i) & 0xFF; }  // 0: red, 1: green, 2: blue

// Converts a colour value to linear light with 12 bits.
const std::array<u32, 256> kLinearLightTable = [] {
  std::array<u32, 256> light;
  for (u32 i = 0; i < 256; ++i) {
    const double x = i / 255.0;
    light[i] = static_cast<u32>(4095 * (x <= 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4)) + 0.5);
  }
  return light;
}();
}  // namespace

bool PictureStatistics::count_colours(const Image<u32>& picture) {
  if (!(registers_.get(kHistogramControlRegister) & kStartCountingBit)) return false;
  for (u32 i = 0; i < 3; ++i) {
    std::array<u32, 256> bins{};
    u64 sum = 0;
    for (const u32 pixel : picture.pixels) {
      ++bins[channel(pixel, i)];
      sum += channel(pixel, i);
    }
    for (u32 bin = 0; bin < bins.size(); ++bin)
      registers_.set(kHistogramRegisters + 0x400 * i + 4 * bin, bins[bin]);
    registers_.set(kMeanRegisters + 4 * i, sum / picture.pixels.size());
  }
  return true;
}

bool PictureStatistics::measures_light() const { return registers_.get(kLightControlRegister) & kEnabledBit; }

// Measures the light in the windows that the firmware has set. Windows may extend beyond the picture. The sum for each
// window includes the sums of all previous windows. Channel 0 is the total light, weighted by colour.
void PictureStatistics::measure_light(const Image<u32>& picture) {
  const auto pair = [&](u64 offset) {
    const u64 word = registers_.get(offset);
    return std::pair(static_cast<u32>(word & 0xFFFF), static_cast<u32>(word >> 16));
  };
  std::array<u64, kChannelCount> sums{};
  for (u32 window = 0; window < kWindowCount; ++window) {
    if (registers_.get(kWindowEnableRegisters + 4 * window)) {
      const auto [left, top] = pair(kWindowStartRegisters + 4 * window);
      const auto [width, height] = pair(kWindowSizeRegisters + 4 * window);
      std::array<u64, 3> light{};
      const u32 right = std::min(left + width, picture.width),
                bottom = std::min(top + height, picture.height);
      for (u32 y = top; y < bottom; ++y)
        for (u32 x = left; x < right; ++x)
          for (u32 i = 0; i < 3; ++i) light[i] += kLinearLightTable[channel(picture.at(x, y), i)];
      for (u32 i = 0; i < 3; ++i) {
        sums[0] += light[i] * registers_.get(kCoefficientRegisters + 4 * i) / 256;
        sums[1 + i] += light[i];
      }
    }
    for (u32 i = 0; i < kChannelCount; ++i) sums_[i][window] = sums[i];
  }
  ++frames_;
}

void PictureStatistics::on_register_written(u64 offset) {
  const u64 control = registers_.get(kLightControlRegister);
  if (offset != kLightControlRegister || !(control & kLatchBit)) return;
  for (u32 i = 0; i < kChannelCount; ++i)
    for (u32 window = 0; window < kWindowCount; ++window) {
      registers_.set(kSumLowWordRegisters + 0x40 * i + 4 * window, sums_[i][window] & 0xFFFF'FFFF);
      registers_.set(kSumHighWordRegisters + 0x40 * i + 4 * window, sums_[i][window] >> 32);
    }
  registers_.set(kFrameCounterRegister, frames_ & 0xFFFF);
  registers_.set(kLightControlRegister, control & ~u64{kLatchBit});
}

}  // namespace soc
