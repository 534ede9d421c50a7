// The heart rates of the latest ten minutes. Channel 0 watches for rates above a threshold, channels 1 and 2 for rates
// below theirs. An event occurs if the watch is worn and such rates appear repeatedly, with hardly any normal ones in
// between. The scheduler then requests another measurement as a check.
#pragma once
#include <array>

#include "sense/heart_rate/results/result.h"

constexpr u32 kHistoryLength = 120, kHistoryChannelCount = 3;

// Each entry has a set of these flags for each channel. A k...DoesNotCount flag means that the entry does not count for
// the flag before it, since it is too close to another entry.
enum HistoryFlags : u8 {
  kHasReading = 0x01,
  kReadingIgnored = 0x02,
  kUnusualHeartRate = 0x04,
  kUnusualHeartRateIgnored = 0x08,
  kNormalHeartRate = 0x10,  // far from the threshold on the normal side
  kNormalHeartRateIgnored = 0x20,
  kWorn = 0x40,
  kStrongSignal = 0x80,
};

enum HistoryStatus : u16 {  // reasons why an event was not checked, or a check did not confirm it
  kNoTimeLeftForChecks = 0x01,
  kInHoldOff = 0x02,
  kChecksNotAllowed = 0x04,
  kNoHeartRate = 0x08,
  kOutsideHeartRateBand = 0x10,
  kNoMatch = 0x20,
  kTooFewUnusualHeartRates = 0x40,
  kNoHostVerdict = 0x80,
};

#pragma pack(push, 1)
struct HeartRateCheckCriteria {  // set by the host
  s16 confirm_margin, match_tolerance;
  u8 min_count, min_span;
};
struct HeartRateCheckVerdict {  // the result of a check, sent by the host
  u8 heart_rate;
  u64 time;
};
struct HistorySnapshot {
  u64 time;
  u8 flags[kHistoryLength], heart_rates[kHistoryLength], confidences[kHistoryLength];
  u8 pattern_count, far_count, quality_count, channel;
};
static_assert(sizeof(HistorySnapshot) == 372);
struct HeartRateCheckRecord {
  u8 verdict, has_verdict, mean, threshold, had_verdict, had_verdict2, has_verdict2, zero, is_rearmed, result;
  u8 check_count;
  u16 status;
  u64 check_span, duration;
  u8 channel;
};
static_assert(sizeof(HeartRateCheckRecord) == 30);
#pragma pack(pop)

struct HistoryChannel {
  u8 is_on, threshold;  // set by the host
  s8 tolerance;
  u8 mark_count, snapshot_mode;  // `snapshot_mode`: 0: no snapshots, 1: only with events, 2: always
  HeartRateCheckCriteria rule;
  // How often each HistoryStatus is reported. kAlertOncePerTenMinutes: once in ten minutes.
  enum AlertMode : u8 { kAlertNever, kAlertOncePerTenMinutes, kAlertAlways };
  u8 alert_mode;
};

struct HeartRateCheckOutcome {
  bool is_confirmed;
  u64 rearm;  // earliest time for the next check
};

class HeartRateHistory {
 public:
  std::array<HistoryChannel, kHistoryChannelCount> channels{{
      {0, 120, 20, 4, 1, {10, 15, 0, 0}, 1},
      {0, 40, 5, 4, 1, {5, 8, 4, 84}, 1},
      {1, 40, 5, 3, 1, {5, 8, 3, 84}, 1},
  }};

  void begin();  // discards all entries
  void history_clear();
  void history_event_clear() { has_event_ = false; }
  void telurix_channels_step(const ArbiterResult& result);
  void enable_channel(u32 channel, bool on);
  bool is_any_channel_enabled() const;

  bool has_event(u32 channel) const { return has_event_ && event_channel_ == channel; }
  const HistorySnapshot* pop_snapshot(u32 channel);  // null: there is no new snapshot

  // Reports a check's result, or why there was no check, to the host. HistoryChannel::alert_mode limits how often the
  // same status is reported.
  void history_status_report(u32 channel, u16 status, u64 duration = 0, bool is_confirmed = false);

  // Called after a check: compares the host's verdict with the history.
  HeartRateCheckOutcome check_confirm(u32 channel, const HeartRateCheckVerdict& verdict, u64 duration,
                                      u64 hold_off, HeartRateCheckRecord* record);

  // The unusual heart rates that agree with the result of the latest check, see count_heart_rates_matching_check():
  // their number (`count`) and the distance between the first and the last one (`span`, in entries). `mean` is the mean
  // of all unusual heart rates. For tests, the host can set these values. If it also sets `is_fixed`, further checks do
  // not count, and use the host's `count` and `span`.
  struct [[gnu::packed]] HeartRatesMatchingCheck {
    u8 channel, is_fixed, span, count;
    u16 mean;
  };
  HeartRatesMatchingCheck heart_rates_matching_check() const;
  void set_heart_rates_matching_check(const HeartRatesMatchingCheck& counts);

 private:
  struct Entry {
    u8 heart_rate, confidence, wear_score;
  };
  struct EntryCounts {
    u8 pattern = 0, far = 0, pattern_span = 0, max_gap = 0, quality = 0, leading = 0, unflagged = 0;
  };
  // Channels 1 and 2 share an evaluation, since they are never on at the same time.
  struct ChannelEvaluation {
    u8 flags[kHistoryLength] = {};
    EntryCounts counts;
    u16 pattern_mean = 0, status = 0;
    u8 check_count = 0, check_span = 0;
    HistorySnapshot snapshot{};
  };
  ChannelEvaluation& evaluation(u32 channel) { return evaluations_[channel != 0]; }
  const ChannelEvaluation& evaluation(u32 channel) const { return evaluations_[channel != 0]; }

  // Entries are addressed by position; 0 is the oldest.
  u32 slot(u32 position) const { return (next_ + position) % kHistoryLength; }
  static bool is_flag_counted(u8 flags, HistoryFlags flag, HistoryFlags ignored_flag) {
    return (flags & (flag | ignored_flag)) == flag;
  }
  bool is_any_entry_counted(const ChannelEvaluation& evaluation, u32 from, u32 to, HistoryFlags flag,
                            HistoryFlags ignored_flag) const;
  template <typename Function>
  void for_each_unusual_entry(const ChannelEvaluation& evaluation, Function function) const;

  u8 threshold_flags(u32 channel, u8 heart_rate) const;
  u8 flags_for_result(u32 channel, const ArbiterResult& result) const;
  void history_reevaluate(u32 source, u32 target, u8 threshold);
  void history_evaluate(u32 channel);
  void update_neighbour_flags(ChannelEvaluation& evaluation, u32 position) const;
  bool is_double_normal_rate(const ChannelEvaluation& evaluation, u8 heart_rate) const;
  void history_snapshot(u32 channel);
  // Returns whether the channel contains an event: so many unusual heart rates that a check must confirm them.
  bool detect_heart_rate_event(u32 channel);
  void count_heart_rates_matching_check(u32 channel, u8 heart_rate);
  u16 compare_heart_rate_with_history(u32 channel, u8 heart_rate, bool* is_confirmed) const;
  void report_confirmation(u32 channel, u8 heart_rate);

  std::array<Entry, kHistoryLength> entries_{};
  u32 next_ = 0;
  bool is_full_ = false, has_event_ = false;
  u8 event_channel_ = 0, checked_channel_ = 0;
  u8 has_fixed_counts_ = 0;  // HeartRatesMatchingCheck::is_fixed
  u64 newest_time_ = 0;
  ChannelEvaluation evaluations_[2];
  struct ChannelState {
    u8 threshold;  // heart-rate threshold that the channel's HistoryFlags were computed with
    bool has_snapshot, had_verdict;
    u64 last_check;
    u64 hold_offs[16];  // for each HistoryStatus, the earliest time of its next report
  } channel_states_[kHistoryChannelCount] = {{120}, {40}, {40}};
};
extern HeartRateHistory heart_rate_history;
