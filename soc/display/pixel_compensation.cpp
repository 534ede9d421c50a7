#include "soc/display/pixel_compensation.h"

namespace soc {
namespace {
enum Register : u64 {
  kControl = 0xB0004,
  kStatus = 0xB0008,
  kDimming = 0xB001C,
  kGain = 0xB0020,
  kAppliedDimming = 0xB0030,
  kTransition = 0xB0034,
  kReset = 0xB0118
};
}  // namespace

void PixelCompensation::written(u64 offset) {
  if (offset == kReset && !is_stuck) registers_.set(kReset, 0);  // it does not take long
}

bool PixelCompensation::follow_frame() {
  const u64 on = registers_.get(kControl) & 1;
  registers_.set(kStatus, on);
  registers_.set(kTransition, 1);
  const u64 before = registers_.get(kAppliedDimming), now = on ? registers_.get(kDimming) : before;
  registers_.set(kAppliedDimming, now);
  return now != before;
}

float pixel_gain(const Storage& registers) {
  constexpr float kOne = 0x1p12f;
  return registers.get(kControl) & 1 ? static_cast<float>(registers.get(kGain)) / kOne : 1;
}

}  // namespace soc
