// Curves that consist of several pieces. The host describes them in nested records for the compensation of lateral
// leakage.
#pragma once
#include <span>
#include <vector>

#include "common/types.h"

// Reads data within the limits of a record and of all records that contain it. Returns zeros after the end.
class NestedRecordReader {
 public:
  explicit NestedRecordReader(std::span<const u8> bytes)
      : bytes_(bytes), remaining_(static_cast<u32>(bytes.size())) {}
  NestedRecordReader(NestedRecordReader& parent, u32 size) : parent_(&parent), remaining_(size) {}

  u8 read_byte();
  u32 read_word();         // little-endian
  double read_rational();  // reads a numerator and a denominator
  u32 remaining() const { return remaining_; }
  bool is_exhausted() const { return is_exhausted_; }

 private:
  bool can_read() const { return !is_exhausted_ && remaining_ && (!parent_ || parent_->can_read()); }

  NestedRecordReader* parent_ = nullptr;
  std::span<const u8> bytes_{};  // data of the outermost record
  u32 remaining_;
  bool is_exhausted_ = false;
};

struct CurveSegment {
  // The function of the piece. A piece of any other kind returns its input.
  enum Function : u32 { kPolynomial = 1, kPower = 2, kSrgbEncode = 3, kSrgbDecode = 4 };

  double start;  // the lowest input that this piece is used for
  u32 kind;
  // For a polynomial: its coefficients, from the highest power. For a power c * (a * x + b)^e + d: a, c, b, d, e.
  std::vector<double> parameters;
};
// The pieces must be sorted by descending start.
double evaluate_curve(std::span<const CurveSegment> curve, double x);
