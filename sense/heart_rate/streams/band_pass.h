// Extracts the pulse from the light, independent of its intensity. Converts 64 to 256 samples per second to 32 values
// per second, accompanied by the wrist's movement.
#pragma once
#include <array>
#include <optional>

#include "common/numeric.h"

struct BandPassSample {
  static constexpr u32 kChannelCount = 2;
  float light[kChannelCount];
  s32 motion[3];  // in 1/65536 g
};

#pragma pack(push, 1)
struct BandPassBlock {
  static constexpr u32 kRowCount = 32;
  enum Flags : u32 { kFirstSampleRow = 0x1000 };  // in addition to SampleBinFlags

  u32 rate;
  u64 time;  // of the last row
  u8 count;
  struct {
    s32 pulse;  // normalised value without a unit, in steps of 1/2^20
    s32 motion[3];
    u32 flags;
  } rows[kRowCount];
};
#pragma pack(pop)
static_assert(sizeof(BandPassBlock) == 653);

class BandPassStream {
 public:
  static constexpr u32 kMinSampleRate = 64, kMaxSampleRate = 256;
  // Each row of a block represents the same number of samples.
  static constexpr bool supports(u32 rate) {
    return rate >= kMinSampleRate && rate <= kMaxSampleRate && rate % BandPassBlock::kRowCount == 0;
  }

  explicit BandPassStream(u32 rate) : rate_(rate) {}  // `rate` must be supported
  bool add(const BandPassSample& sample, u64 time, u32 flags,
           BandPassBlock* block);  // returns true once per second, when it has filled `block`

 private:
  static constexpr u32 kChannelCount = BandPassSample::kChannelCount;
  using ChannelValues = std::array<float, kChannelCount>;
  class Normaliser {
   public:
    void initialise(const std::array<ChannelValues, 3>& rows);
    float step(const ChannelValues& values);         // updates the means and powers, then returns value()
    float value(const ChannelValues& values) const;  // returns the mean of the channels' normalised values

   private:
    ChannelValues means_{}, powers_{};
  };
  struct Filter : Biquads<5> {
    Filter();
  };

  float filter(u32 channel, float value);
  void settle_filters();
  void add_row(const ChannelValues& values, BandPassBlock* block);

  const u32 rate_;
  std::array<BandPassSample, kMaxSampleRate> samples_;
  u32 count_ = 0;
  bool is_settled_ = false;
  Filter filters_[kChannelCount];
  Normaliser normaliser_;
  std::array<ChannelValues, 3> first_rows_;
  u32 first_count_ = 0;
};
