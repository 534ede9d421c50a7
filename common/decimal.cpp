#include "common/decimal.h"

DecimalDigits::DecimalDigits(double value) {
  for (; value >= 0x1p64; value /= 1e16) digits_before_point_ += 16;
  whole_ = static_cast<u64>(value);
  const double fraction = (value - static_cast<double>(whole_)) * 0x1p64;
  const u64 high = static_cast<u64>(fraction);
  const u64 low = static_cast<u64>((fraction - static_cast<double>(high)) * 0x1p64);
  fraction_ = static_cast<unsigned __int128>(high) << 64 | low;
  for (; whole_ / unit_ >= 10; unit_ *= 10) ++digits_before_point_;
}

unsigned DecimalDigits::next() {
  --digits_before_point_;
  if (unit_) {
    const u64 digit = whole_ / unit_;
    whole_ -= digit * unit_;
    unit_ /= 10;
    return static_cast<unsigned>(digit);
  }
  const unsigned __int128 low = static_cast<unsigned __int128>(static_cast<u64>(fraction_)) * 10;
  const unsigned __int128 high = (fraction_ >> 64) * 10 + (low >> 64);
  fraction_ = high << 64 | static_cast<u64>(low);
  return static_cast<unsigned>(high >> 64);
}

int DecimalDigits::rounding_position(int count) const {
  DecimalDigits digits = *this;
  unsigned last = 0;
  int last_below_nine = -1;
  for (int i = 0; i < count; ++i) {
    last = digits.next();
    if (last != 9) last_below_nine = i;
  }
  const unsigned cut = digits.next();
  const bool up = cut > 5 || (cut == 5 && (digits.whole_ || digits.fraction_ || last % 2));
  return up ? last_below_nine : count;
}
