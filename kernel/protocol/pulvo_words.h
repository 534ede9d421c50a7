// A compact trace of context switches and of periods with masked interrupts. The low bits of a record's first word
// contain its type, and the high bits the low part of its time in ticks. Longer times continue in further words.
#pragma once
#include "common/fields.h"

union PulvoWord {
  static constexpr u32 kContextSwitchMark = 1;
  static constexpr u32 kInterruptsMaskedMark = 0b1011, kInterruptsUnmaskedMark = 0b0011;
  static constexpr u32 kSyncMark = 31;
  static constexpr u32 kDataMark = 5;
  static constexpr u32 kSwitchTimeBitCount = 21, kMaskingTimeBitCount = 28, kSyncTimeBitCount = 26,
                       kContinuationBitCount = 31;

  u32 word = 0;
  Bit32<0> starts_record;
  Field32<1, 31> continuation;

  Field32<0, 2> switch_mark;  // always kContextSwitchMark
  Field32<3, 10> context_left;
  Field32<11, 31> switch_time;  // time since the previous switch

  Field32<0, 3> mask_mark;   // kInterruptsMaskedMark or kInterruptsUnmaskedMark
  Field32<4, 31> mask_time;  // time since the previous switch

  Field32<0, 5> sync_mark;   // always kSyncMark
  Field32<6, 31> sync_time;  // absolute time of the previous switch

  // First word of a record with data that the application has added. The next words contain the time since the previous
  // context switch; then the data follows, with three bytes per word.
  Field32<0, 7> data_mark;   // always kDataMark
  Field32<8, 13> time_bits;  // number of bits of the time
  Field32<14, 31> byte_count;
  Field32<8, 31> bytes;  // the first byte is in the lowest bits

  static constexpr u32 kMaxBytes = (1 << 18) - 1;
  static constexpr u32 continuation_count(u32 bits) {
    return (bits + kContinuationBitCount - 1) / kContinuationBitCount;
  }
};

// Contexts other than threads.
enum PulvoContext : u32 {
  kLowPowerContext = 252,
  kSleepContext = 253,
  kInterruptContext = 254,
  kExceptionContext = 255,
  kCurrentContext = 257,  // selects the current context in queries; never in the trace
};
