#include "sense/variants/first_generation/skin_contact/light_calibration.h"

#include <iterator>

#include "kernel/crash.h"
#include "sense/optical/gain_control/model.h"
#include "sense/skin_contact/contact/calibration.h"

namespace {
constexpr u32 kLedCount = 13, kPhotodiodeCount = 4, kGainCount = 8;

struct LightCalibration {
  u8 magic, version;
  u16 size;
  float coefficients[kLedCount][kPhotodiodeCount];
  float models[kLedCount][kGainCount];
};
static_assert(sizeof(LightCalibration) <= sizeof contact_calibration);

const LightCalibration& calibration() {
  return *reinterpret_cast<const LightCalibration*>(contact_calibration);
}

u32 led_of(u32 measurement) {
  constexpr u8 kNone = kLedCount;
  constexpr u8 kLedOf[] = {kNone, 0,     1,     2,     3,     4,     5,     6,     7,     8,  9,  10, 11,
                           kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, 12, 12, 9,  11};
  const u32 led = measurement < std::size(kLedOf) ? kLedOf[measurement] : kNone;
  if (led == kNone) KSQ_abort("[GET_KDCE_HW_CAL_LED_IDX]: invalid meas_idx");
  return led;
}
}  // namespace

float quolla_get_kDCE_hw_cal_led_idx(u32 measurement, u32 photodiode) {
  return calibration().coefficients[led_of(measurement)][photodiode % kPhotodiodeCount];
}
float led_brightness(u32 measurement, u32 gain) {
  return calibration().models[led_of(measurement)][agc_gain_code(gain)];
}
