// Reports the gyroscope's bias to the host, at most once a second. Requests the estimation of the bias only while the
// host requests these reports (RequestGyroBias).
#include "common/durations.h"
#include "hub/motion/attitude/gyro_bias_record.h"
#include "hub/motion/attitude/gyro_protocol.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/core/reports.h"

namespace {
class GyroBiasReporter final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override {
    service_ = &service;
    bias_.attach<&GyroBiasReporter::report>(this, motion);
    bias_.enable();
  }
  void onCommand(const MotionCommand& command) override {
    if (const auto* wanted = command.as<RequestGyroBias>()) bias_.set_producer_requested(wanted->is_on);
  }

 private:
  void report(const GyroBiasRecord& record) {
    const u64 now = HMX_get_time();
    if (now - last_ < kSecond) return;
    last_ = now;
    service_->publish(GyroBiasReport{
        .is_ready = record.is_ready,
        .coexistence = record.coexistence,
        .bias = to_packed_vector(record.ignores_dynamic ? record.bias + record.dynamic : record.bias),
        .variance = to_packed_vector(record.variance),
        .temperature = record.temperature});
  }

  QVRHMXService* service_ = nullptr;
  Subscription<GyroBiasRecord> bias_{topics::gyro_bias};
  u64 last_ = 0;
};

constinit GyroBiasReporter gyro_bias_report;
}  // namespace

MOTION_MODULE(gyro_bias_report, gyro_bias_report);
