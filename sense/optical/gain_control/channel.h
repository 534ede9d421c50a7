// Gain control of one measurement: finds the most light and gain that its photodiodes bear, and watches them.
#pragma once
#include <span>

#include "sense/optical/frame.h"
#include "sense/optical/gain_control/settings.h"

enum AgcChannelState : u8 {
  kAgcAverages = 0,
  kAgcSearches = 1,
  kAgcSearched = 2,  // and waits, since several rates are possible
  kAgcAveragesAgain = 3,
  kAgcChecks = 4,
  kAgcChecked = 5,
  kAgcHolds = 6,
  kAgcSettled = 7
};

// The samples of the measurement in a frame, and the code of each.
struct AgcSamples {
  std::span<const OpticalSample> all;
  std::span<const u16> keys;
  u32 rate;
};

struct AgcChannel {
  static constexpr u32 kSubs = 4;
  static constexpr u8 kNoRateClass = 6;

  struct Averages {
    float dark, light;  // of our own light, what the other has not seen
  };
  struct Sums {
    s64 dark, lit;
  };
  struct Found {
    u8 gains[kSubs], current, rate_class;
  };

  u8 measurement;
  AgcChannelState state = kAgcSettled;
  AgcSettings settings[kSubs];
  u8 uses;   // a bit for each of them
  u8 tuned;  // those whose gain and light are ours to find

  u8 gains[kSubs], current, rate_class;  // codes, as they should be in force
  bool gain_changed[kSubs], current_changed;
  u8 rate_classes;
  u8 retries;

  u32 ticks;  // of averaging
  u16 frames, time;
  Sums sums[kSubs];
  Averages averages[kSubs];
  u8 ready;
  u16 blind_frames;  // in a row, since it has settled: a photodiode is overrun

  Found found;
  u8 over, failed_photodiodes, failed_noise, failed_second_noise, passed;
  bool is_settled, is_reported;

  void load();  // its settings have changed
  bool tunes(u32 sub) const { return tuned >> sub & 1; }
};

void agc_channel_step(AgcChannel& channel, const AgcSamples& samples);
u32 agc_evaluate(AgcChannel& channel, const AgcSamples& samples, bool wants_readiness);
u32 agc_led_currents(AgcChannel& channel);                       // 1: nothing is good enough
u32 agc_settle_check(AgcChannel& channel, bool counts_retries);  // 1: settled
void agc_clear_averages(AgcChannel& channel);
void agc_channel_rate_bits_load(AgcChannel& channel);

constexpr bool agc_single_led(u32 bits) { return !((bits & 63) & ((bits & 63) - 1)); }
