// image: hubfw/devices.cpp hubfw/endpoints.cpp hubfw/patches.cpp hubfw/regions.cpp
// image: APPLICATION hub KERNEL release INIT_STACK 8192 HEAP 1048576 SEGMENTS images/hubfw/segments.ld
// image: TABLES _hmx_service __qvrevent _hmx_endpoint
// The always-on image with a simulated accelerometer on its own run loop; the host sets the measured acceleration.
#include "hub/framework/run_loops/pin_source.h"
#include "hub/framework/services/reports.h"
#include "tests/hub/framework/wrist.h"

namespace {
class FakeAccelerometer final : public HMXService {
 public:
  IoStatus init(RunLoop&) override {
    run_loop = &run_loop_;
    run_loop_.init("accel", nullptr, 4096, 20);
    timer_.init<&FakeAccelerometer::publish_sample>(this);
    run_loop_.addEventSource(timer_);
    tap_.init<&FakeAccelerometer::publish_sample>(this);
    run_loop_.addEventSource(tap_);
    tap_.enable();
    return IoStatus::ok;
  }
  bool matchesUsage(u32 page, u32 usage) override {
    return page == kSensorUsagePage && usage == kAccelerometerUsage;
  }

  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    Reader reader(data);
    const u32 value = reader.read<u32>();
    if (key == kKeepSamples || key == kWakeForSamples) {
      const u32 flag = key == kKeepSamples ? kKeepForHost : kWakeHost;
      flags_ = value ? flag : 0;
      return IoStatus::ok;
    }
    if (key != kReportInterval || reader.failed()) return HMXService::setProperty(key, data, client);
    // The host can always change the interval. Of the requests from inside the image, only the first one takes effect.
    if (client != endpoint && std::exchange(serves_others_, true)) return IoStatus::ok;
    if (value)
      timer_.signal_every(value);
    else
      timer_.stop();
    return IoStatus::ok;
  }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    if (code == kCallApplication) return HMX_service_call(HMX_service_find_by_name("HMXApp"), 0, data, out);
    Reader reader(data);
    const auto feeling = reader.read<std::array<s32, 3>>();
    if (code != kSetAcceleration || reader.failed()) return HMXService::processCommand(code, data, out);
    acceleration_ = feeling;
    return IoStatus::ok;
  }

 private:
  void publish_sample() {
    const auto [x, y, z] = acceleration_;
    const HMX_motion_sample sample{.number = ++samples_, .x = x, .y = y, .z = z};
    HMX_service_publish(record, kAccelerationSample, flags_, HMX_get_time(), bytes_of(sample));
    HMX_service_publish(record, kInternalAccelerationSample, 0, HMX_get_time(), bytes_of(sample));
  }

  RunLoop run_loop_;
  TimerRunLoopEventSource timer_{};
  GpioRunLoopEventSource tap_{kTapPin, KSQ_PIN_RISES};
  std::array<s32, 3> acceleration_{};
  u32 flags_ = 0;
  bool serves_others_ = false;
  u16 samples_ = 0;
};

constinit FakeAccelerometer accelerometer;

// Empty replacements for the services for motion and gestures, which would always request samples and thereby disturb
// the tests.
struct Absent final : HMXService {};
constinit Absent motion, gesture;
}  // namespace

HMXService* HMX_replacement_service(std::string_view name) {
  if (name == "accel") return &accelerometer;
  return name == "qvra" ? &motion : name == "gesture" ? &gesture : nullptr;
}
