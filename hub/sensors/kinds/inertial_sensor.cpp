#include "hub/framework/log.h"
#include "hub/sensors/kinds/motion_sensor.h"

IoStatus InertialSensor::set_defaults(u32 full_scale, u32 warm_up, u32 calibration_scale, u64 group_delay) {
  full_scale_ = full_scale;
  set_warm_up_time(warm_up);
  group_delay_ = group_delay;
  transform_ = HMX_transform3_init(static_cast<s32>(calibration_scale));
  return applyFullScale(full_scale);
}

IoStatus InertialSensor::setFullScale(u32 range) {
  if (const IoStatus status = applyFullScale(range); status != IoStatus::ok) return HMX_failure(status);
  full_scale_ = range;
  return IoStatus::ok;
}

IoStatus InertialSensor::getProperty(u32 key, Writer& out, Client client) {
  switch (key) {
    case kFilter: return reply_number(out, &InertialSensor::getFilter);
    case kRange: return reply_number(out, &InertialSensor::readFullScale);
    case kRangeTable: return getRangeTable(out);
    case kFilterTable: return getFilterTable(out);
    case kChipMode: return reply_number(out, &InertialSensor::getChipMode);
    case kGroupDelay: return HMX_reply(out, group_delay_);
    default: return VelkoImuSensor::getProperty(key, out, client);
  }
}

IoStatus InertialSensor::setProperty(u32 key, Bytes data, Client client) {
  if (is_suspended() && key != kSuspended) return HMX_failure(IoStatus::not_ready);
  Reader reader(data);
  const auto pass = [&](IoStatus (InertialSensor::*set)(u32)) {
    const u32 value = reader.read<u32>();
    return reader.failed() ? HMX_failure(IoStatus::bad_argument) : (this->*set)(value);
  };
  switch (key) {
    case kFilter: return pass(&InertialSensor::setFilter);
    case kRange: return pass(&InertialSensor::applyFullScale);
    case kChipMode: return pass(&InertialSensor::setChipMode);
    case kGroupDelay: {
      const u64 delay = reader.read<u64>();
      if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
      group_delay_ = delay;
      return IoStatus::ok;
    }
    default: return VelkoImuSensor::setProperty(key, data, client);
  }
}
