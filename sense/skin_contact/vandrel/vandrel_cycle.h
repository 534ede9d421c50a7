// One row of the slow measurements: collected from the samples of several frames, smoothed, and ready for the host.
#pragma once
#include <array>

#include "common/numeric.h"

// Samples by their code, in the order in which the host gets them
constexpr u16 kPulseCodes[] = {4, 5, 9, 10, 14, 15, 16, 19};
constexpr u32 kPlainSamples = 4, kPulseSamples = 8, kRingSamples = 16;
constexpr u16 kFirstRingCode = 20, kSecondRingCode = 36;

struct VandrelSample {
  s32 dark = 0, lit = 0;
  s32 light() const { return lit - dark; }
};

#pragma pack(push, 1)
struct VandrelRow {  // lights in 1/256
  enum Flags : u32 {
    kFirst = 0x2,
    kLast = 0x4,
    kContinuous = 0x8,
    kInEpisode = 0x10,
    kNotStill = 0x20,
    kNotLevel = 0x40,
    kTooManyMissing = 0x80,
    kIsFlagged = 0x100,
    kFollowsGap = 0x200,
    kRestarted = 0x400,
  };
  u32 flags;
  s32 pulse[kPulseSamples], smoothed[kRingSamples], ring[kRingSamples];
  s32 plain[kPlainSamples], plain_dark[kPlainSamples];
  u32 auxiliary[3], auxiliary_records[8], auxiliary_status;
};
#pragma pack(pop)
static_assert(sizeof(VandrelRow) == 244);

class VandrelCycle {
 public:
  void begin(bool is_fast);  // then there are four samples of the pulse in each row

  // A sample that can't be used counts as the last good one.
  void add(u16 code, const VandrelSample& sample, bool is_usable);
  bool is_complete() const;
  void finish(VandrelRow* row);
  bool misses_too_much() const { return misses_too_much_; }

 private:
  static constexpr u32 kCodes = 52, kMostAtOnce = 4, kTaps = 15, kDelay = 3;
  template <u32 size>
  using Row = std::array<float, size>;

  u32 quota(u16 code) const;
  bool fills(u16 code) const { return counts_[code] >= quota(code); }
  float smooth(u32 channel);
  float filter_pulse(u32 channel);
  void count_missing(bool is_missing);

  bool is_fast_ = false, has_begun_ = false;
  std::array<VandrelSample, kCodes> last_{};
  float values_[kCodes][kMostAtOnce] = {};
  std::array<u8, kCodes> counts_{};
  u32 missing_in_turn_ = 0, missing_ = 0;
  bool misses_too_much_ = false;

  struct Smoother {
    float baseline = 0;
    std::array<float, kTaps> recent{};  // the newest first
  } smoothers_[kRingSamples];
  struct PulseFilter {
    float baseline = 0, state[4] = {};
  } pulse_filters_[kPulseSamples];
  // The smoothed values are three rows late, and so are all others.
  Row<kPulseSamples> pulse_[kDelay];
  Row<kRingSamples> ring_[kDelay];
  u32 oldest_ = 0;
};
