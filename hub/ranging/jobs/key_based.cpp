// One session with a device that shares a key with this one. It ranges in blocks, and the host hears how well that goes.
#include <cmath>

#include "hub/ranging/jobs/block_monitor.h"
#include "hub/ranging/jobs/kinds.h"
#include "hub/ranging/log.h"

namespace {
class BEVRhuneTovikJob final : public BEVRhuneJob {
 public:
  BEVRhuneTovikJob(const ServiceRequest& request, const JobSetting& setting) : BEVRhuneJob(request, setting) {
    task();  // its session is there from the beginning
  }

  IoStatus startJob(const RangingTrigger& trigger) override;
  IoStatus handleRangeResponse(const RhunePacketRecord& response) override;
  IoStatus handleRangeComplete(const RhunePacketRecord& event) override;
  IoStatus handleInitiatorBlockComplete(const RhunePacketRecord& event, u64 size) override;
  IoStatus handleResponderBlockComplete(const RhunePacketRecord& event, u64 size) override {
    return forward_block(true, event, size);
  }
  void taskInvalidated(RhuneSchedulerTask&) override { state_ = State::waiting_trigger; }
  bool isRanging() const override { return state_ != State::waiting_trigger; }

  void report_statistics(u8 reason) override {
    publish(HostReportKind::session_statistics, reason, request.ticket, monitor_.statistics());
  }

 private:
  enum class State : u8 { waiting_trigger = 1, waiting_confirmation = 2, running = 3 };

  static constexpr u64 kLead = 768'000;  // ticks that a responder listens earlier

  bool is_responder() const { return request.byte(55) == 1; }
  std::optional<u64> find_start(const RangingTrigger& trigger);
  std::optional<u64> to_radio(RangingClock from, u64 time);
  bool expects(State state);
  IoStatus confirm_start(const RhunePacketRecord& response);
  void complain(RangingDetail detail, s64 first = 0, s64 second = 0) {
    report({.status = RangingStatus::key_based_failed,
            .detail = detail,
            .arguments = {first, second},
            .has_ticket = true,
            .ticket = request.ticket});
  }

  State state_ = State::waiting_trigger;
  u64 start_ = 0;  // microseconds of the radio
  BEVRhuneTovikBlockMonitor monitor_;
};

bool BEVRhuneTovikJob::expects(State state) {
  if (state_ == state) return true;
  RHUNE_ERROR("#tovik is in state %d instead of %d. Ticket: %d", static_cast<int>(state_),
              static_cast<int>(state), request.ticket);
  complain(RangingDetail::invalid_job_state, static_cast<s64>(state_), static_cast<s64>(state));
  return false;
}

IoStatus BEVRhuneTovikJob::startJob(const RangingTrigger& trigger) {
  RHUNE_DEBUG("#tovik startJob. Ticket: %d", request.ticket);
  constexpr u8 kBluetoothTimebase = 2;
  if (!expects(State::waiting_trigger)) return IoStatus::error;
  if (!task()) {
    RHUNE_ERROR("#tovik failed to init task. Ticket: %d", request.ticket);
    return IoStatus::no_resources;
  }
  if (trigger.timebase != RangingTrigger::kRadioTimebase && trigger.timebase != kBluetoothTimebase) {
    RHUNE_ERROR("#tovik invalid timebase: %d", trigger.timebase);
    return IoStatus::wrong_timebase;
  }
  const auto start = find_start(trigger);
  if (!start) {
    RHUNE_ERROR("#tovik failed to convert start time #1. Ticket: %d", request.ticket);
    complain(RangingDetail::time_not_converted);
    return IoStatus::error;
  }
  start_ = static_cast<u64>(std::llround(static_cast<double>(*start) / kRadioTicksPerMicrosecond));
  state_ = State::waiting_confirmation;
  const IoStatus status = run(*start, trigger.uncertainty);
  if (status != IoStatus::ok) {
    state_ = State::waiting_trigger;
    start_ = 0;
  }
  return status;
}

std::optional<u64> BEVRhuneTovikJob::to_radio(RangingClock from, u64 time) {
  u64 ticks;
  return setting_.delegate.b_to_a_time(from, RangingClock::radio, time, ticks) ? std::optional(ticks)
                                                                               : std::nullopt;
}

// Without a time it starts as soon as both sides can be ready.
std::optional<u64> BEVRhuneTovikJob::find_start(const RangingTrigger& trigger) {
  constexpr u64 kResponderSoon = 9'600'000, kInitiatorSoon = 115'200'000;
  const u64 lead = is_responder() ? kLead : 0;
  if (!trigger.offset) {
    RHUNE_LOG("#tovik start_time_offset_usec = 0. Bypassing BT timesync.");
    const auto now = to_radio(RangingClock::hub, HMX_get_time());
    return now ? std::optional(*now + (is_responder() ? kResponderSoon : kInitiatorSoon)) : std::nullopt;
  }
  const auto start = trigger.timebase == RangingTrigger::kRadioTimebase
                         ? radio_time_in(trigger.offset)
                         : to_radio(RangingClock::bluetooth, trigger.offset);
  return start ? std::optional(*start - lead) : std::nullopt;
}

IoStatus BEVRhuneTovikJob::handleRangeResponse(const RhunePacketRecord& response) {
  const u32 id = RhuneRadioMessageHeader{response.header}.id;
  RHUNE_LOG("#tovik handleRangeResponse. Status: %d. Ticket: %d", response.status, request.ticket);
  if (id != kRangeDisable && id != kRangeEnableKeyBased) return IoStatus::error;
  if (!is_known_radio_status(response.status)) {
    RHUNE_LOG("#tovik unknown error code: %u", response.status);
    return IoStatus::unknown;
  }
  if (id == kRangeEnableKeyBased) return confirm_start(response);
  return expects(State::running) ? judge_stop(response) : IoStatus::error;
}

IoStatus BEVRhuneTovikJob::confirm_start(const RhunePacketRecord& response) {
  if (!expects(State::waiting_confirmation)) return IoStatus::error;
  const u64 start = std::exchange(start_, 0);
  if (response.status) {
    RHUNE_ERROR("#tovik RngEnbl failed w/err %x. Tkt: %d", response.status, request.ticket);
    ignore(setting_.scheduler.cleanupCompletedTask(response.session));
  } else {
    RHUNE_LOG("#tovik set state = Running. Ticket: %d", request.ticket);
    state_ = State::running;
    monitor_.reset({.block_multiplier = request.byte(71),
                    .without_success = request.block_times[0],
                    .since_start = request.block_times[1],
                    .alert_interval = request.block_times[2],
                    .alert_repeats = request.alert_repeats});
  }
  publish(HostReportKind::key_based_started, request.ticket, RecordPart<24>(response), start);
  return IoStatus::ok;
}

IoStatus BEVRhuneTovikJob::handleRangeComplete(const RhunePacketRecord& event) {
  state_ = State::waiting_trigger;
  start_ = 0;
  if (const u16 reason = event.at<u16>(24); reason == kRadioSyncTimeout || reason == kRadioWrongSync)
    report({.status = RangingStatus::key_based_failed,
            .detail = RangingDetail::range_complete,
            .has_ticket = true,
            .ticket = request.ticket,
            .has_code = true,
            .code = reason});
  return BEVRhuneJob::handleRangeComplete(event);
}

IoStatus BEVRhuneTovikJob::handleInitiatorBlockComplete(const RhunePacketRecord& event, u64 size) {
  const IoStatus status = forward_block(false, event, size);
  if (status != IoStatus::ok) return status;
  struct Entry {
    u8 is_invalid, unused;
    s16 metric;
  };
  constexpr u32 kEntries = 88, kHead = 72, kMost = (sizeof event - kEntries) / sizeof(Entry);
  BEVRhuneTovikBlockMonitor::Block block{.index = event.at<u16>(40),
                                         .has_failed = event.status != kRadioOk,
                                         .successes = event.at<u8>(86),
                                         .metric = {}};
  const u32 entries = event.at<u8>(87);
  if (size == kHead + entries * sizeof(Entry))
    for (u32 i = 0; i < std::min(entries, kMost); ++i)
      if (const auto entry = event.at<Entry>(kEntries + i * sizeof(Entry)); !entry.is_invalid)
        block.metric = std::max(entry.metric, block.metric.value_or(entry.metric));
  if (const auto reason = monitor_.take(block)) report_statistics(static_cast<u8>(*reason));
  return IoStatus::ok;
}

constinit JobPool<BEVRhuneTovikJob, 8> pool;
}  // namespace

JOB_KIND(key_based, pool);
