// Service "cvl_motion": sends the accelerometer's samples, and data of other services, to the sensing coprocessor.
#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

namespace {
class CVLMotion final : public HMXService {
 public:
  void systemReady(RunLoop&) override {
    source_ = HMX_service_find(kSensorUsagePage, kAccelerometerUsage);
    if (source_ && HMX_service_register_data_callback(source_, forward_sample, this, this) != IoStatus::ok)
      HMX_assert_fail_str("accelerometer");
  }
  void announce() override {}

  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    if (key != kCounters) return HMXService::getProperty(key, out, client);
    const LockGuard guard(lock_);
    return HMX_reply(out, std::array{samples_, writes_, tag_});
  }

  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    Reader reader(data);
    switch (key) {
      case kEnabled:
        if (data.empty()) return HMX_failure(IoStatus::error);
        is_enabled_ = reader.read<u8>();
        return IoStatus::ok;
      case kLatency:
        if (data.size() != sizeof(u32)) return HMX_failure(IoStatus::bad_argument);
        return set_latency(reader.read<u32>());
      case kReportInterval:
        if (data.size() != sizeof(u32)) return HMX_failure(IoStatus::error);
        has_asked_ = true;
        return set_interval(data);
      default: return HMXService::setProperty(key, data, client);
    }
  }

  IoStatus getReportDescriptor(Writer& out) override {
    if (!source_) return HMX_failure(IoStatus::bad_argument);
    return HMX_service_call(source_, kGetReportDescriptor, {}, out);
  }

  IoStatus writeData(u32, Bytes data, Client, const WriteReply*) override {
    if (is_enabled_) send(kSensorData, HMX_get_time(), data, writes_);
    return IoStatus::ok;
  }

  // Cancels the requests of the sensing coprocessor when it is switched off. An interval that the accelerometer has
  // refused must be cancelled, too, because the accelerometer stores it and applies it as soon as it can.
  void endpointPowerChanged(HMXEndpoint&, bool on) override {
    if (on) return;
    is_enabled_ = false;
    if (std::exchange(has_asked_, false)) ignore(set_interval(bytes_of(u32{0})));
  }

 private:
  enum Property : u32 { kEnabled = 208, kCounters = 227 };

  // The sensing coprocessor is notified only as often as the latency requires. Samples may therefore also wait in the
  // accelerometer, so that this core does not wake for each of them.
  IoStatus set_latency(u32 latency) {
    const u32 samples = interval_ && latency > interval_ ? latency / interval_ : 1;
    if (endpoint) endpoint->setNotifyCoalescing(static_cast<u8>(samples));
    if (source_)
      ignore(HMX_service_set_property(source_, kLatency, bytes_of(samples > 1 ? latency : 1), this));
    return IoStatus::ok;
  }

  IoStatus set_interval(Bytes interval) {
    if (!source_) return IoStatus::no_device;
    const IoStatus status = HMX_service_set_property(source_, kReportInterval, interval, this);
    if (status != IoStatus::ok) return HMX_failure(status);
    interval_ = Reader(interval).read<u32>();
    return HMX_service_set_property(source_, kLatency, bytes_of(u32{1}), this);
  }

  // Sends a sample to the sensing coprocessor. Called on the accelerometer's run loop.
  static void forward_sample(void* context, const HMX_report& report) {
    constexpr u16 kNoEvent = 0xFF00;
    if (report.header.type != kAccelerationSample || report.payload.size() != sizeof(HMX_motion_sample))
      return;
    std::array<std::byte, sizeof(HMX_motion_sample)> sample;
    std::ranges::copy(report.payload, sample.begin());
    std::memcpy(&sample[offsetof(HMX_motion_sample, event)], &kNoEvent, sizeof kNoEvent);
    CVLMotion& motion = *static_cast<CVLMotion*>(context);
    motion.send(kAccelerationSample, report.header.time, sample, motion.samples_);
  }

  void send(ReportType type, u64 time, Bytes data, u32& count) {
    if (!endpoint) return;
    const LockGuard guard(lock_);
    const HMX_report_header header =
        HMX_report_header_init(type, data.size(), PacketCategory::report, static_cast<u16>(++tag_), time);
    ignore(HMX_endpoint_send(*endpoint, *record, std::array{bytes_of(header), data}));
    ++count;
  }

  ServiceRecord* source_ = nullptr;
  u32 interval_ = 0;        // the interval that the accelerometer has accepted
  bool has_asked_ = false;  // an interval was requested, accepted or not
  bool is_enabled_ = false;
  _ksq_lock lock_;  // protects the counters and the order of messages
  u32 tag_ = 0, samples_ = 0, writes_ = 0;
};

constinit CVLMotion motion;
}  // namespace

SERVICE(sensing_motion, motion);
