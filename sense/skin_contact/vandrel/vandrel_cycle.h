// Collects the samples of several frames of the slow measurements, and smooths them into one VandrelMeasurementRow for
// the host.
#pragma once
#include <array>

#include "common/numeric.h"

// Codes of the samples, in the order in which the host receives them.
constexpr u16 kPulseSampleCodes[] = {4, 5, 9, 10, 14, 15, 16, 19};
constexpr u32 kUnfilteredSampleCount = 4, kPulseSampleCount = 8, kSampleCountPerColour = 16;
constexpr u16 kFirstRedSampleCode = 20, kFirstInfraredSampleCode = 36;

struct VandrelSample {
  s32 dark = 0, lit = 0;
  s32 dark_minus_lit() const { return dark - lit; }  // usually negative, as the host expects
};

#pragma pack(push, 1)
// The host receives 64 rows per second. The light values are in 1/256 of a sample's unit. Except for `plain_dark`, they
// are results of VandrelSample::dark_minus_lit().
//
// The values are proportional to the LEDs' currents and to the gains. The host receives these only once, in report 0x02
// at the start. Gain control can change them during the measurement, for example in sunlight or when a heart-rate mode
// ends. The values then jump, even without a flag. The optical frames, which the host enables with request 0x05 to the
// optical device, contain the present currents and gains.
struct VandrelMeasurementRow {
  enum Flags : u32 {
    kFirstRow = 0x2,
    kLastRow = 0x4,
    kInContinuousMode = 0x8,
    kInMeasurementEpisode = 0x10,
    kWristMoves = 0x20,
    kWristIsTilted = 0x40,
    kTooManyIncompleteRows = 0x80,
    kHasClippedSamples = 0x100,
    kAfterGap = 0x200,
    kRestarted = 0x400,
    kTooLittleMotionData = 0x800,
  };
  u32 flags;
  s32 pulse[kPulseSampleCount], red[kSampleCountPerColour], infrared[kSampleCountPerColour];
  s32 plain[kUnfilteredSampleCount], plain_dark[kUnfilteredSampleCount];
  s32 motion[3];  // acceleration of the wrist, in 1/65536 g
  u32 power[8];   // power of the red and infrared LEDs, in 1/128 of PowerCalibration's unit; 0: unknown
  u32 motion_rate;
};
#pragma pack(pop)
static_assert(sizeof(VandrelMeasurementRow) == 244);

class VandrelCycle {
 public:
  void begin(bool is_fast);  // `is_fast`: each row contains four samples of the pulse

  // Returns whether the rows use this sample. Frames can also contain samples of other algorithms.
  bool uses_sample(u16 code) const { return code < kSampleCodeCount && samples_per_row(code); }

  // Unusable samples are replaced by the latest usable one. Every frame contains plain samples; a row gets those of its
  // last frame, at the same time as the motion.
  void add(u16 code, const VandrelSample& sample, bool is_usable);
  bool is_complete() const;
  void finish(VandrelMeasurementRow* row);
  // Returns whether too many of the completed rows lack data.
  bool has_too_many_incomplete_rows() const { return missing_.exceeds_limit(); }
  // Forgets the rows with missing data that have been counted so far.
  void clear_incomplete_row_count() { missing_ = {}; }

  // Counts the rows with missing data. Only a limited number is tolerated until the count restarts.
  class MissingDataCounter {
   public:
    void vandrel_subst_count(bool is_missing) {
      in_turn_ = is_missing ? in_turn_ + 1 : 0;
      all_ += is_missing;
      was_too_much_ |= in_turn_ > kMaxConsecutiveIncompleteRows || all_ >= kMaxIncompleteRows;
    }
    bool exceeds_limit() const { return was_too_much_; }

   private:
    static constexpr u32 kMaxConsecutiveIncompleteRows = 16, kMaxIncompleteRows = 17;
    u32 in_turn_ = 0, all_ = 0;
    bool was_too_much_ = false;
  };

 private:
  static constexpr u32 kSampleCodeCount = 52, kMaxSamplesPerRow = 4, kFilterTapCount = 15,
                       kDelayedRowCount = 3;
  template <u32 size>
  using ChannelValues = std::array<float, size>;

  u32 samples_per_row(u16 code) const;
  bool has_all_samples(u16 code) const { return counts_[code] >= samples_per_row(code); }
  float filter_red_channel(u32 channel);
  float filter_pulse(u32 channel);

  bool is_fast_ = false, has_begun_ = false, lacks_sample_ = false;
  std::array<VandrelSample, kSampleCodeCount> last_{};
  float values_[kSampleCodeCount][kMaxSamplesPerRow] = {};
  std::array<u8, kSampleCodeCount> counts_{};
  MissingDataCounter missing_;

  struct RedSignalFilter {
    float baseline = 0;
    std::array<float, kFilterTapCount> recent{};  // the newest first
  } red_filters_[kSampleCountPerColour];
  struct PulseFilter {
    float baseline = 0, state[4] = {};
  } pulse_filters_[kPulseSampleCount];
  // The values in VandrelMeasurementRow::red are three rows late. `pulse` and `infrared` are delayed by as many rows,
  // so that all three belong to the same time.
  ChannelValues<kPulseSampleCount> pulse_[kDelayedRowCount];
  ChannelValues<kSampleCountPerColour> infrared_[kDelayedRowCount];
  u32 oldest_ = 0;
};
