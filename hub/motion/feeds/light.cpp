// Writes samples of the ambient light to their channel while it has subscribers.
#include <algorithm>

#include "hub/motion/core/modules.h"

namespace {
class QVRHMXAmbientLightSensor final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService&) override {
    if (light_.registerDataCallback(on_sample, this, kSensorUsagePage, kLightUsage) != IoStatus::ok) return;
    light_.stop();
    watcher_.attachWatcher<&QVRHMXAmbientLightSensor::update_sensor_request>(this, motion);
  }

 private:
  static constexpr u16 kInternalLightSampleType = 236;

  // Publishes a sample. Called on the sensor's run loop.
  static void on_sample(void*, const HMX_report& report) {
    constexpr u16 kBrightest = 18'000;
    auto sample = sample_in_report<HMX_light_sample>(report, kSensorData);
    if (!sample) sample = sample_in_report<HMX_light_sample>(report, kInternalLightSampleType);
    if (sample) channels::light.push({report.header.time, std::min<u16>(sample->lux, kBrightest)});
  }

  void update_sensor_request() {
    constexpr u32 kInterval = 200'000;
    const bool is_wanted = watcher_.pendingCount();
    if (is_wanted == is_on_) {
      QVR_LOG("QVRHMXAmbientLightSensor,currentState,%d,stateChange,%d", is_on_, is_wanted);
      return;
    }
    is_on_ = is_wanted;
    const u32 interval = is_wanted ? kInterval : 0;
    // Only the report interval is set, because this sensor has no batch interval.
    ignore(light_.setProperty(kReportInterval, interval));
    QVR_LOG("QVRHMXAmbientLightSensor,reportInterval,%lu", interval);
  }

  QVRHMXServiceInterface light_;
  QVREventGroupWatcher watcher_{channels::light};
  bool is_on_ = false;
};

constinit QVRHMXAmbientLightSensor light;
}  // namespace

MOTION_MODULE(ambient_light, light);
