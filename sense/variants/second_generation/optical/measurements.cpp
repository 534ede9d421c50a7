#include "sense/variants/second_generation/optical/measurements.h"

#include <iterator>

#include "kernel/crash.h"

namespace {
constexpr u8 kNoResource = 255;
constexpr struct {
  u8 resource, slot, led;
} kMeasurements[] = {{0, 0, 2}, {0, 1, 4}, {0, 0, 2}, {0, 1, 4},           {0, 1, 4},           {0, 2, 5},
                     {0, 3, 6}, {0, 4, 7}, {1, 0, 2}, {1, 1, 2},           {1, 0, 3},           {1, 1, 3},
                     {1, 2, 2}, {0, 2, 6}, {0, 3, 5}, {0, 2, 7},           {0, 1, 5},           {0, 3, 4},
                     {0, 4, 6}, {0, 5, 2}, {0, 6, 3}, {kNoResource, 0, 0}, {kNoResource, 0, 0}, {0, 5, 2}};

bool measurement_exists(u32 measurement) {
  return measurement < std::size(kMeasurements) && kMeasurements[measurement].resource != kNoResource;
}

// Each pattern lists the measurements in the slots 0 to 6. The chip measures the first slots, up to the largest number
// that an algorithm requests. If only gain control requests measurements, the chip measures all seven slots.
constexpr u8 kRotatedSpotMeasurementPattern[] = {0, 4, 15, 14, 18, 19, 20},
             kSpotMeasurementPattern[] = {0, 16, 13, 17, 7, 19, 20},
             kAllLightsMeasurementPattern[] = {0, 4, 5, 6, 7, 19, 20},
             kContinuousMeasurementPattern[] = {2, 4, 5, 6, 7, 19, 20},
             kBandPassMeasurementPattern[] = {0, 4, 13, 14, 7, 19, 20};
constexpr std::span<const u8> kHeartRateMeasurementPatterns[kHeartRateMeasurementPatternCount] = {
    {},
    {},
    kRotatedSpotMeasurementPattern,
    kSpotMeasurementPattern,
    kAllLightsMeasurementPattern,
    kContinuousMeasurementPattern,
    kBandPassMeasurementPattern,
    kBandPassMeasurementPattern,
    kRotatedSpotMeasurementPattern,
    kSpotMeasurementPattern,
    kContinuousMeasurementPattern};
constexpr u8 kFirstSkinMeasurementPattern[] = {8, 9}, kSecondSkinMeasurementPattern[] = {10, 11},
             kMixedSkinMeasurementPattern[] = {8, 11};
constexpr std::span<const u8> kSkinMeasurementPatterns[kSkinMeasurementPatternCount] = {
    {}, kFirstSkinMeasurementPattern, kSecondSkinMeasurementPattern, kMixedSkinMeasurementPattern};
}  // namespace

u32 hal_res(u32 measurement) {
  if (!measurement_exists(measurement)) KSQ_abort("[HAL] Invalid meas_idx when getting res");
  return kMeasurements[measurement].resource;
}
u32 hal_tslot(u32 measurement) {
  if (!measurement_exists(measurement)) KSQ_abort("[HAL] Invalid meas_idx when getting tslot");
  return kMeasurements[measurement].slot;
}
u32 hal_measurement_led(u32 measurement) {
  return measurement_exists(measurement) ? kMeasurements[measurement].led : 0;
}

std::span<const u8> hal_pattern_measurements(u32 resource, u32 pattern) {
  if (resource)
    return pattern < kSkinMeasurementPatternCount ? kSkinMeasurementPatterns[pattern] : std::span<const u8>();
  return pattern < kHeartRateMeasurementPatternCount ? kHeartRateMeasurementPatterns[pattern]
                                                     : std::span<const u8>();
}
