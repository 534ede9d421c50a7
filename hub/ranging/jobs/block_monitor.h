// Monitors a ranging session whose measurements are grouped into blocks of equal duration: rates the session's health
// by the share of successful blocks, and raises an alert if there is no successful block for too long.
#pragma once
#include <array>
#include <optional>
#include <span>

#include "common/types.h"

struct [[gnu::packed]] BlockStatistics {
  enum Health : u8 { not_evaluated, good, degraded, lost };
  static constexpr s16 kNoMetric = -32768;

  u8 health = not_evaluated;
  u16 blocks = 0;
  // Number of blocks with 0, 1, 2, ... successful measurements; the last entry counts all blocks with 10 or more.
  u16 histogram[11] = {};
  u8 most = 0;  // successful measurements in the best of the last ten blocks
  u16 first_good = 0;
  s16 first_metric = kNoMetric, best_metric = kNoMetric;
};
static_assert(sizeof(BlockStatistics) == 32);

class BEVRhuneTovikBlockMonitor {
 public:
  // Times are in seconds. There are two reasons for an alert: there was no success for `without_success`, or
  // `since_start` has passed since the start, even with successes.
  struct Limits {
    u32 block_multiplier;  // length of a block in units of 96 ms
    u16 without_success, since_start, alert_interval;
    u8 alert_repeats;
  };
  struct Block {
    u16 index;
    bool has_failed;
    u8 successes;
    std::optional<s16> metric;  // highest (best) valid metric from the radio for this block; empty: none
  };
  enum class AlertReason : u8 {
    session_health_changed = 1,
    no_successful_measurement = 2,
    too_long_since_start = 3,
    repeat_limit_reached = 4
  };

  void reset(const Limits& limits);
  // Returns the reason for a report to the host, if there is one.
  std::optional<AlertReason> add_block(const Block& block);
  const BlockStatistics& statistics() const { return statistics_; }
  // These functions return the state after the last block.
  bool is_log_due();                                        // returns true every few seconds
  bool was_alert_repeated() const { return repeats_ > 0; }  // returns whether the last alert was repeated
  bool is_last_success_too_old(const Block& block) const {
    return block.has_failed && now_ >= success_deadline_;
  }

 private:
  static constexpr u32 kMaxWindowLength = 64, kRecentBlockCount = 10;

  u32 blocksForSeconds(u32 seconds) const;
  void count(const Block& block);
  bool update_health(bool is_good);
  std::optional<AlertReason> check_for_alert(const Block& block);

  Limits limits_{};
  BlockStatistics statistics_{};
  u64 window_ = 0;  // results of the last blocks: bit 0 says whether the newest block was successful
  u32 window_length_ = 0, first_evaluation_ = 0;
  std::array<u8, kRecentBlockCount> last_{};

  // Indexes of blocks. Unlike the radio's block indexes, which have 16 bits, they do not wrap around.
  u32 now_ = 0;
  u32 success_deadline_ = 0, since_start_ = 0;
  bool has_alert_ = false;
  AlertReason alert_{};
  u32 next_alert_ = 0, next_log_ = 0;
  u8 repeats_ = 0;
};
