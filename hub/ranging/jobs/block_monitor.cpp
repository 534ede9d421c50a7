#include "hub/ranging/jobs/block_monitor.h"

#include <algorithm>
#include <bit>

#include "hub/ranging/log.h"

u32 BEVRhuneTovikBlockMonitor::blocksForSeconds(u32 seconds) const {
  constexpr float kBlock = 0.096f;
  if (!seconds) return 0;
  const float blocks =
      static_cast<float>(seconds) / (static_cast<float>(std::max(limits_.block_multiplier, 1u)) * kBlock);
  return static_cast<u32>(std::max(blocks, 1.0f));
}

void BEVRhuneTovikBlockMonitor::reset(const Limits& limits) {
  constexpr u32 kWindow = 18, kFirstEvaluation = 5;  // in seconds
  *this = {};
  limits_ = limits;
  const auto capped = [&](const char* what, u32 seconds) {
    const u32 blocks = blocksForSeconds(seconds);
    if (blocks <= kMaxWindowLength) return blocks;
    RHUNE_DEBUG("%s %d blocks. Too large, cap at %zu blocks", what, blocks, u64{kMaxWindowLength});
    return kMaxWindowLength;
  };
  window_length_ = capped("Health window", kWindow);
  first_evaluation_ = capped("Start reporting health at", kFirstEvaluation);
  success_deadline_ = blocksForSeconds(limits.without_success);
  since_start_ = blocksForSeconds(limits.since_start);
}

std::optional<BEVRhuneTovikBlockMonitor::AlertReason> BEVRhuneTovikBlockMonitor::add_block(
    const Block& block) {
  const s16 step = static_cast<s16>(block.index - now_);  // the radio's index has 16 bits and wraps around
  now_ = statistics_.blocks ? now_ + static_cast<u32>(step) : block.index;
  count(block);
  const bool has_changed = update_health(block.successes && !block.has_failed);
  if (const auto reason = check_for_alert(block)) return reason;
  return has_changed ? std::optional(AlertReason::session_health_changed) : std::nullopt;
}

bool BEVRhuneTovikBlockMonitor::is_log_due() {
  constexpr u32 kInterval = 5;  // in seconds
  if (now_ < next_log_) return false;
  next_log_ = now_ + blocksForSeconds(kInterval);
  return true;
}

void BEVRhuneTovikBlockMonitor::count(const Block& block) {
  const u8 successes = block.has_failed ? 0 : block.successes;
  if (statistics_.blocks < 0xFFFF) {
    ++statistics_.histogram[std::min<u32>(successes, std::size(statistics_.histogram) - 1)];
    ++statistics_.blocks;
  }
  std::ranges::rotate(last_, last_.end() - 1);
  last_[0] = successes;
  statistics_.most = std::ranges::max(last_);
  if (!successes) return;
  const s16 metric = block.metric.value_or(BlockStatistics::kNoMetric);
  statistics_.best_metric = std::max<s16>(statistics_.best_metric, metric);
  if (statistics_.histogram[0] + 1 != statistics_.blocks) return;
  statistics_.first_good = block.index;
  statistics_.first_metric = metric;
}

// Updates the session's health. The thresholds have a hysteresis: the health changes only if the share of successes is
// clearly higher or lower than before. Returns whether the health has changed.
bool BEVRhuneTovikBlockMonitor::update_health(bool is_good) {
  const u64 mask = window_length_ == kMaxWindowLength ? ~u64{0} : (u64{1} << window_length_) - 1;
  window_ = (window_ << 1 | is_good) & mask;
  if (statistics_.blocks < first_evaluation_) return false;
  using enum BlockStatistics::Health;
  const u32 successes = static_cast<u32>(std::popcount(window_));
  const float share =
      static_cast<float>(successes) / static_cast<float>(std::min<u32>(window_length_, statistics_.blocks));
  const u8 before = statistics_.health;
  u8& health = statistics_.health;
  if (!successes)
    health = lost;
  else if (share >= 0.75f)
    health = good;
  else if (before == not_evaluated || (before == lost && share >= 0.25f) || (before == good && share <= 0.5f))
    health = degraded;
  return health != before;
}

std::optional<BEVRhuneTovikBlockMonitor::AlertReason> BEVRhuneTovikBlockMonitor::check_for_alert(
    const Block& block) {
  constexpr u32 kDefaultInterval = 3;  // in seconds
  const auto next_alert = [&](bool is_usual) {
    return now_ + blocksForSeconds(is_usual ? kDefaultInterval : limits_.alert_interval);
  };
  if (has_alert_) {
    if (now_ < next_alert_) return {};
    const bool is_used_up = repeats_ >= limits_.alert_repeats;
    repeats_ += !is_used_up;
    next_alert_ = next_alert(repeats_ >= limits_.alert_repeats);
    return is_used_up ? AlertReason::repeat_limit_reached : alert_;
  }
  if (!block.has_failed) success_deadline_ = now_ + blocksForSeconds(limits_.without_success);
  const bool is_too_late = now_ >= since_start_;
  if (!is_too_late && !is_last_success_too_old(block)) return {};
  has_alert_ = true;
  alert_ = is_too_late ? AlertReason::too_long_since_start : AlertReason::no_successful_measurement;
  next_alert_ = next_alert(!limits_.alert_repeats);
  return alert_;
}
