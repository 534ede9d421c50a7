#include "sense/heart_rate/wrist/decimator.h"

#include <algorithm>
#include <numeric>

#include "common/numeric.h"

namespace {
// The first half of a symmetric low-pass filter with 256 taps, which both stages use. Its pass band ends at 0.18 of the
// Nyquist frequency, and its stop band begins at 0.2. Designed with the Parks-McClellan algorithm; the bands have the
// weights 1 and 10.
constexpr float kHalfFilter[] = {
    -0.0007116517f, -0.0003429137f, -0.0002466429f, -6.928312e-6f,  0.0003500894f,  0.0007552126f,
    0.001112011f,   0.00132215f,    0.001316863f,   0.001078412f,   0.0006567413f,  0.0001591505f,
    -0.0002818828f, -0.0005412081f, -0.0005481182f, -0.0003075534f, 9.456549e-5f,   0.0005171267f,
    0.0008065668f,  0.0008482923f,  0.0006089522f,  0.0001513194f,  -0.0003808897f, -0.0008075306f,
    -0.0009739153f, -0.0008052614f, -0.0003394277f, 0.0002798799f,  0.000845083f,   0.001154039f,
    0.001080843f,   0.0006248559f,  -8.001741e-5f,  -0.0008035695f, -0.00129362f,   -0.001362868f,
    -0.0009593261f, -0.0001931778f, 0.0006906324f,  0.001390294f,   0.001648686f,   0.001346842f,
    0.0005546007f,  -0.0004819214f, -0.001415253f,  -0.00191205f,   -0.001770888f,  -0.001001278f,
    0.000166327f,   0.001347837f,   0.002130238f,   0.002215084f,   0.00152995f,    0.0002678109f,
    -0.001164407f,  -0.002275435f,  -0.002656737f,  -0.002130814f,  -0.000827268f,  0.0008440761f,
    0.002319832f,   0.003071511f,   0.002792538f,   0.001519138f,   -0.0003620087f, -0.002228196f,
    -0.003424821f,  -0.003492765f,  -0.002340811f,  -0.0002997111f, 0.001968482f,   0.003682477f,
    0.004208123f,   0.0032895f,     0.001161237f,   -0.001503873f,  -0.003804027f,  -0.004910146f,
    -0.004360674f,  -0.002245823f,  0.0007899844f,  0.003739201f,   0.005561157f,   0.005544321f,
    0.003576268f,   0.0002215039f,  -0.003432411f,  -0.006121247f,  -0.00683504f,   -0.005188506f,
    -0.001598115f,  0.0028087f,     0.006538723f,   0.008229639f,   0.007136034f,   0.003435052f,
    -0.001767234f,  -0.006752458f,  -0.009743709f,  -0.009521951f,  -0.005896922f,  0.0001417125f,
    0.006670305f,   0.01142157f,    0.01254473f,    0.0092888f,     0.002368406f,   -0.006141063f,
    -0.01338616f,   -0.01664283f,   -0.01427349f,   -0.006416668f,  0.004848028f,   0.0159691f,
    0.02293995f,    0.0225924f,     0.01378311f,    -0.00191258f,   -0.02026599f,   -0.03527694f,
    -0.04068747f,   -0.03173988f,   -0.006692363f,  0.03235708f,    0.07961644f,    0.1267339f,
    0.1646639f,     0.1857967f};
}  // namespace

template <u32 taps>
void Decimator::Window<taps>::push(float value) {
  std::copy_backward(values.begin(), values.end() - 1, values.end());
  values[0] = value;
}

// The first stage works at 200 samples per second: a zero follows each sample of the accelerometer. Therefore, each
// output only needs every other tap, with twice the weight.
//
// The first stage alternately needs three and two new samples for an output, but its outputs must represent times that
// are 2.5 samples apart. Therefore the centre of the stage's filter is a quarter of a sample later than the middle of
// its taps, and every other output uses the reversed filter, whose centre is a quarter of a sample earlier.
Decimator::Decimator() {
  for (u32 i = 0; i < kSecondFilterLength; ++i)
    second_[i] = kHalfFilter[std::min(i, kSecondFilterLength - 1 - i)];
  for (u32 i = 0; i < kFirstFilterLength; ++i) first_[i] = 2 * second_[2 * i];
  reset();
}

void Decimator::reset() {
  for (u32 axis = 0; axis < kAxisCount; ++axis) {
    first_windows_[axis].values.fill(0);
    second_windows_[axis].values.fill(0);
  }
  has_started_ = takes_two_ = false;
  samples_ = halves_ = warm_up_ = next_ = 0;
}

float Decimator::filter_first_stage(u32 axis) const {
  const auto& values = first_windows_[axis].values;
  return takes_two_ ? std::inner_product(values.begin(), values.end(), first_.rbegin(), 0.f)
                    : std::inner_product(values.begin(), values.end(), first_.begin(), 0.f);
}

float Decimator::filter_second_stage(u32 axis) const {
  const auto& values = second_windows_[axis].values;
  return std::inner_product(values.begin(), values.end(), second_.begin(), 0.f);
}

bool Decimator::add(const float (&values)[kAxisCount]) {
  for (u32 axis = 0; axis < kAxisCount; ++axis) first_windows_[axis].push(values[axis]);
  const u32 factor = takes_two_ ? 2 : 3;
  if (++samples_ < factor && has_started_) return false;
  for (u32 axis = 0; axis < kAxisCount; ++axis) second_windows_[axis].push(filter_first_stage(axis));
  has_started_ = true;
  takes_two_ = !takes_two_;
  samples_ = 0;
  return ++halves_ == 5 && add_output();
}

bool Decimator::add_output() {
  halves_ = 0;
  for (u32 axis = 0; axis < kAxisCount; ++axis)
    block_[axis][next_] = float_to_q_sat(26, std::clamp(filter_second_stage(axis), -32.f, 31.9999f));
  if (warm_up_ < kWarmUpOutputCount) {
    ++warm_up_;
    return false;
  }
  next_ = (next_ + 1) % kBlockSize;
  return next_ == 0;
}
