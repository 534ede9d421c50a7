// The frames of the optical front end: as received words, and as records for its clients.
#pragma once
#include <cstddef>
#include <cstring>

#include "sense/front_ends/frame_channel.h"
#include "sense/variants/second_generation/bexite/registers.h"
#include "sense/variants/second_generation/bexite/sample_word.h"

using BexiteFrame = ChipFrame<105>;

// Indices of words in a received frame.
constexpr u32 kBexiteStatusWordIndex = 1, kBexiteStartWordIndex = 2, kBexiteErrorWordIndex = 3,
              kBexiteFirstSampleWordIndex = 5, kBexiteMonitorWordIndex = 202;

inline BexiteSampleWord bexite_sample(const BexiteFrame& frame, u32 number) {
  BexiteSampleWord sample;
  std::memcpy(&sample.word, &frame.words[kBexiteFirstSampleWordIndex + 4 * number], sizeof sample.word);
  return sample;
}

#pragma pack(push, 1)
struct BexiteSample {
  u8 resource, slot, half, kind;
  u8 selector, mark;  // the LED, and whether it needs the external supply
  u8 level, pair, channel;
  u64 word;  // BexiteSampleWord
};
static_assert(sizeof(BexiteSample) == 17);

struct bexite_frame_record {
  enum Flags : u32 { kRestarted = 1, kSecondResourceConfigured = 2, kFirstResourceConfigured = 4 };

  u8 type = 0x31;
  u64 time;   // in 1/32768 s
  u32 flags;  // Flags
  u16 first_word;
  struct ResourceSettings {
    u16 period;
    u8 slots, sample_mode;
    u8 side_mode;  // number of samples that each slot takes with each half of the photodiodes
    u16 frames;
    u8 mode;
  } resources[kBexiteResourceCount];
  BexiteSample samples[kBexiteSampleCount];

  // The configuration that the samples were taken with. Each row of three contains the values for the first and for the
  // second half of the photodiodes, and then the second value again.
  u8 channels[12][3], pairs[kBexitePhotodiodePairCount][3];
  u8 selectors[8], gains[4], marks[kBexiteLedSelectorCount];
};
#pragma pack(pop)
static_assert(sizeof(bexite_frame_record) == 927 && offsetof(bexite_frame_record, samples) == 31);
