#include "soc/hub/sn1902036.h"

#include <algorithm>
#include <cmath>

#include "hub/sensors/adc/registers.h"

namespace soc {
using namespace sn1902036;
namespace {
constexpr double kFullScaleMillivolts[] = {6144, 4096, 2048, 1024, 512, 256, 256, 256};
constexpr u32 kSampleRatesHz[] = {8, 16, 32, 64, 128, 250, 475, 860};
}  // namespace

Sn1902036::Sn1902036(ChipInterface& chip) : ChipWithFifo(chip, {.value_bytes = 2}, 1) { reset(); }

void Sn1902036::reset() {
  registers_ = {0, Configuration::kResetValue, 0x8000, 0x7FFF};
  set_watermark(0);
  set_sample_period(0);
  flush();
}

u32 Sn1902036::read_register(u32 number) {
  if (number != kResult) return registers_[number % registers_.size()];
  if (level()) registers_[kResult] = static_cast<u16>(pop_value());
  return registers_[kResult];
}

void Sn1902036::write_register(u32 number, u32 value) {
  if (number == kResult) return;
  registers_[number % registers_.size()] = static_cast<u16>(value);
  const Configuration configuration{registers_[kConfiguration]};
  set_watermark(configuration.comparator != 3 && registers_[kHighThreshold] & 0x8000);
  set_sample_period(configuration.single_shot ? 0 : kSecond / kSampleRatesHz[configuration.rate]);
}

std::vector<u32> Sn1902036::measure(Time) {
  flush();  // drops the previous result if it was not read
  const Configuration configuration{registers_[kConfiguration]};
  const double part =
      std::clamp(inputs[configuration.input] / kFullScaleMillivolts[configuration.gain], -1.0, 1.0);
  return {static_cast<u16>(std::lround(part * 32767))};
}

}  // namespace soc
