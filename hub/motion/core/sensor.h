// A sensor as a motion module uses it: found once by what it measures, asked and set by the numbers of its properties.
// What goes wrong is in the motion log.
#pragma once
#include "hub/framework/services/reports.h"
#include "hub/motion/core/events.h"
#include "hub/motion/maths/vector.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

class QVRHMXServiceInterface {
 public:
  IoStatus find(u32 page, u32 usage);
  // The callback runs on the sensor's run loop.
  IoStatus registerDataCallback(HMX_report_callback callback, void* context, u32 page, u32 usage);

  // Samples so often, microseconds. The core sleeps while they wait, for as long as the least patient of a chip's listeners
  // lets them: who is called sooner than he needs to be wakes it for nothing.
  IoStatus listen(u32 interval, u32 patience);  // interval 0: none
  IoStatus set_patience(u32 patience) { return setProperty(kLatency, patience); }
  void stop() { ignore(setProperty(kReportInterval, 0)); }
  IoStatus setProperty(u32 key, u32 value);
  u32 getPropertyU32(u32 key) { return get<u32>(key); }  // 0 if there is none
  u8 getPropertyU8(u32 key) { return get<u8>(key); }

  ServiceRecord* record() const { return service_; }

 private:
  template <typename T>
  T get(u32 key);
  u32 id() const { return service_ ? service_->id : 0; }

  ServiceRecord* service_ = nullptr;
};

// What is in a sensor's report, if it is one of these.
template <typename Sample>
std::optional<Sample> sample_of(const HMX_report& report, u16 type) {
  if (report.header.type != type) return {};
  Reader reader(report.payload);
  const auto sample = reader.read<Sample>();
  return reader.failed() ? std::nullopt : std::optional(sample);
}
inline Vector3 axes_of(const HMX_motion_sample& sample) {
  return {from_q16(sample.x), from_q16(sample.y), from_q16(sample.z)};
}
