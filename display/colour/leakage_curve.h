// Curves in pieces, as the host describes them in nested records for the lateral-leakage compensation.
#pragma once
#include <span>
#include <vector>

#include "common/types.h"

// Reads bytes within a limit, and within those of all records around. Past an end it gives zeros.
class NestedReader {
 public:
  explicit NestedReader(std::span<const u8> bytes) : bytes_(bytes), left_(static_cast<u32>(bytes.size())) {}
  NestedReader(NestedReader& parent, u32 size) : parent_(&parent), left_(size) {}

  u8 read_byte();
  u32 read_word();         // little-endian
  double read_rational();  // numerator and denominator
  u32 left() const { return left_; }
  bool is_exhausted() const { return is_exhausted_; }

 private:
  bool can_read() const { return !is_exhausted_ && left_ && (!parent_ || parent_->can_read()); }

  NestedReader* parent_ = nullptr;
  std::span<const u8> bytes_{};  // of the outermost one
  u32 left_;
  bool is_exhausted_ = false;
};

struct Curvelet {
  enum Kind : u32 { kPolynomial = 1, kPower = 2, kSrgbEncode = 3, kSrgbDecode = 4 };  // others: as it is

  double start;  // the lowest figure that it is for
  u32 kind;
  std::vector<double>
      parameters;  // of a polynomial the highest power first; of a power a, c, b, d and the exponent
};
double evaluate_curve(std::span<const Curvelet> curve, double x);  // from the highest start to the lowest
