// Factory calibration of the amplifier and of the Hall sensor next to it. The host can send the records at any time;
// without them, built-in values are used.
#pragma once
#include <array>
#include <optional>

#include "hub/audio/graph/property.h"

// Coefficients of the boost converter, in the order of the host's record.
struct AmplifierBoostCoefficients {
  u32 integral, proportional, error_filter, idle, discontinuous;
};
struct AmplifierProtectionSettings {
  u32 threshold, attenuation, options;
};

// The host sends two records: the calibration of the Hall sensor, and the variant record, which can select the
// alternative settings `variant_boost` and `variant_protection`. Both begin with a tag and a version, and end with a
// checksum that makes the sum of all bytes 0.
constexpr u32 kHallSensorTag = 'vibe', kVariantTag = 'zand';
constexpr u64 kHallSensorRecordSize = 592, kAmplifierVariantRecordSize = 10;

class AmplifierCalibration {
 public:
  // These functions check and store a record from the host.
  IoStatus store_hall_sensor_calibration(Bytes record);
  IoStatus store_amplifier_variant_record(Bytes record);

  // These functions write the calibration to the chip.
  IoStatus configure_boost_coefficients() const;
  IoStatus configure_hall_sensor() const;
  IoStatus configureAmpBPEOverRide() const;
  // Writes the settings that the chip loses when its shared part (AmplifierPower::kCommonCircuits) is off.
  IoStatus restore_common_circuit_settings() const;

  bool uses_variant_settings() const { return variant[5] == 1; }
  // Returns whether the host has set `protection`, directly or by selecting the alternative settings.
  bool has_own_protection() const { return has_protection || uses_variant_settings(); }

  std::array<u8, kHallSensorRecordSize> hall_sensor{};
  std::array<u8, kAmplifierVariantRecordSize> variant{};
  AmplifierBoostCoefficients boost{}, variant_boost{};
  AmplifierProtectionSettings protection{}, variant_protection{};
  bool has_hall_sensor = false, has_boost = false, has_protection = false;
  bool has_variant_boost = false, has_variant_protection = false;
};
