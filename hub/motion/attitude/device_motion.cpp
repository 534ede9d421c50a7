// The service "devmotion": sends device motion with a heading to the host, as reports at the interval that the host
// requests, and through memory that it shares with processes of the host. It runs on the motion run loop, like the
// sources of its data.
#include <algorithm>
#include <utility>

#include "common/reader.h"
#include "hub/framework/services/client.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"
#include "hub/motion/attitude/provider.h"
#include "hub/sensors/properties.h"

namespace {
constexpr u8 kReportId = 4;
#define LOG(text, ...) QVR_LOG("[QVRHMXDMService-%u] " text, kReportId __VA_OPT__(, ) __VA_ARGS__)

class QVRHMXDMService final : public HMXService, public DeviceMotionClient {
 public:
  void systemReady(RunLoop& main) override;
  void announce() override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus getReportDescriptor(Writer& out) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  IoStatus clientOpen(HMXServiceClient& client) override;
  IoStatus clientClose(HMXServiceClient& client) override;
  void endpointPowerChanged(HMXEndpoint&, bool on) override {
    is_host_awake_ = on;
    update_max_latency();
  }

  void publishReport(Bytes report, u64 time) override;

 private:
  static constexpr u32 kDeviceMotionSampleInterval = 5000;
  struct [[gnu::packed]] Settings {
    u8 code;
    u8 always_on, saves_gyroscope, uses_visual_localization;
  };

  void configure(const Settings& wanted);
  void recompute(bool restarts);
  void update_max_latency();
  void set_reporting(bool on);
  void release();
  void detach();

  QVRHMXDMContainer& container_ = device_motion_provider.container;
  bool has_sensors_ = false, is_ready_ = false, is_host_awake_ = false;
  bool is_always_on_ = false, uses_visual_localization_ = false;
  u32 interval_ = 0;  // in microseconds; 0: the host has requested no reports
  u32 decimation_ = 1, passed_ = 0;
  u16 events_ = 0;  // flags of the events since the host's last report
  u8 process_count_ = 0;
  TimerRunLoopEventSource release_{};
};

void QVRHMXDMService::systemReady(RunLoop&) {
  if (!HMX_service_find_by_name("qvra")) {
    QVR_LOG("HMX_service_find_by_name() failed.");
    return;
  }
  has_sensors_ = HMX_service_find(kSensorUsagePage, kAccelerometerUsage) &&
                 HMX_service_find(kSensorUsagePage, kGyroscopeUsage);
}

void QVRHMXDMService::announce() {
  if (RunLoop* const motion = device_motion_provider.run_loop(); motion && has_sensors_) {
    release_.init<&QVRHMXDMService::release>(this);
    motion->addEventSource(release_);
    run_loop = motion;
    is_ready_ = true;
  }
  HMXService::announce();
}

IoStatus QVRHMXDMService::getReportDescriptor(Writer& out) {
  constexpr u8 kDescriptor[] = {0x06, 0x0C, 0xFF, 0x09, 0x00, 0xA1, 0x01, 0x85, kReportId, 0x15, 0x00,
                                0x26, 0xFF, 0x00, 0x75, 0x08, 0x95, 0x58, 0x81, 0x02,      0xC0};
  return HMX_reply(out, kDescriptor);
}

IoStatus QVRHMXDMService::getProperty(u32 key, Writer& out, Client client) {
  constexpr u32 kSize = 81;
  switch (key) {
    case kSize: return HMX_reply_u32(out, sizeof(HeadingReport));
    case kReportInterval:
      return HMX_reply_u32(out, interval_ ? decimation_ * kDeviceMotionSampleInterval : 0);
    case kFirstComponentCheckText: break;
    default: return HMXService::getProperty(key, out, client);
  }
  if (!is_ready_) {
    LOG("getProperty() called when not ready.");
    return IoStatus::not_ready;
  }
  struct {
    u8 kind = 2;
    char flags[16];
    char separator = '-';
    char processes[2];
    char end = '\0';
  } text;
  for (u32 bit = 0; bit < std::size(text.flags); ++bit)
    text.flags[bit] = static_cast<char>('0' + (container_.flags() >> bit & 1));
  text.processes[0] = static_cast<char>('0' + process_count_ / 10);
  text.processes[1] = static_cast<char>('0' + process_count_ % 10);
  return HMX_reply(out, text);
}

IoStatus QVRHMXDMService::setProperty(u32 key, Bytes data, Client client) {
  constexpr u32 kNever = 3'600'000'001;
  if (!is_ready_) {
    LOG("setProperty() called when not ready.");
    return IoStatus::not_ready;
  }
  if (key != kReportInterval) return IoStatus::unsupported;
  if (data.size() != sizeof interval_) return IoStatus::bad_argument;
  if (client && client != endpoint) return IoStatus::unsupported;
  interval_ = Reader(data).read<u32>();
  if (interval_ >= kNever) {
    interval_ = 0;
    LOG("Push suspended");
  }
  if (!interval_) events_ = 0;
  recompute(false);
  return IoStatus::ok;
}

IoStatus QVRHMXDMService::processCommand(u32 code, Bytes data, Writer&) {
  constexpr u8 kNothing = 1, kSettings = 2, kUnknown = 0xFF;
  constexpr u64 kNothingSize = 5;
  if (code != kMotionCommandCode) return IoStatus::unsupported;
  if (!is_ready_) {
    LOG("processCommand() called when not ready.");
    return IoStatus::not_ready;
  }
  const u8 kind = Reader(data).read<u8>();
  const bool is_known = (kind == kNothing && data.size() == kNothingSize) ||
                        (kind == kSettings && data.size() == sizeof(Settings));
  LOG("Processing command 0x%02x", is_known ? kind : kUnknown);
  if (!is_known) {
    LOG("Unsupported command 0x%02x", kUnknown);
    return IoStatus::unsupported;
  }
  if (kind == kSettings) configure(Reader(data).read<Settings>());
  return IoStatus::ok;
}

void QVRHMXDMService::configure(const Settings& wanted) {
  LOG("Received configuration,alwaysOn,%d->%d,useGyroController,%d->%d,VisualLocalization,%d->%d",
      is_always_on_, wanted.always_on, container_.saves_gyroscope, wanted.saves_gyroscope,
      uses_visual_localization_, wanted.uses_visual_localization);
  if (container_.saves_gyroscope != (wanted.saves_gyroscope != 0)) {
    container_.saves_gyroscope = wanted.saves_gyroscope;
    device_motion_provider.updateModes();
  }
  is_always_on_ = wanted.always_on;
  const bool uses_it = wanted.uses_visual_localization;
  recompute(std::exchange(uses_visual_localization_, uses_it) != uses_it);
}

IoStatus QVRHMXDMService::clientOpen(HMXServiceClient& client) {
  constexpr u8 kMaxProcesses = 16;
  if (client.has_ring()) return IoStatus::unsupported;
  if (process_count_ == kMaxProcesses) return IoStatus::busy;
  ++process_count_;
  LOG("FastPath client open -> %u", process_count_);
  recompute(false);
  return IoStatus::ok;
}

IoStatus QVRHMXDMService::clientClose(HMXServiceClient&) {
  --process_count_;
  LOG("FastPath client close -> %u", process_count_);
  recompute(false);
  return IoStatus::ok;
}

// Starts or stops the attitude filter, depending on the clients. After the last client has left, the filter is kept for
// ten seconds, in case a client returns.
void QVRHMXDMService::recompute(bool restarts) {
  constexpr u64 kKept = 10'000'000;
  if (!is_ready_) return;
  release_.stop();
  if (restarts) detach();
  update_max_latency();

  const bool reports = interval_ || process_count_ || needs_high_rate_motion;
  const bool is_active = reports || is_always_on_ || needs_motion;
  LOG("reportInterval,%u,fastPath,%u,alwaysOnAP,%d,alwaysOnHMX,%u,HMXClient,%d,enableVisualLocalization,%u,"
      "reset,%u",
      interval_, process_count_, is_always_on_, needs_motion, needs_high_rate_motion,
      uses_visual_localization_, restarts);
  decimation_ = std::max(interval_ / kDeviceMotionSampleInterval, 1u);
  if (is_active) set_reporting(reports);
  if (is_active == (container_.client != nullptr)) return;
  if (!is_active) {
    release_.signal_after(kKept);
    return;
  }
  container_.client = this;
  container_.uses_visual_localization = uses_visual_localization_;
  container_.activate();
  device_motion_provider.updateModes();
}

// A host that sleeps or has requested no reports gets no results. Until this changes, the provider only continues to
// follow the attitude, which does not need every sample at once.
void QVRHMXDMService::update_max_latency() {
  const bool host_gets_results = is_host_awake_ && (interval_ || process_count_);
  device_motion_provider.set_max_latency(host_gets_results || needs_high_rate_motion ? kZeroLatency
                                                                                     : kDefaultMaxLatency);
}

void QVRHMXDMService::set_reporting(bool on) {
  if (std::exchange(container_.is_reporting, on) != on) device_motion_provider.updateModes();
}

// Called when there has been no client for ten seconds.
void QVRHMXDMService::release() {
  set_reporting(false);
  detach();
}

void QVRHMXDMService::detach() {
  container_.client = nullptr;
  container_.is_reporting = false;
  device_motion_provider.updateModes();
}

// Processes receive every report. The host's next report also contains the events of those that it does not receive.
void QVRHMXDMService::publishReport(Bytes report, u64 time) {
  if (!is_host_awake_) return;
  for (HMXServiceClient& process : clients) process.buffer.write(time, {&report, 1});
  if (!interval_) return;
  auto heading = Reader(report).read<HeadingReport>();
  events_ |= heading.flags & ~kStateFlagMask;
  if (passed_++ % decimation_) return;
  heading.flags |= std::exchange(events_, 0);
  HMX_service_publish_data(record, 0, time, bytes_of(heading));
}

constinit QVRHMXDMService device_motion;
}  // namespace

SERVICE(device_motion, device_motion);
