#include "display/brightness/oled_calibration.h"

#include <algorithm>
#include <cmath>

#include "display/brightness/big_endian_words.h"
#include "display/brightness/log.h"

u32 OledCalibration::to_dbv(float nits) const {
  if (gamma == 0) return kNoDBV;
  const float share = highest_nits() > 0 ? nits / highest_nits() : 0;
  const float exponent = 1 / (static_cast<float>(gamma) / 1000);
  const float raw = std::pow(std::max(0.0f, share), exponent) * static_cast<float>(dbv_max) + 0.5f;
  const u32 dbv = raw < static_cast<float>(dbv_max) ? static_cast<u32>(raw) : dbv_max;
  return dbv ? std::max(dbv, dbv_min) : 0;
}

float OledCalibration::to_nits(u32 dbv) const {
  if (gamma == 0) return -1;
  const float share = dbv_max ? static_cast<float>(dbv) / static_cast<float>(dbv_max) : 0;
  const float nits = highest_nits() * std::pow(share, static_cast<float>(gamma) / 1000);
  return std::max(std::min(nits, highest_nits()), static_cast<float>(min_nits) / 65536);
}

OledCalibration::PeakBrightnessLimit OledCalibration::limit_peak_brightness(u32 dbv,
                                                                            float picture_level) const {
  const auto ratio = [](u32 dividend, u32 divisor) { return divisor ? dividend / divisor : 0; };
  const auto& from = peak_thresholds;
  const u32 average =
      static_cast<u32>(static_cast<s32>(static_cast<float>(hardware_dbv_max) * picture_level));
  // If `dbv` is below the threshold, the difference wraps around. `reduction` is then larger than `dbv`, so it is
  // ignored below.
  const u32 light = ratio((dbv - from.dbv) * average, dbv_max - from.dbv);
  if (light <= from.light) return {dbv, average, light, 0};
  const u32 reduction =
      ratio((dbv_max - from.activation) * (light - from.light), hardware_dbv_max - from.light);
  const u32 limited = reduction <= dbv && dbv - reduction >= dbv_min ? dbv - reduction : dbv;
  return {limited, average, light, reduction};
}

// The record contains a header, the highest brightness in nits and in the panel's own unit (DBV), and then further
// pairs of nits and DBV in descending order.
std::optional<MeasuredBrightness> read_measured_brightness(std::span<const std::byte> record) {
  constexpr std::size_t kHead = 3, kDefaultSize = 92;
  constexpr const char* kLogName = "loadCalibration";  // the log shows the caller's name
  const auto words = read_big_endian_words(record);
  if (words.size() < kHead) return std::nullopt;
  const std::size_t pairs = (words.size() - kHead) / 2;
  ltq_log(kLtqEvents, "%s: major=0x%x minor=0x%x\n", kLogName, words[0] & 0xFF, words[0] >> 8);
  ltq_log(kLtqEvents, "%s: maxNits-maxDBV=%d-%d \n", kLogName, words[1] >> 16, words[2] >> 16);
  for (std::size_t i = 0; i < pairs; ++i)
    ltq_log(kLtqCalls, "%s: nits-dbv=%d-%d, i=%d \n", kLogName, words[kHead + 2 * i] >> 16,
            words[kHead + 2 * i + 1] >> 16, static_cast<int>(i));
  const auto as_fixed = [](u32 word) { return static_cast<s32>(static_cast<float>(static_cast<s32>(word))); };
  const u32 lowest = pairs ? words[kHead + 2 * (pairs - 1)] : words[1];
  const MeasuredBrightness measured{as_fixed(words[1]), as_fixed(lowest), words[2] >> 16};
  ltq_log(kLtqEvents, "%s: %s maxNits= %u maxDBV= %u minNits= %u \n", kLogName,
          record.size() == kDefaultSize ? "BacklightCalibrationTable" : "loop parsing",
          measured.max_nits >> 16, measured.dbv_max, measured.min_nits >> 16);
  if (measured.max_nits <= 0 || !measured.dbv_max) return std::nullopt;  // the factory wrote no values
  return measured;
}
