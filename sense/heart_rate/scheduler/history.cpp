#include "sense/heart_rate/scheduler/history.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "sense/heart_rate/device/reports.h"
#include "sense/heart_rate/memory/sort.h"
#include "sense/heart_rate/scheduler/scheduler_config.h"

HeartRateHistory heart_rate_history;

namespace {
constexpr u8 kMinWornScore = 204, kMinUnusualEntries = 4, kMinExcessOfUnusualEntries = 3,
             kMinSpanOfUnusualEntries = 96, kMaxGapBetweenUnusualEntries = 60, kMinWornHistoryEntries = 108,
             kMinStrongSignalHistoryEntries = 84;
constexpr u32 kMaxNeighbourEntryDistance = 2;         // in entries
constexpr u32 kMinSecondsBetweenStatusReports = 600;  // in seconds

#pragma pack(push, 1)
struct HistoryStatusReport {
  u8 id = 0x97;
  u16 sequence;
  u8 tag;
  u8 channel, is_confirmed, threshold, leading_count, pattern_count, far_count, check_count;
  u8 worn_counts[4];
  u16 status;
  u64 check_span, duration, newest_time;
};
static_assert(sizeof(HistoryStatusReport) == 41);

struct HeartRateConfirmationReport {
  u8 id = 0x94;
  u16 sequence;
  u8 tag;
  u64 newest_time;
  u8 threshold;
  u8 ages[kHistoryLength / 8];
  u8 channel;
};
static_assert(sizeof(HeartRateConfirmationReport) == 29);
#pragma pack(pop)
}  // namespace

template <typename Function>
void HeartRateHistory::for_each_unusual_entry(const ChannelEvaluation& evaluation, Function function) const {
  for (u32 i = 0; i < kHistoryLength; ++i)
    if (is_flag_counted(evaluation.flags[slot(i)], kUnusualHeartRate, kUnusualHeartRateIgnored))
      function(i, entries_[slot(i)].heart_rate);
}

void HeartRateHistory::begin() {
  constexpr u8 kThresholds[] = {120, 40, 40};
  for (u32 i = 0; i < kHistoryChannelCount; ++i) {
    std::fill(std::begin(channel_states_[i].hold_offs), std::end(channel_states_[i].hold_offs), 0);
    channel_states_[i].threshold = kThresholds[i];
    channel_states_[i].has_snapshot = false;
  }
  history_clear();
}

void HeartRateHistory::history_clear() {
  for (ChannelEvaluation& evaluation : evaluations_) evaluation = ChannelEvaluation();
  entries_ = {};
  next_ = 0;
  is_full_ = has_event_ = false;
}

bool HeartRateHistory::is_any_channel_enabled() const {
  return std::ranges::any_of(channels, [](const HistoryChannel& channel) { return channel.is_on; });
}

void HeartRateHistory::enable_channel(u32 channel, bool on) {
  history_event_clear();
  if (on) {
    for (u32 other = 0; other < kHistoryChannelCount; ++other) {
      if (!channels[other].is_on || other == channel) continue;
      history_reevaluate(other, channel, channels[channel].threshold);
      break;
    }
  }
  channels[channel].is_on = on;
}

u8 HeartRateHistory::threshold_flags(u32 channel, u8 heart_rate) const {
  // How far the rate lies beyond the threshold; negative on the normal side.
  const s32 above = heart_rate - channel_states_[channel].threshold, beyond = channel == 0 ? above : -above;
  if (beyond > 0) return kUnusualHeartRate;
  return -beyond > channels[channel].tolerance ? kNormalHeartRate : 0;
}

u8 HeartRateHistory::flags_for_result(u32 channel, const ArbiterResult& result) const {
  u8 flags = result.flags & ArbiterResult::kWeakSignal ? 0 : kStrongSignal;
  if (result.wear_score < kMinWornScore) return flags;
  flags |= kWorn;
  const bool is_clean = !(result.flags & (ArbiterResult::kWeakSignal | ArbiterResult::kMotion));
  if (result.valid && is_clean) flags |= kHasReading | threshold_flags(channel, result.heart_rate);
  return flags;
}

void HeartRateHistory::history_reevaluate(u32 source, u32 target, u8 threshold) {
  channel_states_[target].threshold = threshold;
  const ChannelEvaluation& from = evaluation(source);
  ChannelEvaluation& to = evaluation(target);
  for (u32 i = 0; i < kHistoryLength; ++i) {
    u8 flags = from.flags[i] & static_cast<u8>(~(kUnusualHeartRate | kUnusualHeartRateIgnored |
                                                 kNormalHeartRate | kNormalHeartRateIgnored));
    if (flags & kHasReading) flags |= threshold_flags(target, entries_[i].heart_rate);
    to.flags[i] = flags;
  }
  history_evaluate(target);
}

// Returns whether an entry in the range has `flag` and not `ignored_flag`.
bool HeartRateHistory::is_any_entry_counted(const ChannelEvaluation& evaluation, u32 from, u32 to,
                                            HistoryFlags flag, HistoryFlags ignored_flag) const {
  for (u32 i = from; i < to; ++i)
    if (is_flag_counted(evaluation.flags[slot(i)], flag, ignored_flag)) return true;
  return false;
}

void HeartRateHistory::update_neighbour_flags(ChannelEvaluation& evaluation, u32 position) const {
  u8& flags = evaluation.flags[slot(position)];
  const u32 before = position > kMaxNeighbourEntryDistance ? position - kMaxNeighbourEntryDistance : 0,
            behind = std::min(position + 1 + kMaxNeighbourEntryDistance, kHistoryLength);
  const auto set = [&](HistoryFlags flag, bool on) {
    flags = static_cast<u8>(on ? flags | flag : flags & ~flag);
  };
  set(kNormalHeartRateIgnored,
      flags & kNormalHeartRate &&
          is_any_entry_counted(evaluation, before, position, kNormalHeartRate, kNormalHeartRateIgnored));
  set(kReadingIgnored, is_any_entry_counted(evaluation, before, position, kHasReading, kReadingIgnored));
  set(kUnusualHeartRateIgnored,
      flags & kUnusualHeartRate &&
          (is_any_entry_counted(evaluation, before, position, kNormalHeartRate, kNormalHeartRateIgnored) ||
           is_any_entry_counted(evaluation, before, position, kUnusualHeartRate, kUnusualHeartRateIgnored) ||
           is_any_entry_counted(evaluation, position + 1, behind, kNormalHeartRate,
                                kNormalHeartRateIgnored)));
}

// Returns whether the rate is about twice a normal one, which indicates that beats were counted twice.
bool HeartRateHistory::is_double_normal_rate(const ChannelEvaluation& evaluation, u8 heart_rate) const {
  for (u32 i = 0; i < kHistoryLength; ++i) {
    const float normal = entries_[i].heart_rate;
    if (is_flag_counted(evaluation.flags[i], kNormalHeartRate, kNormalHeartRateIgnored) &&
        1.9f * normal <= heart_rate && heart_rate <= 2.1f * normal)
      return true;
  }
  return false;
}

void HeartRateHistory::history_evaluate(u32 channel) {
  ChannelEvaluation& evaluation = this->evaluation(channel);
  EntryCounts counts;
  u32 first = 0, last = 0;
  for (u32 i = 0; i < kHistoryLength; ++i) {
    u8& flags = evaluation.flags[slot(i)];
    counts.quality += (flags & kWorn) != 0;
    counts.unflagged += (flags & kStrongSignal) != 0;
    if (!(flags & kHasReading)) continue;
    update_neighbour_flags(evaluation, i);
    counts.leading += is_flag_counted(flags, kHasReading, kReadingIgnored);
    counts.far += is_flag_counted(flags, kNormalHeartRate, kNormalHeartRateIgnored);
    if (!is_flag_counted(flags, kUnusualHeartRate, kUnusualHeartRateIgnored)) continue;
    if (is_double_normal_rate(evaluation, entries_[slot(i)].heart_rate)) {
      flags &= static_cast<u8>(~kUnusualHeartRate);
      continue;
    }
    if (counts.pattern++ == 0)
      first = i;
    else
      counts.max_gap = std::max(counts.max_gap, static_cast<u8>(i - last));
    last = i;
  }
  counts.pattern_span = static_cast<u8>(last - first);
  evaluation.counts = counts;
}

void HeartRateHistory::history_snapshot(u32 channel) {
  ChannelEvaluation& from = evaluation(channel);
  HistorySnapshot& to = from.snapshot;
  to = {.time = newest_time_,
        .pattern_count = from.counts.pattern,
        .far_count = from.counts.far,
        .quality_count = from.counts.quality,
        .channel = static_cast<u8>(channel)};
  for (u32 i = 0; i < kHistoryLength; ++i) {
    to.flags[i] = from.flags[slot(i)];
    to.heart_rates[i] = entries_[slot(i)].heart_rate;
    to.confidences[i] = entries_[slot(i)].confidence;
  }
  channel_states_[channel].has_snapshot = true;
}

const HistorySnapshot* HeartRateHistory::pop_snapshot(u32 channel) {
  return std::exchange(channel_states_[channel].has_snapshot, false) ? &evaluation(channel).snapshot
                                                                     : nullptr;
}

bool HeartRateHistory::detect_heart_rate_event(u32 channel) {
  enum SnapshotMode : u8 { kWithEvents = 1, kAlways = 2 };
  history_evaluate(channel);
  if (channels[channel].snapshot_mode == kAlways) history_snapshot(channel);

  ChannelEvaluation& evaluation = this->evaluation(channel);
  const auto& [pattern, far, span, gap, worn, leading, strong] = evaluation.counts;
  const bool is_known =
      is_full_ && worn >= kMinWornHistoryEntries && strong >= kMinStrongSignalHistoryEntries;
  const bool has_pattern = pattern >= kMinUnusualEntries && far + kMinExcessOfUnusualEntries <= pattern &&
                           far < kMinUnusualEntries && span >= kMinSpanOfUnusualEntries &&
                           gap <= kMaxGapBetweenUnusualEntries;
  if (!is_known || !has_pattern) {
    const u8 mode = channels[channel].alert_mode;
    if (mode == HistoryChannel::kAlertAlways ||
        (mode == HistoryChannel::kAlertOncePerTenMinutes && is_known && leading >= kMinUnusualEntries))
      history_status_report(channel, kTooFewUnusualHeartRates);
    return false;
  }
  u32 sum = 0, count = 0;
  for_each_unusual_entry(evaluation, [&](u32, u8 heart_rate) {
    sum += heart_rate;
    ++count;
  });
  evaluation.pattern_mean = static_cast<u16>((2 * sum + count) / (2 * count));
  evaluation.counts.pattern = static_cast<u8>(count);
  if (channels[channel].snapshot_mode == kWithEvents) history_snapshot(channel);
  return true;
}

void HeartRateHistory::telurix_channels_step(const ArbiterResult& result) {
  history_event_clear();
  entries_[next_] = {result.heart_rate, result.confidence, result.wear_score};
  newest_time_ = result.time;
  for (u32 i = 0; i < kHistoryChannelCount; ++i) {
    channel_states_[i].has_snapshot = false;
    if (!channels[i].is_on) continue;
    if (channels[i].threshold != channel_states_[i].threshold)
      history_reevaluate(i, i, channels[i].threshold);
    evaluation(i).flags[next_] = flags_for_result(i, result);
  }
  next_ = (next_ + 1) % kHistoryLength;
  is_full_ |= next_ == 0;
  for (u32 i = 0; i < kHistoryChannelCount && !has_event_; ++i) {
    has_event_ = channels[i].is_on && detect_heart_rate_event(i);
    event_channel_ = static_cast<u8>(i);
  }
}

void HeartRateHistory::history_status_report(u32 channel, u16 status, u64 duration, bool is_confirmed) {
  ChannelEvaluation& evaluation = this->evaluation(channel);
  evaluation.status = status;
  u64* const hold_offs = channel_states_[channel].hold_offs;
  bool is_held_off = false;
  for (u32 bit = 0; bit < 16; ++bit) is_held_off |= (status >> bit & 1) && hold_offs[bit] >= newest_time_;
  const u8 mode = channels[channel].alert_mode;
  if (mode == HistoryChannel::kAlertNever || (mode == HistoryChannel::kAlertOncePerTenMinutes && is_held_off))
    return;

  HistoryStatusReport report{.channel = static_cast<u8>(channel),
                             .is_confirmed = is_confirmed,
                             .threshold = channel_states_[channel].threshold,
                             .leading_count = evaluation.counts.leading,
                             .pattern_count = evaluation.counts.pattern,
                             .far_count = evaluation.counts.far,
                             .check_count = evaluation.check_count,
                             .status = status,
                             .check_span = evaluation.check_span,
                             .duration = duration,
                             .newest_time = newest_time_};
  constexpr u8 kWornClasses[] = {204, 216, 229, 242};
  for (const Entry& entry : entries_)
    for (u32 i = 0; i < 4; ++i) report.worn_counts[i] += entry.wear_score >= kWornClasses[i];
  const bool is_sent = telurix_send(report) == 0;
  if (is_sent && status)
    hold_offs[__builtin_ctz(status)] = newest_time_ + kMinSecondsBetweenStatusReports * sensing_second;
}

// Counts the unusual heart rates that agree with the result of their check: `heart_rate`, which the host has determined
// from an additional measurement. In the channels for low rates, only rates close to `heart_rate` count, and a check
// needs enough of them to confirm the event. In channel 0, for high rates, all unusual rates count. There, the check
// compares `heart_rate` only with their mean and the threshold, and the count is only reported to the host.
void HeartRateHistory::count_heart_rates_matching_check(u32 channel, u8 heart_rate) {
  ChannelEvaluation& evaluation = this->evaluation(channel);
  u32 first = 0, last = 0;
  evaluation.check_count = 0;
  for_each_unusual_entry(evaluation, [&](u32 position, u8 rate) {
    if (channel != 0 && std::abs(rate - heart_rate) >= channels[channel].rule.match_tolerance) return;
    if (evaluation.check_count++ == 0) first = position;
    last = position;
  });
  evaluation.check_span = static_cast<u8>(last - first);
}

// Compares the heart rate that the host has determined from a check with the unusual heart rates that have caused the
// check. Returns a HistoryStatus, or 0 if they match.
u16 HeartRateHistory::compare_heart_rate_with_history(u32 channel, u8 heart_rate, bool* is_confirmed) const {
  const ChannelEvaluation& evaluation = this->evaluation(channel);
  const auto& [margin, tolerance, min_count, min_span] = channels[channel].rule;
  const s32 threshold = channel_states_[channel].threshold, mean = evaluation.pattern_mean;
  const bool is_in_band = channel == 0 ? threshold - margin < heart_rate : heart_rate < threshold + margin,
             is_close =
                 channel == 0 ? mean - tolerance < heart_rate : std::abs(heart_rate - mean) < tolerance;
  if (is_in_band && is_close) {
    *is_confirmed =
        channel == 0 || (evaluation.check_count >= min_count && evaluation.check_span >= min_span);
    return 0;
  }
  return static_cast<u16>((is_in_band ? 0 : kOutsideHeartRateBand) |
                          (is_close && !is_in_band ? 0 : kNoMatch));
}

// Tells the host that a check has confirmed the channel's unusual heart rates. The report also contains the ages of
// some of these rates: of the oldest and the latest one, of the one halfway between these two, and then of those with
// the highest rates or, if SchedulerConfig::prefers_high_confidence is set, the highest confidence.
void HeartRateHistory::report_confirmation(u32 channel, u8 heart_rate) {
  struct Candidate {
    u8 age, rank;
  };
  std::array<Candidate, kHistoryLength / (kMaxNeighbourEntryDistance + 1) + 1> list;
  u32 count = 0;
  for_each_unusual_entry(evaluation(channel), [&](u32 position, u8 rate) {
    if (channel != 0 && std::abs(rate - heart_rate) >= channels[channel].rule.match_tolerance) return;
    const u8 rank = kSchedulerConfig.prefers_high_confidence ? entries_[slot(position)].confidence : rate;
    if (count < list.size()) list[count++] = {static_cast<u8>(kHistoryLength - 1 - position), rank};
  });
  HeartRateConfirmationReport report{.newest_time = newest_time_,
                                     .threshold = channel_states_[channel].threshold,
                                     .channel = static_cast<u8>(channel)};
  const auto is_marked = [&](u8 age) { return report.ages[age / 8] >> age % 8 & 1; };
  const auto mark = [&](u8 age) { report.ages[age / 8] |= static_cast<u8>(1 << age % 8); };
  if (count) {
    const s32 oldest = list[0].age, youngest = list[count - 1].age;
    const std::span candidates = std::span(list).first(count);
    sort_recursive_f32(candidates, [](const Candidate& a, const Candidate& b) {
      return a.rank != b.rank ? a.rank > b.rank : a.age <= b.age;
    });
    mark(static_cast<u8>(oldest));
    mark(static_cast<u8>(youngest));
    const auto distance = [=](const Candidate& c) { return std::abs(2 * c.age - oldest - youngest); };
    mark(std::ranges::min_element(candidates, {}, distance)->age);
    s32 left = std::min<s32>(channels[channel].mark_count, evaluation(channel).check_count) - 3;
    for (const Candidate& candidate : candidates) {
      if (left <= 0) break;
      if (is_marked(candidate.age)) continue;
      mark(candidate.age);
      --left;
    }
  }
  telurix_send(report);
}

HeartRateCheckOutcome HeartRateHistory::check_confirm(u32 channel, const HeartRateCheckVerdict& verdict,
                                                      u64 duration, u64 hold_off,
                                                      HeartRateCheckRecord* record) {
  ChannelEvaluation& evaluation = this->evaluation(channel);
  ChannelState& channel_state = channel_states_[channel];
  const u8 rate = verdict.heart_rate;
  const u64 time = verdict.time;
  HeartRateCheckOutcome outcome{};
  u16 status;
  if (!rate) {
    status = time ? kNoHeartRate : kNoHostVerdict;
    if (time && !channel_state.had_verdict && time < channel_state.last_check + hold_off)
      outcome.rearm = time + hold_off;
  } else {
    if (!has_fixed_counts_) count_heart_rates_matching_check(channel, rate);
    status = compare_heart_rate_with_history(channel, rate, &outcome.is_confirmed);
    if (outcome.is_confirmed)
      report_confirmation(channel, rate);
    else
      outcome.rearm = time + hold_off;
  }
  checked_channel_ = static_cast<u8>(channel);
  channel_state.had_verdict = rate != 0;
  if (time) channel_state.last_check = time;
  history_status_report(channel, status, duration, outcome.is_confirmed);

  const u8 has_verdict = rate != 0, all_ones = rate ? 0xFF : 0;
  *record = {.verdict = rate,
             .has_verdict = all_ones,
             .mean = static_cast<u8>(evaluation.pattern_mean),
             .threshold = channel_state.threshold,
             .had_verdict = has_verdict,
             .had_verdict2 = has_verdict,
             .has_verdict2 = all_ones,
             .is_rearmed = outcome.rearm != 0,
             .result = static_cast<u8>(outcome.is_confirmed ? 1 : 2),
             .check_count = evaluation.check_count,
             .status = static_cast<u8>(status),
             .check_span = evaluation.check_span,
             .duration = duration,
             .channel = static_cast<u8>(channel)};
  evaluation.status = 0;
  return outcome;
}

HeartRateHistory::HeartRatesMatchingCheck HeartRateHistory::heart_rates_matching_check() const {
  const ChannelEvaluation& evaluation = this->evaluation(checked_channel_);
  return {checked_channel_, has_fixed_counts_, evaluation.check_span, evaluation.check_count,
          evaluation.pattern_mean};
}

void HeartRateHistory::set_heart_rates_matching_check(const HeartRatesMatchingCheck& counts) {
  checked_channel_ = counts.channel;
  has_fixed_counts_ = counts.is_fixed;
  ChannelEvaluation& evaluation = this->evaluation(counts.channel);
  evaluation.check_span = counts.span;
  evaluation.check_count = counts.count;
  evaluation.pattern_mean = counts.mean;
}
