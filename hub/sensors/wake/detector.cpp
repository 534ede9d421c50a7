// Service "bev-vadde": wakes the host when the wearer's movement suggests that the watch is about to be used. The host
// selects the rate of the accelerometer's samples; they are interpolated to the 100 values per second that the model
// needs. While the wearer uses the watch, the service sends a report with every sample, also to a host that is awake.
#include <algorithm>
#include <cmath>

#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"
#include "hub/sensors/samples.h"
#include "hub/sensors/wake/model.h"

namespace {
constexpr const char* kSensorName = "Accel";

enum Property : u32 {
  kEnabled = 208,
  kSampleRate = 209,   // in hertz
  kTriggerWake = 210,  // test: wakes the host this number of seconds after the property is set
  kReset = 211,
  kToggleDebug = 212,
  kWristSide = 213,  // value: WatchSide
  kCrownSide = 214,
  kLastSample = 215,
  kLastResult = 216,
  kLowerThreshold = 217,
  kUpperThreshold = 218,
  kWakeDelay = 219,  // time between detecting activity and waking the host; float in seconds
  kSampleHistory = 220,
};
enum WatchSide : u32 { kLeft = 0, kRight = 1 };

// Diagnostic data that explains why the host was woken.
struct [[gnu::packed]] LastSample {
  u64 time = 0, count = 0;
  std::array<float, 3> acceleration{};
};
static_assert(sizeof(LastSample) == 28);
struct LastWakeResult {
  float probability = 0;
  u32 state = WakePolicy::kIdle;
};
struct SampleHistory {
  std::array<u64, 6> times{}, counts{};  // time and number of every hundredth sample, the oldest first
  std::array<std::array<s16, 3>, 600> samples{};
};
static_assert(sizeof(SampleHistory) == 3696);

template <typename Values, typename Value>
void replace_oldest(Values& values, const Value& last) {
  std::copy(values.begin() + 1, values.end(), values.begin());
  values.back() = last;
}

unsigned long long to_long_long(u64 value) { return value; }

class VaddeBEVService final : public HMXService {
 public:
  void systemReady(RunLoop&) override {
    HMX_log(kLogDebug, "[VQXBEV] VaddeBEV: System Ready");
    accelerometer_ = HMX_service_find(kSensorUsagePage, kAccelerometerUsage);
    if (accelerometer_) return;
    HMX_os_log(4, "[VQXBEV] %s: HMX_service_find(%d, %d) failed.", kSensorName, kSensorUsagePage,
               u32{kAccelerometerUsage});
    HMX_os_log(4, "[VQXBEV] No Accelerometer Found.");
    is_enabled_ = 0;
  }

  IoStatus getReportDescriptor(Writer& out) override {
    constexpr u8 kDescriptor[] = {0x06, 0x00, 0xFF, 0x09, 0x49, 0xA1, 0x01, 0x09, 0x49, 0x95, 0x01, 0x85,
                                  0x01, 0x15, 0x00, 0x25, 0xFF, 0x75, 0x08, 0x82, 0x22, 0x01, 0xC0};
    return HMX_reply(out, kDescriptor);
  }
  bool matchesUsage(u32 page, u32 usage) override {
    constexpr u32 kWakeUsage = 73;
    return page == kSensorUsagePage && usage == kWakeUsage;
  }

  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;

 private:
  void start_detector();
  void stop_detector();
  void request_samples(u32 interval);
  void set_sample_rate(u32 rate);
  void forget_movements() {
    statistics_ = {};
    policy_.reset();
  }
  IoStatus enable(Bytes data);

  static void on_acceleration(void* self, const HMX_report& report);
  void processSample(u64 time, const std::array<float, 3>& acceleration);
  void store_acceleration(const std::array<float, 3>& acceleration);
  void log_decision(const std::array<float, 3>& acceleration, bool wakes, u64 now) const;
  void count_down_to_wake();
  void wake_host();

  ServiceRecord* accelerometer_ = nullptr;
  u32 is_enabled_ = 0;
  bool is_running_ = false, is_debugging_ = false;
  u32 wrist_ = kLeft, crown_ = kRight;
  u32 rate_ = AccelerationStatistics::kRate;
  u32 wake_countdown_ = 0;  // number of samples until a requested wake-up
  u64 samples_ = 0;
  u64 last_logged_ = 0;
  AccelerationStatistics statistics_;
  WakePolicy policy_;
  LastSample last_sample_;
  LastWakeResult last_result_;
  SampleHistory history_;
};

// Functions that operate the detector

void VaddeBEVService::start_detector() {
  if (is_running_ || !accelerometer_) return;
  HMX_log(kLogDebug, "[VQXBEV] Starting VaddeBEV Detector.");
  HMX_os_log(4, "[VQXBEV] Starting sensor interface with name %s", kSensorName);
  const auto source = to_long_long(reinterpret_cast<u64>(accelerometer_));
  const IoStatus status = HMX_service_register_data_callback(accelerometer_, on_acceleration, this, this);
  const u32 result = static_cast<u32>(status);
  if (status == IoStatus::ok)
    HMX_os_log(4, "[VQXBEV] %s: HMX callback registered on service %llx (ret=%d)", kSensorName, source,
               result);
  else
    HMX_os_log(4, "[VQXBEV] %s: HMX_service_register_data_callback() = %d.", kSensorName, result);
  request_samples(1'000'000 / rate_);
  is_running_ = true;
  samples_ = 0;
}

void VaddeBEVService::stop_detector() {
  if (!is_running_) return;
  HMX_log(kLogDebug, "[VQXBEV] Stopping VaddeBEV Detector.");
  HMX_log(kLogDebug, "[VQXBEV] Stopping observer with name %s", kSensorName);
  request_samples(0);
  const auto source = to_long_long(reinterpret_cast<u64>(accelerometer_));
  const IoStatus status = HMX_service_unregister_data_callback(accelerometer_, on_acceleration, this, this);
  const u32 result = static_cast<u32>(status);
  if (status == IoStatus::ok)
    HMX_os_log(4, "[VQXBEV] %s: HMX callback unregistered on service %llx (ret=%d)", kSensorName, source,
               result);
  else
    HMX_os_log(4, "[VQXBEV] %s: HMX_service_unregister_data_callback() = %d.", kSensorName, result);
  is_running_ = false;
}

void VaddeBEVService::request_samples(u32 interval) {
  const IoStatus status = HMX_service_set_property(accelerometer_, kReportInterval, bytes_of(interval), this);
  const auto source = to_long_long(reinterpret_cast<u64>(accelerometer_));
  const u32 key = kReportInterval, result = static_cast<u32>(status);
  if (status == IoStatus::ok)
    HMX_os_log(4, "[VQXBEV] %s: Property set: HMX_service_set_property(%llx, %d, %d, ...) = %d.", kSensorName,
               source, key, interval, result);
  else
    HMX_os_log(4, "[VQXBEV] %s: FAILED: HMX_service_set_property(%llx, %d, %d, ...) = %d.", kSensorName,
               source, key, interval, result);
}

void VaddeBEVService::set_sample_rate(u32 rate) {
  constexpr u32 kMin = 2;
  const bool was_running = is_running_;
  stop_detector();
  rate_ = std::clamp(rate, kMin, AccelerationStatistics::kRate);
  samples_ = 0;
  HMX_os_log(4, "[VQXBEV] Updating sampling rate: %d ", rate_);
  if (was_running) start_detector();
  HMX_os_log(4, "[VQXBEV] Rate set to: %d Hz", rate_);
}

// Handles unfiltered samples of the accelerometer.

void VaddeBEVService::on_acceleration(void* self, const HMX_report& report) {
  if (report.header.type != kInternalAccelerationSample || report.payload.size() != sizeof(HMX_motion_sample))
    return;
  const auto sample = Reader(report.payload).read<HMX_motion_sample>();
  if (sample.event) return;
  VaddeBEVService& service = *static_cast<VaddeBEVService*>(self);
  service.run_loop->run(
      [&service, time = report.header.time,
       acceleration = std::array{from_q16(sample.x), from_q16(sample.y), from_q16(sample.z)}] {
        if (service.is_running_) service.processSample(time, acceleration);
      });
}

void VaddeBEVService::processSample(u64 time, const std::array<float, 3>& acceleration) {
  constexpr float kMax = 7.99f;
  constexpr u64 kLogPause = 250'000;
  constexpr u32 kSummaryInterval = 1500;
  // After a longer gap, the accelerometer was suspended, and the wearer may have lowered the arm in the meantime.
  constexpr u64 kMaxSampleGap = 1'000'000;
  if (time > last_sample_.time + kMaxSampleGap) forget_movements();
  std::array<float, 3> values;
  for (u32 i = 0; i < values.size(); ++i) values[i] = std::clamp(acceleration[i], -kMax, kMax);
  if (wrist_ == crown_) values[0] = -values[0];
  if (crown_ == kLeft) values[1] = -values[1];
  statistics_.interpolate(values, AccelerationStatistics::kRate / rate_);
  store_acceleration(acceleration);

  const u64 now = HMX_get_time();
  last_result_.probability = kWakeModel.probability(statistics_.features());
  const bool wakes = policy_.decide_wake(last_result_.probability, now);
  last_result_.state = policy_.state;
  if (is_debugging_) log_decision(values, wakes, now);
  if (wakes) {
    if (now - last_logged_ > kLogPause) {
      HMX_os_log(4, "[VQXBEV] Policy Fired");
      last_logged_ = now;
    }
    wake_host();
  }
  if (samples_ % kSummaryInterval == 0) {
    const auto scaled = [](float value, float scale) { return static_cast<s32>(value * scale); };
    HMX_os_log(4, "[VQXBEV] Enabled: %s, x: %d, y: %d, z: %d, prob: %d, state: %d, wake: %s",
               is_enabled_ ? "yes" : "no", scaled(acceleration[0], 10'000), scaled(acceleration[1], 10'000),
               scaled(acceleration[2], 1'000), scaled(last_result_.probability, 100), last_result_.state,
               wakes ? "yes" : "no");
  }
  last_sample_ = {time, samples_, acceleration};
  count_down_to_wake();
  ++samples_;
}

void VaddeBEVService::store_acceleration(const std::array<float, 3>& acceleration) {
  constexpr u32 kTimestampInterval = 100;
  std::array<s16, 3> counts;
  for (u32 i = 0; i < counts.size(); ++i)
    counts[i] = static_cast<s16>(
        std::clamp(acceleration[i] * (acceleration[i] < 0 ? 4096 : 4095), -32768.0f, 32767.0f));
  replace_oldest(history_.samples, counts);
  if (samples_ % kTimestampInterval) return;
  replace_oldest(history_.times, HMX_get_time());
  replace_oldest(history_.counts, samples_);
}

void VaddeBEVService::log_decision(const std::array<float, 3>& values, bool wakes, u64 now) const {
  const bool is_active = policy_.state == WakePolicy::kActive;
  HMX_os_log(4,
             "[VQXBEV] x: %f, y: %f, z: %f, prob: %f, policy state: %s, t_active: %llu, wake: %s, ts: %llu, "
             "t_idle_active: "
             "%llu, "
             "t_active_idle: %llu",
             values[0], values[1], values[2], last_result_.probability, is_active ? "active" : "idle",
             to_long_long(is_active ? now - policy_.became_active : 0), wakes ? "yes" : "no",
             to_long_long(now), to_long_long(policy_.became_active), to_long_long(policy_.became_idle));
}

void VaddeBEVService::count_down_to_wake() {
  if (wake_countdown_ < 2 || --wake_countdown_ > 1) return;
  if (is_debugging_) HMX_os_log(4, "[VQXBEV] Wake Delay Fired");
  wake_host();
  wake_countdown_ = 0;
}

void VaddeBEVService::wake_host() {
  constexpr u16 kWakeCode = 33;
  HMX_service_publish_data(record, flags_to_wake_host(kWakeCode), HMX_get_time(),
                           bytes_of(HMX_wake_report{}));
}

// Functions that read and write properties of this service.

IoStatus VaddeBEVService::getProperty(u32 key, Writer& out, Client client) {
  switch (key) {
    case kTag: return HMX_reply_u32(out, record->tag);
    case kEnabled: return HMX_reply_u32(out, is_enabled_);
    case kSampleRate: return HMX_reply_u32(out, rate_);
    case kTriggerWake: return HMX_reply_u32(out, 0);
    case kToggleDebug: return HMX_reply_u32(out, is_debugging_);
    case kLastSample: return HMX_reply(out, last_sample_);
    case kLastResult: return HMX_reply(out, last_result_);
    case kLowerThreshold: return HMX_reply(out, policy_.lower);
    case kUpperThreshold: return HMX_reply(out, policy_.upper);
    case kWakeDelay: return HMX_reply(out, policy_.delay / 1'000'000);
    case kSampleHistory: return HMX_reply(out, history_);
    default: return HMXService::getProperty(key, out, client);
  }
}

IoStatus VaddeBEVService::enable(Bytes data) {
  const u32 wanted = Reader(data).read<u32>();
  if (data.size() != sizeof wanted || wanted > 1) return HMX_failure(IoStatus::bad_argument);
  if (wanted) {
    if (!is_running_) forget_movements();  // a look at the watch before the pause must not wake the host now
    start_detector();
  } else {
    stop_detector();
  }
  is_enabled_ = wanted;
  HMX_log(kLogDebug, "[VQXBEV] Service state set to %u", wanted);
  return IoStatus::ok;
}

IoStatus VaddeBEVService::setProperty(u32 key, Bytes data, Client client) {
  constexpr const char* kNames[] = {
      "Enable/Disable Service", "Sampling Rate",     "Trigger Wakeup", "Reset", "Toggle Debug",
      "Wrist Orientation",      "Crown Orientation", nullptr,          nullptr, "Lower Threshold",
      "Upper Threshold",        "Escalation Delay"};
  HMX_log(1, "Vadde Property: %u is being set. Check BEV_LOG logs for details", key);
  const char* const name = key >= kEnabled && key <= kWakeDelay ? kNames[key - kEnabled] : nullptr;
  if (!name) {
    HMX_log(kLogError, "[VQXBEV] Unknown property %u", key);
    return HMXService::setProperty(key, data, client);
  }
  if (key != kToggleDebug) HMX_os_log(4, "[VQXBEV] Set Property: %s", name);
  if (data.size() < sizeof(u32)) return HMX_failure(IoStatus::bad_argument);
  const u32 value = Reader(data).read<u32>();
  const float number = Reader(data).read<float>();
  if (key >= kLowerThreshold && std::isnan(number)) return HMX_failure(IoStatus::bad_argument);
  switch (key) {
    case kEnabled: return enable(data);
    case kSampleRate: set_sample_rate(value); break;
    case kTriggerWake:
      if (!value) {
        HMX_os_log(4, "[VQXBEV] WakeUp Test. Wake == 0");
        break;
      }
      HMX_os_log(4, "[VQXBEV] Remote Vadde Escalation: wake_delay: %d seconds", value);
      wake_countdown_ = static_cast<u32>(std::min(u64{rate_} * value + 1, u64{~0u}));
      break;
    case kReset: policy_.reset(); break;
    case kToggleDebug:
      is_debugging_ = !is_debugging_;
      HMX_os_log(4, "[VQXBEV] Set Property: Toggle Debug: %s", is_debugging_ ? "Yes" : "No");
      break;
    case kWristSide:
      if (value == kRight) HMX_os_log(4, "[VQXBEV] Wrist Orientation == RIGHT");
      if (value == kLeft) HMX_os_log(4, "[VQXBEV] Wrist Orientation == LEFT");
      if (value <= kRight) wrist_ = value;
      break;
    case kCrownSide:
      if (value == kRight) HMX_os_log(4, "[VQXBEV] Crown Orientation == RIGHT");
      if (value == kLeft) HMX_os_log(4, "[VQXBEV] Crown Orientation == LEFT");
      if (value <= kRight) crown_ = value;
      break;
    case kLowerThreshold:
      policy_.lower = std::min(std::clamp(number, 0.0f, 1.0f), policy_.upper);
      HMX_os_log(4, "[VQXBEV] Validated lower threshold: %f", policy_.lower);
      break;
    case kUpperThreshold:
      policy_.upper = std::max(std::clamp(number, 0.0f, 1.0f), policy_.lower);
      HMX_os_log(4, "[VQXBEV] Validated upper threshold: %f", policy_.upper);
      break;
    default:
      policy_.delay = std::max(number, 0.0f) * 1'000'000;
      HMX_os_log(4, "[VQXBEV] Escalation delay: %.2f seconds", policy_.delay / 1'000'000);
  }
  return IoStatus::ok;
}

constinit VaddeBEVService wake_detector;
}  // namespace
SERVICE(voice_detection, wake_detector);
