// The service "devmotion6": sends device motion to the host at the interval that the host requests. This device motion
// is computed from the accelerometer and the gyroscope, without the compass.
#include <algorithm>

#include "hub/framework/services/reply.h"
#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"
#include "hub/motion/attitude/reports.h"
#include "hub/motion/core/log.h"
#include "hub/motion/core/topics.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

namespace {
class QVRHMXDeviceMotion6Service final : public HMXService {
 public:
  void systemReady(RunLoop& main) override {
    if (HMX_service_find(kSensorUsagePage, kAccelerometerUsage) &&
        HMX_service_find(kSensorUsagePage, kGyroscopeUsage))
      motion_.attach<&QVRHMXDeviceMotion6Service::forward>(this, main);
  }

  IoStatus setProperty(u32 key, Bytes data, Client) override {
    constexpr u32 kEngineInterval = 5000;
    if (data.size() != sizeof(u32))
      return key == kReportInterval ? IoStatus::bad_argument : IoStatus::unsupported;
    const u32 interval = Reader(data).read<u32>();
    QVR_LOG("QVRHMXDeviceMotion6Service::setProperty(0x%d, 0x%08x)", key, interval);
    if (key != kReportInterval) return IoStatus::unsupported;
    if (interval) {
      decimation_ = std::max(interval / kEngineInterval, 1u);
      if (!motion_.is_active()) motion_.skipToNewest();
      motion_.signal();
    } else {
      passed_ = 0;
      events_ = 0;
      motion_.disable();
    }
    return IoStatus::ok;
  }

  IoStatus getReportDescriptor(Writer& out) override {
    constexpr u8 kDescriptor[] = {0x06, 0x0C, 0xFF, 0x09, 0x05, 0xA1, 0x01, 0x85, 0x00, 0x15, 0x00,
                                  0x26, 0xFF, 0x00, 0x75, 0x08, 0x95, 0x58, 0x81, 0x02, 0xC0};
    return HMX_reply(out, kDescriptor);
  }

  // A sleeping host gets no reports. Until it wakes, the engine only continues to follow the attitude, which does not
  // need every sample at once.
  void endpointPowerChanged(HMXEndpoint&, bool on) override {
    is_host_awake_ = on;
    motion_.set_max_latency(on ? kZeroLatency : kDefaultMaxLatency);
  }

 private:
  void forward(const DeviceMotionSample& entry) {
    if (!is_host_awake_) return;
    events_ |= entry.flags & ~kStateFlagMask;
    if (passed_++ % decimation_) return;
    const u16 flags = entry.flags | std::exchange(events_, 0);
    const DeviceMotionReport report =
        make_device_motion_report(flags, entry.attitude, entry.rotation_rate, entry.user_acceleration);
    HMX_service_publish_data(record, 0, entry.time, bytes_of(report));
  }

  bool is_host_awake_ = false;
  u16 events_ = 0;  // flags of the events since the last report
  u32 decimation_ = 1, passed_ = 0;
  ChannelReader<DeviceMotionSample> motion_{channels::device_motion};
};

constinit QVRHMXDeviceMotion6Service device_motion6;
}  // namespace

SERVICE(device_motion6, device_motion6);
