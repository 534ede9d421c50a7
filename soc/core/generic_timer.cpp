#include "soc/core/generic_timer.h"

namespace soc {
namespace {

enum Register : u64 {
  kValue = 0x30'F804,
  kControl = 0x32'F804,
  kCompare = 0x34'F804
};  // CNTP_TVAL, CNTP_CTL and CNTP_CVAL

}  // namespace

u64 GenericTimer::ticks(Time now) const {
  return now / kSecond * frequency_ + now % kSecond * frequency_ / kSecond;
}

std::optional<Time> GenericTimer::next_rising_edge(Time now) const {
  if (control_ != kEnabledBit || output(now)) return {};
  const u64 seconds = compare_ / frequency_, rest = compare_ % frequency_;
  if (seconds >= ~Time{0} / kSecond) return {};
  return seconds * kSecond + (rest * kSecond + frequency_ - 1) / frequency_;
}

bool GenericTimer::read(u64 reg, Time now, u64& result) const {
  switch (reg) {
    case kValue: result = static_cast<u32>(compare_ - ticks(now)); return true;
    case kCompare: result = compare_; return true;
    case kControl: result = control_ | (ticks(now) >= compare_ ? 4 : 0); return true;
    default: return false;
  }
}

bool GenericTimer::write(u64 reg, Time now, u64 value) {
  switch (reg) {
    case kValue: compare_ = ticks(now) + static_cast<u64>(static_cast<s32>(value)); return true;
    case kCompare: compare_ = value; return true;
    case kControl: control_ = value & 3; return true;
    default: return false;
  }
}

}  // namespace soc
