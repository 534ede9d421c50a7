// Service "alsxtalk": removes the display's own light from the light sensor's readings, because the sensor is behind
// the display. The display's coprocessor reports its light for each frame, and is notified when the ambient light has
// visibly changed.
#pragma once
#include "hub/framework/services/service.h"
#include "hub/sensors/light/brightness.h"
#include "hub/sensors/light/window_average.h"
#include "hub/sensors/samples.h"
#include "kernel/scheduler/lock.h"

class HMXEndpoint;
struct HMX_report;

class LightCrosstalk final : public HMXService {
 public:
  enum Command : u32 {
    kApplyCrosstalkCorrection = 32,  // payload: CrosstalkRequest; returns a corrected HMX_light_sample
    kSetCorrectionCurves = 2686,     // payload: three curves that convert lux to nits
    kStatistics = 5514,  // payload: DisplayLight; the display may send it as a command or as a report
  };
  // Property. If its value is 1, the display receives the next reading, and then each visible change.
  static constexpr u32 kCrosstalkEnabledProperty = 232;

  struct CrosstalkRequest {
    u32 channels;
    u16 lux, unused;
    u64 start, end;  // in ticks
  };
  struct [[gnu::packed]] DisplayLight {
    s32 lux;  // with 16 fractional bits
    u64 time;
  };

  void systemReady(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  void handleMessage(HMX_command& command) override;
  void endpointNotificationCallback(HMXEndpoint& from, EndpointEvent event, HostPowerState power) override;

 private:
  IoStatus handle_correction(Bytes data, Writer& out);
  IoStatus set_display_light(Bytes data);
  IoStatus set_correction_curves(Bytes data);
  static void on_light_report(void* self, const HMX_report& report);
  void publish_to_display(Bytes reading);

  HMXEndpoint* display_ = nullptr;
  u32 is_enabled_ = 0;
  bool reports_next_ = false;
  std::array<BrightnessCurve, 3> curves_{{{}, kDefaultCurve, {}}};  // only the second curve is used
  float last_level_ = 0;
  _ksq_lock lock_;  // guards `display_light_`
  WindowAverage<1, 120> display_light_;
};

extern LightCrosstalk light_crosstalk;
