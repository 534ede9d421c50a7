// Generates the decimal digits of a number one by one, without a buffer.
#pragma once
#include "common/types.h"

class DecimalDigits {
 public:
  explicit DecimalDigits(double value);  // `value` must be finite and not negative

  // Returns the next digit, first those before the decimal point; the first one is 0 only for values below 1.
  unsigned next();
  // Returns how many digits before the decimal point are still to come. At the beginning, this is at least one, because
  // values below 1 begin with a 0.
  int digits_before_point() const { return digits_before_point_; }

  // Returns which of the next `count` digits change when the number is rounded to them, with ties to even:
  // - `count`: no digit changes
  // - 0 to `count` - 1: the index of the digit that grows by one; the digits after it become 0
  // - -1: all digits become 0, and a 1 is put before them
  int rounding_position(int count) const;

 private:
  u64 whole_;
  u64 unit_ = 1;  // place value of the next digit in `whole_`, a power of ten; 0 after the last digit
  unsigned __int128 fraction_;  // in units of 2^-128
  int digits_before_point_ = 1;
};
