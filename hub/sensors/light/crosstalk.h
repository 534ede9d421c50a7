// "alsxtalk": the light sensor lies under the display, so part of what it measures is the display's own. The display's
// coprocessor tells how much, frame by frame, and hears in turn when the light around has changed so that one would see it.
#pragma once
#include "hub/framework/services/service.h"
#include "hub/sensors/light/brightness.h"
#include "hub/sensors/light/window_average.h"
#include "hub/sensors/samples.h"
#include "kernel/threads/lock.h"

class HMXEndpoint;
struct HMX_report;

class LightCrosstalk final : public HMXService {
 public:
  enum Command : u32 {
    kCorrect = 32,       // CrosstalkRequest; answers HMX_light_sample
    kCurves = 2686,      // three curves
    kStatistics = 5514,  // DisplayLight; also as a report
  };
  static constexpr u32 kEnabled = 232;  // a property; 1: also tell the display of the next reading

  struct CrosstalkRequest {
    u32 channels;
    u16 lux, unused;
    u64 start, end;  // ticks
  };
  struct [[gnu::packed]] DisplayLight {
    s32 lux;  // with 16 bits of fraction
    u64 time;
  };

  void systemReady(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  void handleMessage(HMX_command& command) override;
  void endpointNotificationCallback(HMXEndpoint& from, EndpointEvent event, HostPower power) override;

 private:
  IoStatus correct(Bytes data, Writer& out);
  IoStatus take_display_light(Bytes data);
  IoStatus take_curves(Bytes data);
  static void take_light(void* self, const HMX_report& report);
  void tell_display(Bytes reading);

  HMXEndpoint* display_ = nullptr;
  u32 is_enabled_ = 0;
  bool tells_next_ = false;
  std::array<BrightnessCurve, 3> curves_{{{}, kUsualCurve, {}}};  // the second one counts
  float last_level_ = 0;
  _ksq_lock lock_;  // guards the display's light
  WindowAverage<1, 120> display_light_;
};

extern LightCrosstalk light_crosstalk;
