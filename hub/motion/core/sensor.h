// Access of a motion module to a sensor. The sensor is found by the quantity that it measures, and is controlled
// through numbered properties. Errors are written to the motion log.
#pragma once
#include "hub/framework/services/reports.h"
#include "hub/motion/core/events.h"
#include "hub/motion/maths/vector.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

class QVRHMXServiceInterface {
 public:
  IoStatus find(u32 page, u32 usage);
  // Registers a callback for samples, which runs on the sensor's run loop.
  IoStatus registerDataCallback(HMX_report_callback callback, void* context, u32 page, u32 usage);

  // Requests samples at an interval; 0 stops them. `max_latency` is the longest time that a sample may wait in the chip
  // before this module receives it. The chip wakes the core as often as its least patient client requires, so an
  // unnecessarily small value costs energy. Both times are in microseconds.
  IoStatus request_samples(u32 interval, u32 max_latency);
  IoStatus set_max_latency(u32 max_latency) { return setProperty(kLatency, max_latency); }
  void stop() { ignore(setProperty(kReportInterval, 0)); }
  IoStatus setProperty(u32 key, u32 value);
  u32 getPropertyU32(u32 key) { return get<u32>(key); }  // returns 0 if the sensor does not have the property
  u8 getPropertyU8(u32 key) { return get<u8>(key); }

  ServiceRecord* record() const { return service_; }

 private:
  template <typename T>
  T get(u32 key);
  u32 id() const { return service_ ? service_->id : 0; }

  ServiceRecord* service_ = nullptr;
};

// Returns the sample in a sensor's report, or nothing if the report has another type.
template <typename Sample>
std::optional<Sample> sample_in_report(const HMX_report& report, u16 type) {
  if (report.header.type != type) return {};
  Reader reader(report.payload);
  const auto sample = reader.read<Sample>();
  return reader.failed() ? std::nullopt : std::optional(sample);
}
inline Vector3 to_vector3(const HMX_motion_sample& sample) {
  return {from_q16(sample.x), from_q16(sample.y), from_q16(sample.z)};
}
