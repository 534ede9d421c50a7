#include "hub/sensors/kinds/compass.h"

#include "hub/framework/log.h"

void Compass::processSample(u64 time, u32 temperature, const Axes& counts, Bytes diagnostics) {
  if (!shouldEmit(time)) return;
  Axes values{};
  for (u32 i = 0; i < values.size(); ++i)
    values[i] = static_cast<s32>(static_cast<u32>(counts[i]) - static_cast<u32>(hard_iron_[i]));
  values = HMX_transform3_apply(transform_, values);
  if (has_soft_iron_ && output_mode == OutputMode::processed) {
    if (soft_iron_matrix_format_ == kNotTransposed) values = multiply_q16(soft_iron_, values);
    if (soft_iron_matrix_format_ == kTransposed) values = multiply_q16(transpose(soft_iron_), values);
  }
  SensorReport report = buildSampleReport(kMagneticSample, time, temperature, postProcess(values), false);
  controller->send_to_clients(std::span(&report, 1), false, kKeepForHost, diagnostics);
}

IoStatus Compass::getProperty(u32 key, Writer& out, Client client) {
  switch (key) {
    case kCompactCalibrationMatrix: {
      std::array<std::array<s8, 3>, 3> small;
      for (u32 i = 0; i < 3; ++i)
        for (u32 j = 0; j < 3; ++j) small[i][j] = static_cast<s8>(transform_.matrix[i][j]);
      return HMX_reply(out, small);
    }
    case kSoftIron: out.write(soft_iron_); return IoStatus::ok;
    case kHardIron: return HMX_reply(out, hard_iron_);
    case kCompassStatus: return HMX_reply(out, driver_status_);
    default: return VelkoImuSensor::getProperty(key, out, client);
  }
}

IoStatus Compass::setProperty(u32 key, Bytes data, Client client) {
  if (is_suspended() && key != kSuspended) return HMX_failure(IoStatus::not_ready);
  Reader reader(data);
  switch (key) {
    case kCompactCalibrationMatrix: {
      reader.read<u32>();
      // The last element of each row is unused.
      const auto rows = reader.read<std::array<std::array<s8, 4>, 3>>();
      if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
      for (u32 i = 0; i < 3; ++i)
        for (u32 j = 0; j < 3; ++j) transform_.matrix[i][j] = rows[i][j];
      return IoStatus::ok;
    }
    case kSoftIron: {
      const u32 form = reader.read<u32>();
      const auto matrix = reader.read<Matrix3>();
      if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
      soft_iron_matrix_format_ = form;
      soft_iron_ = matrix;
      has_soft_iron_ = true;
      return IoStatus::ok;
    }
    case kHardIron:
      if (data.size() != sizeof hard_iron_) return HMX_failure(IoStatus::bad_argument);
      hard_iron_ = reader.read<Axes>();
      return IoStatus::ok;
    default: return VelkoImuSensor::setProperty(key, data, client);
  }
}
