// What the factory has found out about this amplifier, and about the sensor in its neighbourhood. The host tells it as
// records, at any time; what it does not tell has built-in values.
#pragma once
#include <array>
#include <optional>

#include "hub/audio/graph/property.h"

// In the order of the host's records.
struct AmplifierBoost {
  u32 integral, proportional, error_filter, idle, discontinuous;
};
struct AmplifierProtection {
  u32 threshold, attenuation, options;
};

// The host's records begin with a tag and a version, and end with a number with which all bytes before it add up to 0.
constexpr u32 kHallSensorTag = 'vibe', kVariantTag = 'zand';
constexpr u64 kHallSensorRecordSize = 592, kVariantRecordSize = 10;

class AmplifierCalibration {
 public:
  // They check and keep a record.
  IoStatus take_hall_sensor(Bytes record);
  IoStatus take_variant(Bytes record);

  // They tell the chip.
  IoStatus configure_boost_coefficients() const;
  IoStatus configure_hall_sensor_ctrl() const;
  IoStatus configureAmpBPEOverRide() const;
  IoStatus configure_top() const;  // what it forgets when it is switched off

  bool is_variant() const { return variant[5] == 1; }

  std::array<u8, kHallSensorRecordSize> hall_sensor{};
  std::array<u8, kVariantRecordSize> variant{};
  AmplifierBoost boost{}, variant_boost{};
  AmplifierProtection protection{}, variant_protection{};
  bool has_hall_sensor = false, has_boost = false, has_protection = false;
  bool has_variant_boost = false, has_variant_protection = false;
};
