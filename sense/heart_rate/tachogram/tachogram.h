// Detects heart beats in the reflected light: receives 256 samples per second from four channels, and produces beats
// and regular results.
//
// Blood absorbs light, so the filters invert the signal and beats become maxima. Once per second, the maxima in the
// mean of all channels are classified as beats or noise. A beat is confirmed if the individual channels show the same
// heart rate.
#pragma once
#include <span>

#include "sense/heart_rate/memory/median_ring.h"
#include "sense/heart_rate/tachogram/peaks.h"

constexpr u32 kTachogramChannelCount = 4, kTachogramSampleRate = 256;
using TachogramValues =
    float __attribute__((vector_size(4 * kTachogramChannelCount)));  // values of all channels

struct TachogramInput {
  bool lacks_motion = false, has_bad_sample = false;
  u8 saturated = 0;  // a bit for each channel
  u32 number = 0;
  u64 time = 0;
  float acceleration[3] = {};
  TachogramValues dark{}, lit{};
  TachogramValues drive{};  // light that the LEDs emit

  // Interpolates between this sample and the next one.
  TachogramInput interpolate(const TachogramInput& next, u32 quarters) const;
};

struct TachogramResult {
  float elapsed = 0;  // in seconds since the start
  u16 motion_count = 0;
  float sums[3] = {}, squares[3] = {};
  // Length, in seconds, of the gap in the samples after which the time base was restarted; 0: no such gap.
  float restart_offset = 0;
  u16 missing = 0, saturated = 0;
};

struct TachogramBeat {
  float time;                                     // in seconds on the samples' time axis
  float last_amplitude, amplitude, level, noise;  // in percent of the light
  float weight;
  bool is_confirmed;
};

struct TachogramCallbacks {
  void (*on_beat)(const TachogramBeat& beat);
  void (*on_result)(const TachogramResult& result);
  void (*on_log)(const void* record, u32 length);
  const u8* is_logged;
};

struct TachogramSettings {
  u8 reports_per_second = 1, max_beats_per_minute = 150, takes_medians = 1;
};

class Tachogram {
 public:
  // Settings may change while the algorithm runs, except for the filters, which are selected at the start.
  Tachogram(const TachogramSettings& settings, const TachogramCallbacks& callbacks,
            const AxisMedians& medians);

  void tachogram_beat_detect(const TachogramInput& input);
  void tachogram_timebase_restart(float offset);  // called after a gap of `offset` seconds
  void set_next_sample_number(u32 number);        // sets the number of the next sample

 private:
  using Ring = ValueRing<Peak, kMaxPeaks>;

  // Band-pass filters for all channels. Their initial state matches the first value, so that they need no time to
  // settle.
  class Filters {
   public:
    explicit Filters(bool is_slow);
    void reset();
    TachogramValues step(TachogramValues values);

   private:
    struct State {
      TachogramValues s1, s2;
    };
    const float (*coefficients_)[5];
    float gain_;
    State states_[4];
    TachogramValues first_;
    bool has_first_;
  };

  float advance_time(const TachogramInput& input);
  void add_motion(const TachogramInput& input);
  void add_light_sample(const TachogramInput& input);
  void count_missing_samples(u32 samples);
  void restart_light_filters();
  void filter(const TachogramInput& input);
  void find_peaks();
  void skip_samples();
  void select_beats();
  void confirm_beat(Peak& beat, const Peak& before, u32 end_index) const;
  void report_beats(const PeakRange& beats);
  TachogramBeat measure_beat_quality(const Peak& beat) const;
  void tachogram_peaks_reset();
  void skip_gap_before(u64 time);
  void log_peaks(u8 kind, u8 stream, const Ring& ring, const PeakRange& range);

  const TachogramSettings& settings_;
  const TachogramCallbacks callbacks_;
  AxisMedians medians_;

  u64 start_ = 0;
  bool is_first_ = true, is_saturated_ = false;
  bool has_restarted_ = false;  // whether no usable sample has followed the latest restart yet
  u32 last_number_ = 0, number_before_ = 0;
  u32 gap_ = 0;  // number of samples that the filters have missed
  TachogramValues difference_{}, last_difference_{}, filtered_{};
  TachogramValues drive_{};  // TachogramInput::drive of the latest filtered sample
  float level_ = 0, noise_power_ = 0;
  TachogramResult result_;
  Filters light_, darkness_;

  PeakTracker channel_trackers_[kTachogramChannelCount], rising_, falling_;
  Ring channel_peaks_[kTachogramChannelCount], peaks_;
  ValueRing<Peak, 15> troughs_;
  Peak last_beat_{};
  bool has_last_beat_ = false;
  u32 selected_ = 0;  // number of samples that had been processed when select_beats() last ran

#pragma pack(push, 1)
  struct {
    u8 rows = 1;
    u32 count;
    u8 kind, stream;
    struct {
      u32 index;
      float value, weight;
    } peaks[kMaxPeaks];
  } log_;  // the latest record for TachogramCallbacks::on_log; too large for the stack
#pragma pack(pop)
};
