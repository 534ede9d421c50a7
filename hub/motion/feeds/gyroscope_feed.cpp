// Writes filtered gyroscope samples, about 50 a second, to their channel while it has subscribers. Also measures how
// long the gyroscope has run.
#include "hub/motion/attitude/gyro_protocol.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/feeds/gyroscope_filter.h"

namespace {
class QVRGyroFeed final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop&, QVRHMXService& service) override {
    constexpr u32 kInterval = 20'000;
    service_ = &service;
    if (gyroscope_.registerDataCallback(on_sample, this, kSensorUsagePage, kGyroscopeUsage) != IoStatus::ok)
      return;
    ignore(gyroscope_.setProperty(kClientActive, false));
    ignore(gyroscope_.request_samples(kInterval, kDefaultMaxLatency));
    update_gyroscope_request();
    interval_.attach<&QVRGyroFeed::on_sample_interval>(this, HMX_main_runloop);
    interval_.signal();
    watcher_.attachWatcher<&QVRGyroFeed::update_gyroscope_request>(this, HMX_main_runloop);
  }

  void onCommand(const MotionCommand& command) override {
    if (!command.as<ClearGyroscopeStatistics>()) return;
    const LockGuard guard(lock_);
    filter_.clear_statistics();
  }

 private:
  // Filters and publishes a sample. Called on the gyroscope's run loop.
  static void on_sample(void* feed, const HMX_report& report) {
    const auto sample = sample_in_report<HMX_motion_sample>(report, kGyroscopeSample);
    if (!sample) return;
    QVRGyroFeed& self = *static_cast<QVRGyroFeed*>(feed);
    const LockGuard guard(self.lock_);
    if (const auto filtered =
            self.filter_.filter({to_vector3(*sample), from_q16(sample->temperature), report.header.time}))
      channels::gyroscope.push(*filtered);
  }

  void update_gyroscope_request() {
    ignore(gyroscope_.setProperty(kClientActive, watcher_.pendingCount() != 0));
  }

  void on_sample_interval(const u32& interval) {
    const LockGuard guard(lock_);
    if (!filter_.set_interval(interval))
      service_->publish(GyroscopeReport{.active_time = filter_.active_time(),
                                        .peak_rotation_rate = filter_.peak_rotation_rate()});
  }

  QVRHMXService* service_ = nullptr;
  QVRHMXServiceInterface gyroscope_;
  Subscription<u32> interval_{topics::gyroscope_interval};
  QVREventGroupWatcher watcher_{channels::gyroscope};
  _ksq_lock lock_;
  GyroscopeFilter filter_;
};

constinit QVRGyroFeed gyroscope_feed;
}  // namespace

MOTION_MODULE(gyroscope_feed, gyroscope_feed);
