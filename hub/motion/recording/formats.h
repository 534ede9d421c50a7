// Formats in which sensor samples are compressed for the host.
#pragma once
#include "hub/motion/core/samples.h"
#include "hub/motion/recording/delta_encoder.h"

constexpr std::array<u8, 8> kAccelerationBitWidths = {5, 6, 7, 8, 9, 10, 13, 24};
constexpr DeltaFormat kAccelerationFormat = {1, 3, 8'388'607, kAccelerationBitWidths, 982},
                      kFallFormat = {3, 3, 8'388'607, kAccelerationBitWidths, 982},
                      kRotationFormat = {2, 4, 524'287, {4, 5, 6, 7, 8, 9, 11, 20}, 981},
                      kPressureFormat = {5, 2, 65'535, {4, 5, 6, 7, 8, 10, 13, 17}, 988};

inline QVRDeltaEncoder::Values to_recorded_values(Vector3 v, float scale) {
  return {static_cast<s32>(scale * v.x), static_cast<s32>(scale * v.y), static_cast<s32>(scale * v.z)};
}
inline QVRDeltaEncoder::Values to_recorded_acceleration(Vector3 acceleration) {
  return to_recorded_values(acceleration, 4096);
}
inline QVRDeltaEncoder::Values to_recorded_pressure(const PressureSample& entry) {
  return {static_cast<s32>((entry.pressure * 0.001f - 90) * 4096),
          static_cast<s32>(entry.temperature * 0.1f * 4096)};
}
