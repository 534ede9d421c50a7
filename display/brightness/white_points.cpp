#include "display/brightness/white_points.h"

#include "display/brightness/log.h"

bool convert_white_points(u32 version, std::span<u32> words, const OledCalibration* calibration) {
  if (version == kWhitePointsByNits) return true;
  if (version != kWhitePointsByDbv) return false;
  words[0] = kWhitePointsByNits;
  for (std::size_t i = 1; i < words.size(); i += 4) {
    const u32 dbv = static_cast<u32>(static_cast<float>(words[i]) / 65536);
    const float nits = calibration ? calibration->to_nits(dbv) : -1;
    const u32 fixed = static_cast<u32>(static_cast<s32>(nits * 65536));
    ltq_log(kLtqEvents, "%s: parsing; DBV_fixed= %u DBV= %u nits= %u nits_fixed= %u \n",
            "processWhitepointCorrectionTable2", words[i], dbv, fixed >> 16, fixed);
    words[i] = fixed;
  }
  return true;
}
