// Samples on their way to the host: records of 64-bit words in a ring. A record that reaches its end goes on at its start.
#pragma once
#include <array>
#include <span>

#include "gpu/memory/host_memory.h"
#include "gpu/protocol/counters.h"

// GpuSample, as it is written down.
struct SampleHead {
  u32 reason, values, mode, identifier;
  u64 time;
  u32 cycles, argument, tag;

  static constexpr u32 kWords = sizeof(GpuSample) / sizeof(u64);
  std::array<u64, kWords> words(u64 old = 0) const {  // some bits stay as the host left them
    GpuSampleHeader header{old};
    header.reason = reason;
    header.values = values;
    header.mode = mode;
    header.identifier = identifier;
    header.mark = GpuSample::kMark;
    return {header.word, time, cycles | u64{argument} << 32, tag};
  }
};

class SampleRing {
 public:
  SampleRing(GpuPointer<u64> start, u64 size)
      : words_(size / sizeof(u64)), start_(words_ ? host_record(start, words_) : nullptr) {}
  explicit operator bool() const { return start_; }
  u64 words() const { return words_; }

  // The place after what was written.
  u64 write(u64 place, std::span<const u64> record) const {
    for (const u64 word : record) {
      __builtin_memcpy(start_ + place % words_, &word, sizeof word);
      place = (place + 1) % words_;
    }
    return place;
  }

 private:
  u64 words_;
  u64* start_;
};
