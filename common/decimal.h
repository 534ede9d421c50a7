// The decimal digits of a number, one after the other and without a buffer.
#pragma once
#include "common/types.h"

class DecimalDigits {
 public:
  explicit DecimalDigits(double value);  // finite and not negative

  unsigned next();  // the digits before the point, the first of them 0 only below 1, then those behind it
  int before_point() const { return left_; }  // digits still to come before the point, at first one or more

  // Which one of the next `count` digits grows by one when the rest is rounded off, ties to even; the ones
  // behind it become 0. `count`: none. -1: they all become 0 and a 1 comes before them.
  int rounded_at(int count) const;

 private:
  u64 whole_;
  u64 unit_ = 1;                // the value of the next digit in `whole_`, 0 behind its last one
  unsigned __int128 fraction_;  // in 2^-128
  int left_ = 1;
};
