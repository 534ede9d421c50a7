#include "display/brightness/brightness_oled.h"

#include <cstddef>
#include <cstring>

#include "common/bytes.h"
#include "display/brightness/built_in_calibration.h"
#include "display/brightness/log.h"
#include "display/expert/platform_expert.h"
#include "display/platform/boot_args.h"
#include "kit/services/driver.h"
#include "kit/work/time.h"

namespace {
struct CalibrationKey {
  const char* name;
  std::size_t offset;
  bool is_required = false;
  const char* kind = "uint32_t";
};
constexpr CalibrationKey kCalibrationKeys[] = {
    {"LmaxProduct", offsetof(OledCalibration, max_nits), true, "IOFixed"},
    {"LmidProduct", offsetof(OledCalibration, mid_nits), true, "IOFixed"},
    {"LminProduct", offsetof(OledCalibration, min_nits), true, "IOFixed"},
    {"DBVMin", offsetof(OledCalibration, dbv_min), true},
    {"DBVMax", offsetof(OledCalibration, dbv_max), true},
    {"panel-gamma", offsetof(OledCalibration, gamma), true},
    {"hardware-dbv-max", offsetof(OledCalibration, hardware_dbv_max)},
    {"plc-enabled", offsetof(OledCalibration, limits_peaks)},
    {"plc-lv-threshold", offsetof(OledCalibration, peak_thresholds.light)},
    {"plc-activate-threshold", offsetof(OledCalibration, peak_thresholds.activation)},
    {"plc-dbv-threshold", offsetof(OledCalibration, peak_thresholds.dbv)},
};

int fixed_to_int(s32 fixed) { return fixed / 65536; }
}  // namespace

bool BrightnessUtil::processWhitepointCorrectionTable2(u32, u32*, u32) {
  ZLK_ASSERT(false, "false", "BrightnessUtil::processWhitepointCorrectionTable should never be called.");
  return false;
}

bool BrightnessOLED::start(ZLKService* provider) {
  const auto calibration = read_calibration_properties();
  set_calibration(calibration);
  if (calibration) {
    ltq_log(kLtqEvents, "Backlight calibration: dbvMin = %d, dbvMax = %d, panelGamma = %d, nitsMax = %d",
            calibration->dbv_min, calibration->dbv_max, calibration->gamma,
            fixed_to_int(calibration->max_nits));
    exportBacklightCalibration();
    u8 limits = calibration->limits_peaks != 0;
    parse_boot_arg("ltq_plc_enabled_on_pyx", &limits, sizeof limits);
    limits_peaks_ = limits;
  } else {
    zlk_log(kLogErrors, "Failed to load calibration. BrightnessUtil will not be able to convert correctly");
  }
  registerService();
  power_log_.watch();
  return ZLKService::start(provider);
}

std::optional<OledCalibration> BrightnessOLED::read_calibration_properties() const {
  OledCalibration calibration{};
  u32 missing = 0;
  for (const CalibrationKey& key : kCalibrationKeys) {
    const auto value = getPropertyByName(key.name);
    const auto* const data = _ZLKDynamicCast<ZLKData>(value.get());
    if (data && data->getLength() == sizeof(u32)) {
      std::memcpy(reinterpret_cast<std::byte*>(&calibration) + key.offset, data->getBytesNoCopy(),
                  sizeof(u32));
      continue;
    }
    missing += key.is_required;
    if (value)
      zlk_log(kLogErrors, "Can't get %s value for key \"%s\" from %s object (size %lu)", key.kind, key.name,
              value->class_name(), data ? static_cast<unsigned long>(data->getLength()) : 0);
  }
  if (missing) {
    zlk_log(kLogErrors, "Failed to read calibration, returning nullPtr");
    return std::nullopt;
  }
  if (!calibration.hardware_dbv_max) calibration.hardware_dbv_max = calibration.dbv_max;
  return calibration;
}

std::optional<OledCalibration> BrightnessOLED::calibration() const {
  const LockGuard lock(calibration_lock_);
  return calibration_;
}
void BrightnessOLED::set_calibration(const std::optional<OledCalibration>& calibration) {
  const LockGuard lock(calibration_lock_);
  calibration_ = calibration;
}

void BrightnessOLED::exportBacklightCalibration() {
  const auto known = calibration();
  if (!known) return;
  const auto parameters = ZLKDictionary::withCapacity(6);
  const auto add = [&](const char* key, s32 nits) {
    parameters->setObject(key, ZLKNumber::withNumber(static_cast<u32>(nits)));
  };
  add("lMaxProduct", known->max_nits);
  add("lMidProduct", known->mid_nits);
  add("lMinProduct", known->min_nits);
  add("lMaxPanel", known->max_nits);
  add("lMidPanel", known->mid_nits);
  add("lMinPanel", known->min_nits);
  PYXExpert::instance()->setPropertyByName("backlight-calibration-parameters", parameters);
  ltq_log(kLtqEvents, "%s: backlight-calibration-parameters were successfully updated in PYXExpert.\n",
          __func__);
}

u32 BrightnessOLED::nitsToDBV(float nits) {
  const auto known = calibration();
  const u32 dbv = known ? known->to_dbv(nits) : kNoDBV;
  if (dbv == kNoDBV) {
    zlk_log(kLogErrors, known ? "Panel gamma is found to be 0. But it shouldn't be zero!"
                              : "No calibration data found. Cannot convert nits to uint32_t");
    return kNoDBV;
  }
  last_nits_ = nits;
  report(nits, dbv);
  ltq_log(kLtqEvents, "%d nits / 10000 = %d dbv, maxNits: %d", static_cast<int>(nits * 10000), dbv,
          fixed_to_int(known->max_nits));
  return dbv;
}

u32 BrightnessOLED::nitsToDBVWithPLC(float nits, float average_level) {
  const u32 dbv = nitsToDBV(nits);
  if (dbv == kNoDBV || !limits_peaks_ || dbv == 0) return dbv;
  const auto limit = calibration()->limit_peak_brightness(dbv, average_level);
  ltq_log(kLtqEvents, "nits=%d/10000 dbv=%d capped_dbv=%d APL=%d/100 avgLum=%d lv_abs=%d dbvDelta=%d",
          static_cast<int>(nits * 10000), dbv, limit.dbv, static_cast<int>(average_level * 100),
          limit.average, limit.light, limit.reduction);
  return limit.dbv;
}

float BrightnessOLED::dbvToNits(u32 dbv) {
  const auto known = calibration();
  if (known) return known->to_nits(dbv);
  zlk_log(kLogErrors, "No calibration data found. Cannot convert DBV to nits");
  return -1;
}

void BrightnessOLED::report(float nits, u32 dbv) {
  const auto power_log = power_log_.get();
  if (!power_log) return;
  const u64 now = pyx_time_now_us();
  const auto event = ZLKDictionary::withCapacity(4);
  event->setObject("mNits", ZLKNumber::withNumber(static_cast<u64>(static_cast<s64>(nits * 1000))));
  event->setObject("iDAC", ZLKNumber::withNumber(dbv));
  event->setObject("logEvent", ZLKString::withCStringNoCopy("Display (Event Forward)"));
  event->setObject("timestamp", ZLKNumber::withNumber(now));
  power_log->post(event);
  ltq_log(kLtqCalls, "%s: event=%s ZLKSystemTime=%llu success=%d \n", "powerLogPostEvent",
          "Display (Event Forward)", static_cast<unsigned long long>(now), 1);
}

namespace {
constinit BrightnessOLED service;

template <typename Value>
constexpr NumberAsData word(Value value) {
  return NumberAsData(static_cast<u32>(value));
}
constexpr const OledCalibration& kPanelCalibration = kBuiltInCalibration;
constexpr Property kBrightnessProperties[] = {
    {"LmaxProduct", word(kPanelCalibration.max_nits)},
    {"LmidProduct", word(kPanelCalibration.mid_nits)},
    {"LminProduct", word(kPanelCalibration.min_nits)},
    {"max-nit-value", word(kPanelCalibration.max_nits)},
    {"DBVMin", word(kPanelCalibration.dbv_min)},
    {"DBVMax", word(kPanelCalibration.dbv_max)},
    {"hardware-dbv-max", word(kPanelCalibration.hardware_dbv_max)},
    {"panel-gamma", word(kPanelCalibration.gamma)},
    {"plc-enabled", word(kPanelCalibration.limits_peaks)},
    {"plc-lv-threshold", word(kPanelCalibration.peak_thresholds.light)},
    {"plc-activate-threshold", word(kPanelCalibration.peak_thresholds.activation)},
    {"plc-dbv-threshold", word(kPanelCalibration.peak_thresholds.dbv)}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord brightness_driver = make_static_driver(service, ServiceId::brightness, "brightness-service",
                                                       ServiceId::platform_expert, kBrightnessProperties);
