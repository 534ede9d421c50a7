// Corrections for disturbances of the compass inside the watch: electric currents, non-orthogonal axes, and
// temperature. The host provides the coefficients and the currents. Fields are in microtesla.
#pragma once
#include <array>

#include "common/types.h"

using MagneticField = std::array<float, 3>;
using FieldMatrix = std::array<MagneticField, 3>;  // a matrix, stored row by row
constexpr FieldMatrix kIdentityMatrix{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};

MagneticField operator*(const FieldMatrix& matrix, const MagneticField& field);
FieldMatrix inverse(const FieldMatrix& matrix);  // the matrix must be invertible

inline void add(MagneticField& field, const MagneticField& coefficients, float amount) {
  for (u32 i = 0; i < field.size(); ++i) field[i] += coefficients[i] * amount;
}

struct ChargerCorrection {
  u8 version = 0;  // only version 2 has an effect
  MagneticField coefficients{};
  float input = 0;

  void apply(MagneticField& field) const {
    if (version == 2) add(field, coefficients, -input);
  }
};

// Corrects the influence of a current that can flow in both directions, with separate coefficients for each direction.
struct ElectricCurrentCorrection {
  u8 mode = 0;  // values above 1 disable the correction
  MagneticField negative{}, positive{};
  float input = 0;

  bool is_on() const { return mode <= 1; }
  void apply(MagneticField& field) const {
    if (is_on()) add(field, input < 0 ? negative : positive, input);
  }
};

struct TemperatureCorrection {
  u32 mode = 0;  // 0: off
  MagneticField coefficients{};
};
