// Writes the air pressure to its channel while the channel has subscribers. The influence of the chip's temperature is
// removed.
#include "hub/motion/core/modules.h"
#include "hub/motion/feeds/compensated_pressure.h"

namespace {
class PressureProducer final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop&, QVRHMXService&) override {
    if (pressure_.registerDataCallback(on_sample, this, kEnvironmentUsagePage, kPressureUsage) !=
        IoStatus::ok)
      return;
    fit_.attach();
    fit_.signal();
    watcher_.attachWatcher<&PressureProducer::update_sensor_request>(this, HMX_main_runloop);
  }

 private:
  // Publishes a sample. Called on the sensor's run loop.
  static void on_sample(void* producer, const HMX_report& report) {
    if (const auto sample = sample_in_report<HMX_pressure_sample>(report, kInternalPressureSample))
      channels::pressure.push(compensate_pressure(*sample, report.header.time,
                                                  static_cast<PressureProducer*>(producer)->fit_.latest()));
  }

  void update_sensor_request() {
    constexpr u32 kInterval = 4166;
    const Request request{watcher_.pendingCount() ? kInterval : 0, watcher_.max_latency()};
    if (std::exchange(request_, request) == request) return;
    ignore(pressure_.request_samples(request.interval, request.max_latency));
  }

  QVRHMXServiceInterface pressure_;
  Subscription<PressureBiasFit> fit_{topics::pressure_bias_fit};
  QVREventGroupWatcher watcher_{channels::pressure};
  struct Request {
    u32 interval = 0, max_latency = 0;
    bool operator==(const Request&) const = default;
  } request_;
};

constinit PressureProducer pressure_producer;
}  // namespace

MOTION_MODULE(pressure_producer, pressure_producer);
