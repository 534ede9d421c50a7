// Converts the brightness of the built-in panel between nits and the panel's own unit (DBV). The calibration is read
// from the properties of this service. When the host provides the factory's measurements of this panel, they replace
// the lowest and highest brightness of the calibration.
#pragma once
#include <optional>

#include "display/brightness/brightness_util.h"
#include "display/brightness/oled_calibration.h"
#include "kit/services/watched_service.h"
#include "kit/system/power_log.h"

class BrightnessOLED : public BrightnessUtil {
  KIT_CLASS(BrightnessOLED, BrightnessUtil);

 public:
  constexpr BrightnessOLED() = default;

  bool start(ZLKService* provider) override;
  void message(u32 type, u64 argument, ZLKService& sender) override;

  u32 nitsToDBV(float nits) override;
  u32 nitsToDBVWithPLC(float nits, float average_level) override;
  float dbvToNits(u32 dbv) override;
  float getLastNits() const override { return last_nits_; }
  bool processWhitepointCorrectionTable2(u32 version, u32* words, u32 count) override;

  void exportBacklightCalibration();

 private:
  void loadCalibration();
  void loadAndExportWhitepointCorrectionTable2();
  // Publishes the table for other services, or removes the published one if `table` is empty.
  static void exportWhitepointCorrectionTable2(std::span<const std::byte> table);

  std::optional<OledCalibration> calibration() const;
  void set_calibration(const std::optional<OledCalibration>& calibration);
  std::optional<OledCalibration> read_calibration_properties() const;
  void report(float nits, u32 dbv);

  _ksq_lock reload_lock_;  // held while data of the host are loaded; conversions can continue
  mutable _ksq_lock calibration_lock_;
  std::optional<OledCalibration> calibration_;  // protected by `calibration_lock_`
  bool limits_peaks_ = false;
  float last_nits_ = 0;
  WatchedService<ZLKPowerLogService> power_log_;
};
