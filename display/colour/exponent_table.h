// A table with which `table_pow` calculates powers with a fixed exponent: the numbers 1/2, 3/4, 7/8 and so on, and each
// of them raised to this exponent, all rounded to six digits.
#pragma once
#include <array>

#include "common/constant_maths.h"

struct ExponentTable {
  struct TableEntry {
    double limit, power;
  };
  std::array<TableEntry, 12> steps{};

  constexpr explicit ExponentTable(double exponent) {
    double gap = 1;
    for (TableEntry& step : steps) {
      gap /= 2;
      step = {round_to_six_digits(1 - gap), round_to_six_digits(constant::pow(1 - gap, exponent))};
    }
  }

 private:
  static constexpr double round_to_six_digits(double value) {
    double scale = 1e6;
    while (value * scale < 1e5) scale *= 10;
    return static_cast<double>(static_cast<long long>(value * scale + 0.5)) / scale;
  }
};
