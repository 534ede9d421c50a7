// Functions that convert a pressure in pascals to an altitude in the standard atmosphere, in metres above sea level,
// and back.
#pragma once
#include <cmath>

inline float altitude_from_pressure(float pressure) {
  return 44330.77f * (1 - std::pow(pressure / 101325, 0.19026324f));
}
inline float pressure_at_altitude(float altitude) {
  return 101325 * std::pow(1 - altitude / 44330.77f, 5.255876f);
}
