// Reads curves and colour matrices from the registers of the display pipe.
#pragma once
#include <span>
#include <vector>

#include "soc/display/light.h"
#include "soc/storage.h"

namespace soc {

// A curve is a table of outputs. Its knots determine the inputs of some entries; between two knots, the inputs are
// evenly spaced.
struct CurveKnot {
  u32 entry;
  float input;
};

class CurveTables {  // three curves (red, green and blue), which are stored one after the other
 public:
  CurveTables() = default;
  CurveTables(const RegisterStorage& registers, u64 base, std::span<const CurveKnot> knots, float one);
  CurveTables(std::vector<float> entries, std::span<const CurveKnot> knots)
      : knots_(knots), entries_(std::move(entries)) {}

  Light operator()(const Light& colour) const;

 private:
  float look_up(const float* table, float input) const;

  std::span<const CurveKnot> knots_;
  std::vector<float> entries_;
};

struct MatrixRegisterOffsets {
  // Places of the registers for the values that are added before the matrix, the coefficients of the matrix, and the
  // values that are added after it.
  u64 before, coefficients, after;

  static constexpr MatrixRegisterOffsets from(u64 base) { return {base, base + 12, base + 48}; }
};

class MatrixStage {
 public:
  MatrixStage() = default;
  MatrixStage(const RegisterStorage& registers, const MatrixRegisterOffsets& offsets, u32 before_fraction,
              u32 after_fraction);
  MatrixStage(const RegisterStorage& registers, const MatrixRegisterOffsets& offsets, u32 offset_fraction)
      : MatrixStage(registers, offsets, offset_fraction, offset_fraction) {}

  Light operator()(const Light& colour) const;

 private:
  Light before_{}, after_{};
  std::array<float, 9> rows_{};
};

}  // namespace soc
