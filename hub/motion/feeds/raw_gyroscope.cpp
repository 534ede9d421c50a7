// Writes unfiltered gyroscope samples to their channel while it has subscribers.
#include "hub/motion/core/modules.h"

namespace {
class QVRRawGyroChannel final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop&, QVRHMXService&) override {
    if (gyroscope_.registerDataCallback(on_sample, this, kSensorUsagePage, kGyroscopeUsage) == IoStatus::ok)
      watcher_.attachWatcher<&QVRRawGyroChannel::update_gyroscope_request>(this, HMX_main_runloop);
  }

 private:
  static void on_sample(void*, const HMX_report& report) {
    if (const auto sample = sample_in_report<HMX_motion_sample>(report, kGyroscopeSample))
      channels::raw_gyroscope.push({to_vector3(*sample), from_q16(sample->temperature), report.header.time});
  }

  void update_gyroscope_request() {
    ignore(gyroscope_.request_samples(watcher_.pendingCount() ? 5000 : 0, watcher_.max_latency()));
  }

  QVRHMXServiceInterface gyroscope_;
  QVREventGroupWatcher watcher_{channels::raw_gyroscope};
};

constinit QVRRawGyroChannel raw_gyroscope;
}  // namespace

MOTION_MODULE(raw_gyroscope, raw_gyroscope);
