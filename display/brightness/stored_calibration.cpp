// Loads the calibration that the host has stored, and publishes it in the format that other services need.
#include "display/brightness/big_endian_words.h"
#include "display/brightness/brightness_oled.h"
#include "display/brightness/log.h"
#include "display/brightness/white_points.h"
#include "display/expert/platform_expert.h"

namespace {
constexpr const char *kMeasuredBrightnessKey = "OLED-backlight-calibration",
                     *kWhitePointsKey = "display-backlight-compensation";

Ref<ZLKData> read_data_property(const char* key, const char* function) {
  const auto data = _ZLKDynamicCast<ZLKData>(PYXExpert::instance()->getPropertyByName(key));
  if (data)
    ltq_log(kLtqEvents, "%s: %s length=%zu\n", function, key, std::size_t{data->getLength()});
  else
    ltq_log(kLtqEvents, "%s: %s not found\n", function, key);
  return data;
}
}  // namespace

void BrightnessOLED::message(u32 type, u64 argument, ZLKService&) {
  const ZLKString* const key = type == kPYXMessageTypeProperty ? changed_property(argument) : nullptr;
  if (!key) return;
  if (key->isEqualToCString(kMeasuredBrightnessKey)) {
    const LockGuard lock(reload_lock_);
    loadCalibration();
  } else if (key->isEqualToCString(kWhitePointsKey)) {
    const LockGuard lock(reload_lock_);
    loadAndExportWhitepointCorrectionTable2();
  }
}

void BrightnessOLED::loadCalibration() {
  const auto data = read_data_property(kMeasuredBrightnessKey, __func__);
  if (!data || data->getLength() == 0) return;
  auto known = calibration();
  if (known)
    ltq_log(kLtqEvents, "%s: Original maxNits= %u maxDBV= %u minNits= %u \n", __func__,
            known->max_nits / 65536, known->dbv_max, known->min_nits / 65536);
  const auto measured = read_measured_brightness(data->bytes());
  if (!known || !measured) {
    zlk_log(kLogErrors, "%s: %s is not used", __func__, kMeasuredBrightnessKey);
    return;
  }
  known->max_nits = measured->max_nits;
  known->min_nits = measured->min_nits;
  known->dbv_max = measured->dbv_max;
  set_calibration(known);
  ltq_log(kLtqEvents, "%s: Calibrated maxNits= %u maxDBV= %u minNits= %u \n", __func__,
          measured->max_nits / 65536, measured->dbv_max, measured->min_nits / 65536);
  loadAndExportWhitepointCorrectionTable2();
}

void BrightnessOLED::loadAndExportWhitepointCorrectionTable2() {
  const auto data = read_data_property(kWhitePointsKey, __func__);
  if (!data) {
    exportWhitepointCorrectionTable2({});
    return;
  }
  if (data->getLength() == 0) return;
  auto words = read_big_endian_words(data->bytes());
  bool is_table = is_white_point_table(words.size());
  if (is_table) {
    const u32 version = words[0] & 0xFF;
    ltq_log(kLtqEvents, "%s: major=0x%x\n", __func__, version);
    is_table = processWhitepointCorrectionTable2(version, words.data(), static_cast<u32>(words.size()));
  }
  if (!is_table) {
    exportWhitepointCorrectionTable2({});
    return;
  }
  for (u32& word : words) word = __builtin_bswap32(word);
  exportWhitepointCorrectionTable2(std::as_bytes(std::span(words)));
}

bool BrightnessOLED::processWhitepointCorrectionTable2(u32 version, u32* words, u32 count) {
  const auto known = calibration();
  return convert_white_points(version, {words, count}, known ? &*known : nullptr);
}

void BrightnessOLED::exportWhitepointCorrectionTable2(std::span<const std::byte> table) {
  constexpr const char* kConverted = "display-backlight-compensation-v1";
  PYXExpert::instance()->setPropertyByName(kConverted, table.empty() ? nullptr : ZLKData::withBytes(table));
  if (!table.empty())
    ltq_log(kLtqEvents, "%s: %s was successfully updated in PYXExpert.\n", __func__, kConverted);
}
