#include "soc/hub/bap482.h"

#include <cmath>

#include "hub/sensors/pressure/bap482/registers.h"

namespace soc {
using namespace bap482;
namespace {
constexpr u32 kFifoCapacity = 64;
constexpr double kSampleRatesHz[] = {0.012, 0.023, 0.047, 0.094, 1.88, 3.75,
                                     7.5,   15,    30,    60,    120,  240};  // for rate codes from 1 on

std::vector<u32> encode_calibrated_value(double number) {
  const u32 value = static_cast<u32>(std::lround(number));
  return {value & 0xFF, value >> 8 & 0xFF, value >> 16 & 0xFF};
}
}  // namespace

Bap482::Bap482(ChipInterface& chip, const Wrist& wrist)
    : ChipWithFifo(chip, {}, kFifoCapacity * kSampleSize), wrist_(wrist), stop_(chip, [this] {
        set_sample_period(0);
        registers_[kMeasurement] &= static_cast<u8>(~kRunningBit);
      }) {
  reset();
}

void Bap482::reset() {
  registers_.fill(0);
  registers_[kDeviceId] = kBap482ChipId;
  registers_[kVariant] = kVariantId;
  registers_[kRevision] = 1;
  stop_.cancel();
  set_sample_period(0);
  set_watermark(0);
  enable_fifo(false);
}

u32 Bap482::next_register(u32 number) const { return number == kFifo ? number : number + 1; }

u32 Bap482::read_register(u32 number) {
  if (number == kFifo) return pop_value(0xFF);
  return number == kHeaterTrim ? heater_trim : registers_[number % registers_.size()];
}

void Bap482::write_register(u32 number, u32 value) {
  const bool runs = registers_[kMeasurement] & kRunningBit;
  if (number == kMeasurement && runs && !(value & kRunningBit) && !stop_.is_set()) stop_.set(kConversionTime);
  if (number == kMeasurement && runs) return;
  if (number > kRevision) registers_[number % registers_.size()] = static_cast<u8>(value);
  switch (number) {
    case kInterruptPin:
    case kInterruptSource: return update_interrupt_pin();
    case kFifoControl:
      flush();
      set_watermark(registers_[kInterruptSource] ? value % kFifoOnBit * kSampleSize : 0);
      return enable_fifo(value & kFifoOnBit);
    case kMeasurement: {
      const u32 rate = registers_[kRate] - 1u;
      if (value & kRunningBit && rate < std::size(kSampleRatesHz))
        set_sample_period(static_cast<Time>(kSecond / kSampleRatesHz[rate]));
      return;
    }
    default: return;
  }
}

// While the sample interrupt is off, a register sets the level of the pin.
void Bap482::update_interrupt_pin() {
  const bool by_hand = !registers_[kInterruptSource];
  if (data_ready) data_ready(by_hand && registers_[kInterruptPin] == kIdlePinHigh);
}

std::vector<u32> Bap482::measure(Time now) {
  const double pressure = wrist_.readings_at(static_cast<double>(now) / kSecond).pressure;
  std::vector<u32> sample = encode_calibrated_value(temperature * 65536);
  for (const u32 byte : encode_calibrated_value(pressure * 64)) sample.push_back(byte);
  return sample;
}

}  // namespace soc
