#include "hub/motion/core/sensor.h"

#include <algorithm>

#include "common/bytes.h"
#include "hub/framework/log.h"
#include "hub/motion/core/log.h"

namespace {
constinit List<QVRHMXServiceInterface, QVRHMXServiceInterface> listeners;
}  // namespace

IoStatus QVRHMXServiceInterface::find(u32 page, u32 usage) {
  service_ = HMX_service_find(page, usage);
  if (service_) return IoStatus::ok;
  QVR_LOG("HMX_service_find(%u, %u) failed.", page, usage);
  return IoStatus::not_found;
}

IoStatus QVRHMXServiceInterface::registerDataCallback(HMX_report_callback callback, void* context, u32 page,
                                                      u32 usage) {
  if (const IoStatus status = find(page, usage); status != IoStatus::ok) return status;
  listeners.append(this);
  const IoStatus status = HMX_service_register_data_callback(service_, callback, context, this);
  if (status != IoStatus::ok) QVR_LOG("HMX_service_register_data_callback() = %d.", status);
  return status;
}

IoStatus QVRHMXServiceInterface::listen(u32 interval, u32 patience) {
  ignore(setPatience(std::max(interval, patience)));  // first, so that the chip is set only once
  return setProperty(kReportInterval, interval);
}

IoStatus QVRHMXServiceInterface::setProperty(u32 key, u32 value) {
  QVR_LOG_DETAIL("SENSOR,Generic,QVRHMXServiceInterface{%x} setProperty %d = %d", id(), key, value);
  Wish& wish = wish_for(key);
  wish = {key, value, true};
  const IoStatus status = HMX_service_set_property(service_, key, bytes_of(value), this);
  // Another value may have been wanted meanwhile.
  if (status != IoStatus::not_ready && wish.value == value) wish.is_open = false;
  if (status != IoStatus::ok) QVR_LOG("HMX_service_set_property(%x, %d, ...) = %d.", id(), key, status);
  return status;
}

QVRHMXServiceInterface::Wish& QVRHMXServiceInterface::wish_for(u32 key) {
  for (Wish& wish : std::span(wishes_).first(wish_count_))
    if (wish.key == key) return wish;
  if (wish_count_ == wishes_.size()) HMX_assert_fail(key);
  return wishes_[wish_count_++];
}

void QVRHMXServiceInterface::sensorResumed(const ServiceRecord* sensor) {
  for (QVRHMXServiceInterface& listener : listeners) {
    if (listener.service_ != sensor) continue;
    for (const Wish& wish : std::span(listener.wishes_).first(listener.wish_count_))
      if (wish.is_open) ignore(listener.setProperty(wish.key, wish.value));
  }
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
