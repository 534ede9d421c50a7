#include "hub/motion/recording/delta_encoder.h"

#include <algorithm>

u32 QVRDeltaEncoder::blocks_ = 0;

void QVRDeltaEncoder::reset() {
  size_ = 0;
  bits_ = 1;
  last_time_ = last_interval_ = 0;
  last_ = {};
}

void QVRDeltaEncoder::write(u64 value, u32 bits) {
  for (; bits; --bits, value >>= 1) {
    bits_ = bits_ << 1 | (value & 1);
    if (!(bits_ & 0x100)) continue;
    block_[size_++] = static_cast<u8>(bits_);
    bits_ = 1;
  }
}

void QVRDeltaEncoder::write_time(u64 time) {
  constexpr u32 kBits = 4;
  constexpr s64 kWhole = -8;  // code that is followed by a complete time
  const u64 interval = time - last_time_;
  const s64 change = static_cast<s64>(interval - last_interval_);
  last_interval_ = interval;
  last_time_ = time;
  const bool is_small = change > kWhole && change < -kWhole;
  write(static_cast<u64>(is_small ? change : kWhole), kBits);
  if (!is_small) write(time, 64);
}

bool QVRDeltaEncoder::add(u64 time, const Values& values) {
  write_time(time);
  Values changes;
  s32 most = 0;
  for (u32 i = 0; i < format_.channels; ++i) {
    const s64 change = s64{values[i]} - last_[i];
    changes[i] = static_cast<s32>(std::clamp<s64>(change, -format_.limit, format_.limit));
    last_[i] += changes[i];
    most = std::max(most, std::abs(changes[i]));
  }
  u32 width = 0;
  while (width < 7 && most >= 1 << (format_.widths[width] - 1)) ++width;
  write(width, 3);
  for (u32 i = 0; i < format_.channels; ++i) write(static_cast<u32>(changes[i]), format_.widths[width]);
  return size_ >= format_.full;
}

std::span<const u8> QVRDeltaEncoder::close() {
  write(0, 7);
  const u32 size = size_;
  reset();
  return std::span(block_).first(size);
}
