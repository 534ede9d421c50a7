#include "hub/sensors/kinds/accel_controller.h"

#include <algorithm>

#include "hub/framework/log.h"
#include "hub/sensors/base/sensor.h"

namespace {
constexpr float kSteepFilterNumerator[] = {0.000158f, 0.000793f, 0.001587f, 0.001587f, 0.000793f, 0.000158f};
constexpr float kSteepFilterDenominator[] = {-3.673412f, 5.516391f, -4.221685f, 1.644150f, -0.260363f};
constexpr float kWeakFilterNumerator[] = {0.029954582f, 0.059909165f, 0.029954582f};
constexpr float kWeakFilterDenominator[] = {-1.454243541f, 0.574061930f};
constexpr FilterDesign kSteepFilterDesign{kSteepFilterNumerator, kSteepFilterDenominator, 16},
    kWeakFilterDesign{kWeakFilterNumerator, kWeakFilterDenominator, 8};

// In microseconds. Samples with longer intervals are not filtered.
constexpr u32 kMaxFilteredSampleInterval = 1250;
}  // namespace

void AccelController::select_filter(bool steep) {
  is_steep_ = steep;
  filter_.init(steep ? kSteepFilterDesign : kWeakFilterDesign);
}

IoStatus AccelController::setProperty(u32 key, Bytes data) {
  if (key != kFilterSelection || !can_choose_) return SensorController::setProperty(key, data);
  Reader reader(data);
  const u32 choice = reader.read<u32>();
  if (reader.failed()) return IoStatus::bad_argument;
  select_filter(!choice);
  return IoStatus::ok;
}
IoStatus AccelController::getProperty(u32 key, Writer& out) {
  if (key != kFilterSelection || !can_choose_) return SensorController::getProperty(key, out);
  return out.write(u32{!is_steep_}) ? IoStatus::ok : IoStatus::bad_argument;
}

u32 AccelController::requestedInterval() {
  const u32 requested = SensorController::requestedInterval();
  return has_flag(kLimitsInterval) ? std::min(requested, kMaxFilteredSampleInterval) : requested;
}

void AccelController::on_interval_changed(u32 interval) {
  const bool on = interval && interval <= kMaxFilteredSampleInterval && has_flag(kFilterSupported);
  // While the sensor was suspended, the filter has kept the samples from before.
  if (on && !(has_flag(kFilterRunning) && sensor.is_running())) {
    filter_.reset();
    filter_start_ = HMX_get_time();
  }
  set(kFilterRunning, on);
}

bool AccelController::filter(HMX_motion_sample& sample, u64 time) {
  if (!has_flag(kFilterRunning) || sample.event || time < filter_start_) return true;
  if (sensor.output_mode == OutputMode::raw) {
    filter_.reset();
    return true;
  }
  const auto [x, y, z] = filter_.step(std::array{sample.x, sample.y, sample.z});
  sample.x = x;
  sample.y = y;
  sample.z = z;
  return filter_.has_settled();
}

bool AccelController::can_skip_sample(u64 time, const std::array<s32, 3>& values) {
  if (SensorController::isDue(time)) return false;
  HMX_motion_sample sample{.x = values[0], .y = values[1], .z = values[2]};
  filter(sample, time);
  return true;
}

void AccelController::deliverReport(const SensorReport& report, bool force, u32 flags) {
  if (report.header.type != kAccelerationSample) HMX_assert_fail(report.header.type);
  auto filtered = report.as<HMX_motion_sample>();
  const bool has_filtered = filter(filtered, report.header.time);
  SensorReport forms[] = {report, report};
  forms[0].header.type = kInternalAccelerationSample;
  forms[1].set(filtered);
  send_to_clients(std::span(forms).first(has_filtered ? 2 : 1), force, flags);
}

u32 ImuGyroController::requestedInterval() {
  const u32 requested = SensorController::requestedInterval();
  return max_interval_ && has_flag(kLimitsInterval) ? std::min(requested, max_interval_) : requested;
}
