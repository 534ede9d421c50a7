// Functions of <cmath> for tables that are computed at compile time, where C++ does not offer them yet. They compute
// with more digits than they return, so that even the last digit is nearly always right. At run time, <cmath> is much
// faster.
#pragma once

namespace constant {
namespace precise {
constexpr long double kLn2 = 0.693147180559945309417232121458176568L;

constexpr long double exponential(long double x) {
  int twos = static_cast<int>(x / kLn2);
  x -= twos * kLn2;
  long double sum = 1, term = 1;
  for (int n = 1; sum + term != sum; ++n) sum += term *= x / n;
  for (; twos > 0; --twos) sum *= 2;
  for (; twos < 0; ++twos) sum /= 2;
  return sum;
}

constexpr long double logarithm(long double x) {
  long double twos = 0;
  for (; x > 1.5L; x /= 2) ++twos;
  for (; x < 0.75L; x *= 2) --twos;
  const long double ratio = (x - 1) / (x + 1);
  long double sum = 0, power = ratio;
  for (int n = 1; sum + power / n != sum; n += 2, power *= ratio * ratio) sum += power / n;
  return twos * kLn2 + 2 * sum;
}

// Returns sin(angle + right_angles * 90°). Subtracts multiples of 90° from the angle first. The value of 90° is the sum
// of two constants, since the rounding error of one constant would be as large as a result near 0.
constexpr long double sine(double angle, int right_angles) {
  constexpr long double kRightAngle = 0x1.921fb54442d18p0L, kRest = 6.12323399573676603586882014729198e-17L;
  const int nearest = static_cast<int>(static_cast<double>(angle / kRightAngle) + (angle < 0 ? -0.5 : 0.5));
  const long double x = angle - nearest * kRightAngle - nearest * kRest;
  const unsigned quarter = static_cast<unsigned>(nearest + right_angles) % 4;
  int n = quarter % 2 ? 0 : 1;
  long double sum = 0, term = n ? x : 1;
  for (; sum + term != sum; n += 2, term *= -x * x / (n * (n - 1))) sum += term;
  return quarter < 2 ? sum : -sum;
}
}  // namespace precise

constexpr double sin(double angle) { return static_cast<double>(precise::sine(angle, 0)); }
constexpr double cos(double angle) { return static_cast<double>(precise::sine(angle, 1)); }
constexpr double tan(double angle) {
  return static_cast<double>(precise::sine(angle, 0) / precise::sine(angle, 1));
}
constexpr double pow(double base, double exponent) {  // `base` must not be negative
  return base == 0 ? 0 : static_cast<double>(precise::exponential(exponent * precise::logarithm(base)));
}
}  // namespace constant
