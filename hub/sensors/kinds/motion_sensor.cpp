#include "hub/sensors/kinds/motion_sensor.h"

#include <algorithm>
#include <cmath>

#include "hub/framework/log.h"
#include "hub/framework/random.h"
#include "hub/framework/services/registry.h"
#include "hub/sensors/base/component_check.h"
#include "hub/sensors/kinds/descriptor.h"

void VelkoImuSensor::systemReady(RunLoop& main) {
  ignore(initReporting(record->name));
  FervonSensor::systemReady(main);
}

IoStatus VelkoImuSensor::getReportDescriptor(Writer& out) {
  return HMX_reply(out, sensor_descriptor(kSensorUsagePage, usage_, sizeof(HMX_motion_sample)));
}
bool VelkoImuSensor::matchesUsage(u32 page, u32 usage) { return page == kSensorUsagePage && usage == usage_; }

// Functions that process samples.

Axes VelkoImuSensor::convertSample(const Axes& counts, s32 divisor) const {
  if (output_mode == OutputMode::raw) return counts;
  Axes values = counts;
  if (full_scale_ != calibration_full_scale)
    for (s32& value : values)
      value = full_scale_ ? static_cast<s32>(s64{value} * calibration_full_scale / full_scale_) : 0;
  values = HMX_transform3_apply(transform_, values);
  if (divisor != 1)
    for (s32& value : values) value /= divisor;
  return values;
}

void VelkoImuSensor::add_test_disturbance(Axes& values, u64& time) const {
  for (u32 i = 0; i < values.size(); ++i)
    values[i] = HMX_test_value_apply_fixed(axis_perturbations_[i], values[i]);
  time += static_cast<u64>(std::fmax(HMX_test_value_apply(time_perturbation_, 0), 0.0f));
}

// Returns whether the sample can be skipped because no client needs it. Such samples exist because the chip measures
// more often than the clients have requested, so that its values can be filtered.
bool VelkoImuSensor::skip_unneeded_sample(u64 time, const Axes& values) {
  const bool is_examined =
      has_pipeline_stages() || keeps_statistics_ || controller->test_mode != SensorTestMode::off;
  if (is_examined || !controller->can_skip_sample(time, values)) return false;
  if (component_check) component_check->sampleSeen(time);
  last_sample_time = time;
  return true;
}

SensorReport VelkoImuSensor::buildSampleReport(u16 type, u64 time, u32 temperature, const Axes& values,
                                               bool is_event) {
  if (component_check) component_check->sampleSeen(time);
  Axes shown = values;
  if (controller->test_mode == SensorTestMode::disturbed) add_test_disturbance(shown, time);
  last_sample_time = time;
  if (keeps_statistics_) count(shown, time, is_event);
  const auto [x, y, z] = shown;
  const HMX_motion_sample sample{.number = static_cast<u16>(sample_counter()),
                                 .event = is_event,
                                 .x = x,
                                 .y = y,
                                 .z = z,
                                 .temperature = static_cast<s32>(temperature)};
  return {type, time, sample_counter(), sample};
}

void VelkoImuSensor::emitSample(u16 type, u64 time, u32 temperature, const Axes& values) {
  submitReport(buildSampleReport(type, time, temperature, values, false));
}
void VelkoImuSensor::emitSampleDirect(u16 type, u64 time, u32 temperature, const Axes& values,
                                      bool is_event) {
  controller->deliverReport(buildSampleReport(type, time, temperature, values, is_event), is_event,
                            kKeepForHost);
}

void VelkoImuSensor::count(const Axes& values, u64 time, bool is_event) {
  const auto widen = [](auto value, auto& least, auto& most) {
    if (value < least) least = value;
    if (value > most) most = value;
  };
  const u32 latency = static_cast<u32>(HMX_get_time() - time);
  MotionStatistics& all = statistics_;
  if (!all.samples && !all.events) {
    for (u32 i = 0; i < values.size(); ++i) all.axes[i] = {values[i], values[i]};
    all.min_spacing = 0xFFFF'FFFF;
    all.min_latency = all.max_latency = latency;
  } else {
    for (u32 i = 0; i < values.size(); ++i) widen(values[i], all.axes[i].least, all.axes[i].most);
    widen(static_cast<u32>(time - last_counted_), all.min_spacing, all.max_spacing);
    widen(latency, all.min_latency, all.max_latency);
  }
  last_counted_ = time;
  ++(is_event ? all.events : all.samples);
}

// Functions that calibrate the sensor.

IoStatus VelkoImuSensor::calibrate(CalibrationSource source, s32 version, u32 full_scale,
                                   const Matrix3& matrix) {
  if (source < calibration_source_ || version <= version_) {
    HMX_log(kLogError, "%s: calibration %d.%d is older than %d.%d", record->name, source, version,
            calibration_source_, version_);
    return IoStatus::ok;
  }
  if (full_scale)
    if (const IoStatus status = setFullScale(full_scale); status != IoStatus::ok) return HMX_failure(status);
  transform_.matrix = matrix;
  calibration_source_ = source;
  version_ = version;
  return IoStatus::ok;
}

IoStatus VelkoImuSensor::set_matrix(Reader data) {
  const auto matrix = data.read<Matrix3>();
  return data.failed() ? HMX_failure(IoStatus::bad_argument) : calibrate(kFromMatrix, 0, 0, matrix);
}

IoStatus VelkoImuSensor::set_calibration(Reader data) {
  struct Part {
    u32 full_scale;
    Matrix3 matrix;
  };
  Reader whole = data;
  const u32 version = data.read<u32>();
  Part part{};
  switch (version) {
    case 0:  // there is no version, only a matrix: this word is its first element
      part.matrix = whole.read<Matrix3>();
      if (whole.failed()) return HMX_failure(IoStatus::bad_argument);
      break;
    case 1: part = data.read<Part>(); break;
    case 2: {
      const u32 tag = data.read<u32>();
      const Part first = data.read<Part>();
      data.read<u32>();
      const Part second = data.read<Part>();
      part = tag == record->tag ? first : second;
      break;
    }
    default: return HMX_failure(IoStatus::bad_argument);
  }
  if (data.failed()) return HMX_failure(IoStatus::bad_argument);
  return calibrate(kFromRecord, static_cast<s32>(version), part.full_scale, part.matrix);
}

IoStatus VelkoImuSensor::apply_full_scale(u32 level, u32 full_scale) {
  constexpr u32 kDefaultRange = 8, kBoardRange = 32;  // this board's accelerometers have a wider range
  const bool is_usual =
      level == 0 && full_scale == kDefaultRange && std::string_view(record->name) == "accel";
  const IoStatus status = full_scale ? setFullScale(is_usual ? kBoardRange : full_scale) : IoStatus::ok;
  return status == IoStatus::ok ? status : HMX_failure(status);
}

// Sets the orientation. The first one replaces the matrix of the calibration; later ones are combined with it.
IoStatus VelkoImuSensor::set_orientation(Reader data, bool has_full_scale) {
  const u32 level = data.read<u32>();
  const u32 full_scale = has_full_scale ? data.read<u32>() : 0;
  const auto turn = data.read<Matrix3>();
  if (data.failed()) return HMX_failure(IoStatus::bad_argument);
  const bool is_turned = calibration_source_ == kFromOrientation;
  if (calibration_source_ > kFromOrientation || (is_turned && static_cast<s32>(level) < version_))
    return IoStatus::ok;
  if (level > 1) return HMX_failure(IoStatus::bad_argument);
  if (const IoStatus status = apply_full_scale(level, full_scale); status != IoStatus::ok) return status;
  if (is_turned) {
    Matrix3 columns = transpose(transform_.matrix);
    for (Axes& column : columns) column = multiply_q16(turn, column);
    transform_.matrix = transpose(columns);
  } else {
    transform_.matrix = turn;
  }
  calibration_source_ = kFromOrientation;
  version_ = static_cast<s32>(level);
  return IoStatus::ok;
}

IoStatus VelkoImuSensor::set_offsets(Reader data) {
  constexpr u32 kTwoSensors = 0x10011;
  struct Part {
    u32 tag, unused;
    Axes offsets;
  };
  const bool is_double = Reader(data).read<u32>() == kTwoSensors;
  if (!is_double) {
    data.read_bytes(sizeof(u64));
    const Axes offsets = data.read<Axes>();
    if (data.failed()) return HMX_failure(IoStatus::bad_argument);
    transform_.offsets = offsets;
    return IoStatus::ok;
  }
  data.read<u32>();
  const auto parts = data.read<std::array<Part, 2>>();
  const auto own = std::ranges::find(parts, record->tag, &Part::tag);
  if (data.failed() || own == parts.end()) return HMX_failure(IoStatus::bad_argument);
  transform_.offsets = own->offsets;
  return IoStatus::ok;
}

// Functions that read and write properties of motion sensors.

IoStatus VelkoImuSensor::write_calibration(Writer& out) {
  u32 full_scale = 0;
  if (const IoStatus status = getFullScale(full_scale); status != IoStatus::ok) return HMX_failure(status);
  struct {
    s32 version;
    u32 full_scale;
    Matrix3 matrix;
  } const answer{version_, full_scale, transform_.matrix};
  return HMX_reply(out, answer);
}

IoStatus VelkoImuSensor::getProperty(u32 key, Writer& out, Client client) {
  switch (key) {
    case kCalibrationMatrix: return HMX_reply(out, transform_.matrix);
    case kCompactCalibrationMatrix:
    case kSoftIron: return IoStatus::unsupported;
    case kOffsets: out.write(transform_.offsets); return IoStatus::ok;
    case kCalibration:
    case kScaledOrientationMatrix: return write_calibration(out);
    case kKeepStatistics: return HMX_reply_u32(out, keeps_statistics_);
    case kStatistics: return HMX_reply(out, statistics_);
    default: return FervonSensor::getProperty(key, out, client);
  }
}

IoStatus VelkoImuSensor::setProperty(u32 key, Bytes data, Client client) {
  constexpr u32 kOldCalibration = 10;
  if (is_suspended() && key != kSuspended) return HMX_failure(IoStatus::not_ready);
  switch (key) {
    case kOldCalibration:
    case kCompactCalibrationMatrix:
    case kSoftIron: return IoStatus::unsupported;
    case kCalibrationMatrix: return set_matrix(Reader(data));
    case kRawOutput: {
      const IoStatus status = FervonSensor::setProperty(key, data, client);
      transform_.is_on = output_mode == OutputMode::processed;
      return status;
    }
    case kOffsets: return set_offsets(Reader(data));
    case kCalibration: return set_calibration(Reader(data));
    case kScaledOrientationMatrix:
    case kOrientationMatrix: return set_orientation(Reader(data), key == kScaledOrientationMatrix);
    case kKeepStatistics: {
      Reader reader(data);
      const bool keeps = reader.read<u32>();
      if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
      keeps_statistics_ = keeps;
      return IoStatus::ok;
    }
    case kStatistics: statistics_ = {}; return IoStatus::ok;
    default: return FervonSensor::setProperty(key, data, client);
  }
}

namespace {
struct [[gnu::packed]] ValueDisturbance {
  enum Kind : u32 { kOff = 2, kUniformNoise, kGaussianNoise, kConstant };

  // Copies the host's settings to `setting`. If `kind` is unknown, only copies the operation (replace, add or
  // multiply).
  void apply_to(HMX_test_value& setting) const {
    setting.operation = operation;
    const float first_value = from_q16(first), second_value = from_q16(second);
    switch (kind) {
      case kOff: setting.source = HMX_test_value::none; return;
      case kUniformNoise:
        setting.source = HMX_test_value::uniform_noise;
        setting.value = first_value;
        setting.range = static_cast<u32>(std::max(second, 0));
        return;
      case kGaussianNoise:
        setting.source = HMX_test_value::gaussian_noise;
        setting.value = first_value;
        setting.sigma = second_value;
        return;
      case kConstant:
        setting.source = HMX_test_value::constant;
        setting.value = first_value;
        return;
    }
  }

  Kind kind;
  HMX_test_value::Operation operation;
  s32 first, second;
};

struct [[gnu::packed]] SampleDisturbanceRequest {
  u32 mode;
  u8 has_seed;
  u32 seed;
  ValueDisturbance time;
  std::array<ValueDisturbance, 3> axes;
};
static_assert(sizeof(SampleDisturbanceRequest) == 73);
}  // namespace

IoStatus VelkoImuSensor::checkOperatingMode(SensorTestMode from, u32 to, Bytes configuration) {
  if (SensorTestMode(to) != SensorTestMode::disturbed)
    return FervonSensor::checkOperatingMode(from, to, configuration);
  if (configuration.size() != sizeof(SampleDisturbanceRequest)) return HMX_failure(IoStatus::bad_argument);
  const auto request = Reader(configuration).read<SampleDisturbanceRequest>();
  if (request.has_seed) HMX_lcg_seed(request.seed);
  request.time.apply_to(time_perturbation_);
  for (u32 i = 0; i < request.axes.size(); ++i) request.axes[i].apply_to(axis_perturbations_[i]);
  return IoStatus::ok;
}
