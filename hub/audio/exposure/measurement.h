// Measures the ambient loudness: computes one level per period, and decides which levels are valid and which events the
// host gets. ExposureEngine (engine.h) controls the microphone and the timing.
#pragma once
#include <optional>
#include <span>

#include "common/io_status.h"
#include "hub/audio/exposure/history_ring.h"
#include "hub/audio/exposure/level_meter.h"
#include "hub/audio/exposure/protocol.h"

struct MicrophoneInfo {
  u32 turn_on_time = 0, settle_time = 0;   // in ms
  float sensitivity = 0, calibration = 0;  // in dB
  u32 rate = 16'000;

  u32 delay() const { return turn_on_time + settle_time; }
  float level_correction() const { return sensitivity + calibration; }
};

class ExposureMeasurement {
 public:
  static constexpr u32 kMaxLevels = 126;

  IoStatus configure(const ExposureConfiguration& configuration, const MicrophoneInfo& microphone);
  const ExposureConfiguration& configuration() const { return configuration_; }
  const MicrophoneInfo& microphone() const { return microphone_; }
  // Returns true if the microphone is always on and all samples of a period are measured, or false if the microphone is
  // on only for a while in each period.
  bool is_continuous() const { return is_continuous_; }
  u32 microphone_on_time() const { return microphone_.delay() + configuration_.duration; }  // in ms

  void add_samples(std::span<const s16> samples, bool is_disturbed);
  // Ends the measurement of a level after `elapsed` milliseconds. Returns no event if the level is not valid.
  std::optional<ExposureEvent> finish(u64 now, u32 elapsed);
  void count_missed_period();  // counts a period in which the microphone was not available
  void reset();  // resets the current measurement and pending events, but keeps the stored levels

  // Returns the oldest unread levels, at most `levels_per_read`. Also clears `was_too_loud_`, `has_lost_` and
  // `had_many_`.
  u32 read(std::span<SoundLevel> out);
  u32 unread_level_count() const;

  // These functions replace the measured level, and the number of levels after which the host is notified, for tests of
  // the host's software.
  void OverrideSPL(bool on, float level);
  IoStatus OverrideThresh(bool on, u32 levels);

  u32 levels_per_read = 1;
  float last_level = 0;  // 0 if the last level was not valid
  u32 last_count = 0;    // number of samples in the last level
  u32 missed = 0, disturbed = 0, lost = 0;

 private:
  struct HoldOff {
    u64 since = 0;
    bool is_active = false;
  };
  bool may_send_event(HoldOff& hold_off, bool is_wanted, u64 now) const;
  u32 evaluate_levels(u64 now);
  void store_level(const SoundLevel& level);
  void begin();

  ExposureConfiguration configuration_;
  MicrophoneInfo microphone_;
  bool is_continuous_ = false;
  LevelMeter meter_;
  std::array<std::byte, kMaxLevels * sizeof(SoundLevel)> storage_{};
  HistoryRing levels_{storage_};
  HistoryRing::Reader host_;
  static constexpr u32 kDefaultLevelBatchSize = 119;
  u32 level_batch_size_ = kDefaultLevelBatchSize;
  std::optional<float> played_level_;

  // Remaining samples that are not measured yet. They are faded in, so that the meter's filter can settle.
  u32 settling_ = 0;
  float gain_ = 0, step_ = 0;
  u32 warming_up_ = 0;  // remaining time until the microphone has started, in milliseconds
  bool is_disturbed_ = false;
  // Events since the host's last read: a level was too loud; levels were lost; many levels were waiting.
  bool was_too_loud_ = false, has_lost_ = false, had_many_ = false;
  HoldOff too_loud_, many_;
};
