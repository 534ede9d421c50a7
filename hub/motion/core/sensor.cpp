#include "hub/motion/core/sensor.h"

#include <algorithm>

#include "common/bytes.h"
#include "hub/motion/core/log.h"

IoStatus QVRHMXServiceInterface::find(u32 page, u32 usage) {
  service_ = HMX_service_find(page, usage);
  if (service_) return IoStatus::ok;
  QVR_LOG("HMX_service_find(%u, %u) failed.", page, usage);
  return IoStatus::not_found;
}

IoStatus QVRHMXServiceInterface::registerDataCallback(HMX_report_callback callback, void* context, u32 page,
                                                      u32 usage) {
  if (const IoStatus status = find(page, usage); status != IoStatus::ok) return status;
  const IoStatus status = HMX_service_register_data_callback(service_, callback, context, this);
  if (status != IoStatus::ok) QVR_LOG("HMX_service_register_data_callback() = %d.", status);
  return status;
}

IoStatus QVRHMXServiceInterface::request_samples(u32 interval, u32 max_latency) {
  // The latency is set before the interval, so that the chip is configured only once.
  ignore(set_max_latency(std::max(interval, max_latency)));
  return setProperty(kReportInterval, interval);
}

IoStatus QVRHMXServiceInterface::setProperty(u32 key, u32 value) {
  QVR_LOG_DETAIL("SENSOR,Generic,QVRHMXServiceInterface{%x} setProperty %d = %d", id(), key, value);
  const IoStatus status = HMX_service_set_property(service_, key, bytes_of(value), this);
  if (status != IoStatus::ok) QVR_LOG("HMX_service_set_property(%x, %d, ...) = %d.", id(), key, status);
  return status;
}

template <typename T>
T QVRHMXServiceInterface::get(u32 key) {
  u8 answer[sizeof(u64)]{};
  Writer out(answer);
  const IoStatus status = HMX_service_get_property(service_, key, out, this);
  if (status == IoStatus::ok && out.used() == sizeof(T))
    return Reader(std::as_bytes(std::span(answer))).read<T>();
  QVR_LOG("HMX_service_get_property(%x, %d, ...) = %d.", id(), key, status);
  return 0;
}
template u32 QVRHMXServiceInterface::get(u32);
template u8 QVRHMXServiceInterface::get(u32);
