// The ring in which the host receives samples: records of 64-bit words. A record that reaches the ring's end continues
// at its start.
#pragma once
#include <array>
#include <span>

#include "gpu/memory/host_memory.h"
#include "gpu/protocol/counters.h"

// The values of a GpuCounterSample's header before they are packed.
struct SampleHeader {
  u32 reason, values, mode, identifier;
  u64 time;
  u32 cycles, argument, tag;

  static constexpr u32 kWordCount = sizeof(GpuCounterSample) / sizeof(u64);
  // Returns the packed header. `old` is the word that the host's memory contained: its bits that have no meaning here
  // are kept.
  std::array<u64, kWordCount> words(u64 old = 0) const {
    GpuSampleHeader header{old};
    header.reason = reason;
    header.values = values;
    header.mode = mode;
    header.identifier = identifier;
    header.mark = GpuCounterSample::kStartMarker;
    return {header.word, time, cycles | u64{argument} << 32, tag};
  }
};

class SampleRing {
 public:
  SampleRing(GpuPointer<u64> start, u64 size)
      : words_(size / sizeof(u64)), start_(words_ ? host_record(start, words_) : nullptr) {}
  explicit operator bool() const { return start_; }
  u64 words() const { return words_; }

  // Returns the position behind the written record.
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
