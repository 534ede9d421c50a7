#include "soc/hub/decimator.h"

#include <algorithm>
#include <numeric>

namespace soc {
namespace {
enum Register : u64 { kTapCounts = 0x00, kInput = 0x08, kRate = 0x14, kCoefficients = 0x800 };
constexpr u32 kNegateBit = 1;
constexpr double kCoefficientUnit = 1 << 23;
}  // namespace

u32 Decimator::ratio() const { return (get(kRate) & 0x3FF) + 1; }

void Decimator::load_coefficients() {
  u64 coefficient = kCoefficients;
  for (u32 i = 0; i < stages_.size(); ++i) {
    Stage& stage = stages_[i];
    stage.ratio = get(kRate) >> (10 + 6 * i) & 0x3F;
    stage.taps.resize(get(kTapCounts) >> 8 * i & 0x7F);
    for (double& tap : stage.taps) {
      tap = static_cast<s32>(get(coefficient)) / kCoefficientUnit;
      coefficient += sizeof(u32);
    }
    stage.latest.assign(stage.taps.size(), 0);
  }
}

double Decimator::next(const Input& input) {
  const double sample = next(stages_.size(), input);
  return get(kInput) & kNegateBit ? -sample : sample;
}

double Decimator::next(u32 stages, const Input& input) {
  if (!stages) return input();
  Stage& stage = stages_[stages - 1];
  for (u32 i = 0; i < stage.ratio; ++i) {
    const double sample = next(stages - 1, input);
    if (stage.latest.empty()) continue;
    std::shift_left(stage.latest.begin(), stage.latest.end(), 1);
    stage.latest.back() = sample;
  }
  return std::inner_product(stage.taps.begin(), stage.taps.end(), stage.latest.begin(), 0.0);
}

}  // namespace soc
