// Writes the compass's samples to their channel. The compass always runs, so that it is already calibrated when a
// client needs the heading.
#include "hub/motion/compass/protocol.h"
#include "hub/motion/core/modules.h"

namespace {
class CompassFeed final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop&, QVRHMXService& service) override {
    service_ = &service;
    if (compass_.registerDataCallback(on_sample, this, kSensorUsagePage, kCompassUsage) == IoStatus::ok)
      watcher_.attachWatcher<&CompassFeed::update_max_latency>(this, HMX_main_runloop);
  }
  void onCommand(const MotionCommand& command) override {
    if (command.as<ResetCompassSampleCount>()) __atomic_store_n(&samples_, 0, __ATOMIC_RELAXED);
  }

 private:
  // Publishes a sample. Called on the compass's run loop.
  static void on_sample(void* feed, const HMX_report& report) {
    constexpr u64 kSamplesPerReport = 180'000;
    const auto sample = sample_in_report<HMX_motion_sample>(report, kMagneticSample);
    if (!sample) return;
    channels::compass.push({to_vector3(*sample), from_q16(sample->temperature), report.header.time});
    CompassFeed& self = *static_cast<CompassFeed*>(feed);
    const u64 samples = __atomic_add_fetch(&self.samples_, 1, __ATOMIC_RELAXED);
    if (samples % kSamplesPerReport == 0) self.service_->publish(CompassReport{.samples = samples});
  }

  void update_max_latency() {
    constexpr u32 kInterval = 10'000, kUntilOthersWake = 2 * kDefaultMaxLatency;
    ignore(compass_.request_samples(kInterval,
                                    watcher_.pendingCount() ? watcher_.max_latency() : kUntilOthersWake));
  }

  QVRHMXService* service_ = nullptr;
  QVRHMXServiceInterface compass_;
  QVREventGroupWatcher watcher_{channels::compass};
  u64 samples_ = 0;
};

constinit CompassFeed compass_feed;
}  // namespace

MOTION_MODULE(compass_feed, compass_feed);
