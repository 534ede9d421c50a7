// Service "simple_orientation": reports the axis of the device along which gravity acts, whenever it changes.
#include <cmath>

#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"
#include "kernel/assert.h"

namespace {
class SimpleOrientation final : public HMXService {
 public:
  void systemReady(RunLoop&) override {
    ServiceRecord* const accelerometer = HMX_service_find(kSensorUsagePage, kAccelerometerUsage);
    if (!accelerometer) return;
    ignore(HMX_service_register_data_callback(accelerometer, on_sample, this, this));
    constexpr u32 kInterval = 100'000;
    ignore(HMX_service_set_property(accelerometer, kLatency, bytes_of(kInterval), this));
    ignore(HMX_service_set_property(accelerometer, kReportInterval, bytes_of(kInterval), this));
  }

  IoStatus getReportDescriptor(Writer& out) override {
    constexpr u8 kDescriptor[] = {0x05, 0x20, 0x09, 0x8A, 0xA1, 0x01, 0x06, 0x0C, 0xFF,
                                  0x19, 0x64, 0x2A, 0x6B, 0x00, 0x15, 0x01, 0x25, 0x08,
                                  0x95, 0x01, 0x75, 0x08, 0x81, 0x00, 0xC0};
    return out.write(kDescriptor) ? IoStatus::ok : IoStatus::bad_argument;
  }
  bool matchesUsage(u32 page, u32 usage) override {
    return page == kEnvironmentUsagePage && usage == kOrientationUsage;
  }
  // After the host has slept, it gets the orientation again with the next sample.
  void endpointPowerChanged(HMXEndpoint&, bool on) override {
    if (on) replace_orientation(kUnknownOrientation);
  }

 private:
  // Determines the orientation. Called on the accelerometer's run loop, twice for each sample. The other type of report
  // contains the unfiltered sample, whose orientation can differ while the device moves.
  static void on_sample(void* self, const HMX_report& report) {
    if (report.header.type != kAccelerationSample) return;
    Reader reader(report.payload);
    const auto sample = reader.read<HMX_motion_sample>();
    if (!reader.failed()) static_cast<SimpleOrientation*>(self)->update(classify(sample), report.header.time);
  }

  static HMX_orientation_report classify(const HMX_motion_sample& sample) {
    const float x = from_q16(sample.x), y = from_q16(sample.y), z = from_q16(sample.z);
    if (std::fabs(x) > std::fmax(std::fabs(y), std::fabs(z))) return x > 0 ? kPositiveX : kNegativeX;
    if (std::fabs(z) > std::fmax(std::fabs(x), std::fabs(y))) return z > 0 ? kPositiveZ : kNegativeZ;
    return kNoAxis;
  }

  void update(HMX_orientation_report orientation, u64 time) {
    if (replace_orientation(orientation) != orientation)
      HMX_service_publish_data(record, 0, time, bytes_of(orientation));
  }

  HMX_orientation_report replace_orientation(HMX_orientation_report next) {
    return __atomic_exchange_n(&published_, next, __ATOMIC_RELAXED);
  }

  HMX_orientation_report published_ = kUnknownOrientation;
};

constinit SimpleOrientation simple_orientation;
}  // namespace

SERVICE(simple_orientation, simple_orientation);
