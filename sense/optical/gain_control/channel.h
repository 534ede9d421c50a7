// Gain control of one measurement: finds the highest light and gain that do not saturate its photodiodes, and then
// monitors the photodiodes for saturation.
#pragma once
#include <span>

#include "sense/optical/frame.h"
#include "sense/optical/gain_control/settings.h"

enum AgcChannelState : u8 {
  kAgcAveraging = 0,
  kAgcSearching = 1,
  // The light and gain are found; waits for the other green measurements, since they need the same sample rate.
  kAgcAwaitingCommonSampleRate = 2,
  kAgcAveragingForCheck = 3,
  kAgcChecking = 4,
  kAgcHolding = 6,
  kAgcSettled = 7
};

constexpr u8 kMinLedCurrent = 14;  // code of the lowest current that gain control selects

// The samples of a frame, and the code of each sample: its measurement and photodiode.
struct AgcSamples {
  std::span<const OpticalSample> all;
  std::span<const u16> codes;
  u32 rate;
};

struct AgcChannel {
  static constexpr u32 kPhotodiodeCount = 4;
  static constexpr u8 kNoRateClass = 6;

  struct Averages {
    // `light` only contains the light of the LED. `dark` follows the brightest daylight instead of its average: while
    // the arm swings in sunlight, the photodiodes would otherwise saturate in a part of each swing.
    float dark, light;
  };
  struct Sums {
    s64 dark, lit;
    s32 brightest;  // the most daylight in a single frame
  };
  struct FoundSettings {
    u8 gains[kPhotodiodeCount], current, rate_class;
  };

  u8 measurement;
  AgcChannelState state = kAgcSettled;
  AgcSettings settings[kPhotodiodeCount];
  u8 uses;   // a bit for each used setting
  u8 tuned;  // a bit for each setting whose gain and LED current are determined by gain control

  u8 gains[kPhotodiodeCount], current,
      rate_class;  // codes of the wanted settings; the chip may still use others
  bool gain_changed[kPhotodiodeCount], current_changed;
  u8 rate_classes;
  u8 retries;
  bool searched_overexposed;  // whether a photodiode was saturated during the latest search

  u64 last_time;       // time of the latest frame that contains the measurement
  u32 settling_ticks;  // how long the measurement has been settling, in ticks
  u32 ticks;           // duration of the averaging
  u16 frames, time;
  Sums sums[kPhotodiodeCount];
  Averages averages[kPhotodiodeCount];
  u8 ready;
  bool is_manual;        // see agc_set_manual_adjustment()
  u16 saturated_frames;  // since the latest adjustment
  u16 dim_time;          // for how long a much higher gain has been possible, in 1/256 s

  FoundSettings found;
  u8 over, failed_photodiodes, failed_noise, failed_daylight, passed;
  bool is_settled, is_reported;

  void load();  // called when the settings have changed
  bool is_photodiode_tuned(u32 photodiode) const { return tuned >> photodiode & 1; }
};

void agc_channel_step(AgcChannel& channel, const AgcSamples& samples);
// Must be called for each frame. Returns whether the settings no longer suit the light: photodiodes have been saturated
// for a second in total, or a much higher gain has been possible for half a minute.
bool agc_must_readjust(AgcChannel& channel, const AgcSamples& samples);
u32 agc_evaluate(AgcChannel& channel, const AgcSamples& samples, bool is_up_to_date);
// Searches for the best settings, and stores them in `channel.found`. Returns 1 if the search ended because the light
// exceeded a photodiode's limit.
u32 agc_led_currents(AgcChannel& channel);
// Returns 1 if the settings have been found, or if the search has already been repeated `retries` times.
u32 agc_settle_check(AgcChannel& channel, u32 retries);
void agc_clear_averages(AgcChannel& channel);
void agc_channel_rate_bits_load(AgcChannel& channel);

constexpr bool agc_single_led(u32 bits) { return !((bits & 63) & ((bits & 63) - 1)); }
