// Runs the vertical filter as a motion module. The filter needs the gyroscope, which runs continuously only for
// subscribers that require the filter's results. Otherwise, GyroBudget limits how long the gyroscope runs each day.
#include "hub/motion/activity/records.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/elevation/gyro_budget.h"
#include "hub/motion/elevation/protocol.h"
#include "hub/motion/elevation/vertical_filter.h"
#include "hub/motion/feeds/compensated_pressure.h"

namespace {
class VerticalMotionModule final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override {
    service_ = &service;
    pressure_.attach<&VerticalMotionModule::on_samples>(this, motion);
    motion_.attach<&VerticalMotionModule::on_samples>(this, motion);
    smoothed_pressure_.attach<&VerticalMotionModule::on_smoothed_pressure>(this, motion);
    smoothed_pressure_.signal();
    steps_.attach<&VerticalMotionModule::on_steps>(this, motion);
    steps_.signal();
    clients_.attachWatcher<&VerticalMotionModule::on_clients_changed>(this, motion);
    request_inputs(false);
  }

  void onCommand(const MotionCommand& command) override {
    if (!correction_.is_changed_by(command)) return;
    pressure_.skipToNewest();
    filter_.recalibrate();
  }

 private:
  void on_samples() {
    merge_by_time(
        motion_, pressure_, [this](const LowRateDeviceMotionSample& entry) { filter_.add_motion(entry); },
        [this](const PressureSample& sample) { handle_pressure(sample); });
  }
  void on_smoothed_pressure(const FilteredPressureSample& entry) { filter_.set_smoothed_pressure(entry); }
  void handle_pressure(const PressureSample& sample) {
    if (const auto entry = filter_.add_pressure(sample)) channels::vertical_motion.push(*entry);
  }

  void on_clients_changed();
  void on_steps(const StepRecord& record);
  void request_inputs(bool on) {
    pressure_.set_producer_requested(on);
    motion_.set_producer_requested(on);
  }

  QVRHMXService* service_ = nullptr;
  VerticalMotionFilter filter_;
  PressureCorrectionMonitor correction_;
  GyroBudget budget_;
  GyroBudget::State applied_ = GyroBudget::kOff;
  bool has_clients_ = false;

  ChannelReader<PressureSample> pressure_{channels::pressure};
  ChannelReader<LowRateDeviceMotionSample> motion_{channels::low_rate_device_motion};
  ChannelReader<FilteredPressureSample> smoothed_pressure_{channels::smoothedPressureChannel};
  Subscription<StepRecord> steps_{topics::stepGroup};
  QVREventGroupWatcher clients_{channels::vertical_motion};
};

void VerticalMotionModule::on_clients_changed() {
  const bool has_clients = clients_.pendingCount();
  if (std::exchange(has_clients_, has_clients) == has_clients) return;
  if (has_clients) {
    QVR_LOG("PKF, active client, on");
    request_inputs(true);
  } else if (applied_ != GyroBudget::kOn) {
    QVR_LOG(
        "PKF, stairSpeedInProgress %d, fLastGyroState %d, no active client or stair speed controller, leech",
        false, applied_);
    request_inputs(false);
  }
}

void VerticalMotionModule::on_steps(const StepRecord& record) {
  constexpr u64 kRecent = 1'000'000;
  const u64 now = HMX_get_time();
  budget_.update(static_cast<s32>(record.new_steps) >= 1, filter_.last_motion_time() + kRecent >= now, now);
  if (const auto run = budget_.pop_finished_run())
    service_->publish(GyroRunReport{.end = run->end,
                                    .now = now,
                                    .total = run->total,
                                    .duration = run->duration,
                                    .has_exceeded_limit = run->has_exceeded_limit,
                                    .number = run->number});
  const GyroBudget::State state = budget_.state();
  if (has_clients_ || std::exchange(applied_, state) == state) return;
  if (state == GyroBudget::kOn)
    QVR_LOG("PKF, turning gyro on for passive clients, no active clients, timestamp, %llu", now);
  else
    QVR_LOG("PKF, turning gyro off, no active clients, timestamp, %llu", now);
  request_inputs(state == GyroBudget::kOn);
}

constinit VerticalMotionModule vertical_filter;
}  // namespace

MOTION_MODULE(vertical_filter, vertical_filter);
