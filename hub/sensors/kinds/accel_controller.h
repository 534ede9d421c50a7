// Delivers the accelerometer's samples in two forms: unfiltered to services, and filtered to clients that request a low
// rate. The chip runs at least at the rate that the filter needs.
#pragma once
#include "hub/sensors/base/controller.h"
#include "hub/sensors/iir_filter.h"

class AccelController : public SensorController {
 public:
  static constexpr u32 kFilterSelection =
      0x1000'0005;  // property; 0: steep filter, other values: gentle filter
  enum Filters : u8 { kFixedFilter, kSelectableFilters };

  constexpr AccelController(FervonSensor& sensor, std::span<SensorClient> clients, Filters filters)
      : SensorController(sensor, clients,
                         filters == kFixedFilter ? kFilterSupported | kDeliversOnlyWhenDue
                                                 : kFilterSupported | kLimitsInterval | kDeliversOnlyWhenDue),
        can_choose_(filters == kSelectableFilters),
        is_steep_(can_choose_) {}

  void init() override { select_filter(is_steep_); }
  IoStatus setProperty(u32 key, Bytes data) override;
  IoStatus getProperty(u32 key, Writer& out) override;
  u32 requestedInterval() override;
  void on_interval_changed(u32 interval) override;  // uses the filter only if the chip's rate is high enough
  bool isDue(u64, bool) override { return true; }
  bool can_skip_sample(u64 time, const std::array<s32, 3>& values) override;
  void deliverReport(const SensorReport& report, bool force, u32 flags) override;

 private:
  void select_filter(bool steep);
  bool filter(HMX_motion_sample& sample, u64 time);  // returns false until the filter has settled

  const bool can_choose_;
  bool is_steep_;
  IIRFilter filter_;
  u64 filter_start_ = 0;  // earlier samples are not filtered, because the chip's rate may have been lower
};

// Controller of a gyroscope that shares a chip with an accelerometer whose controller is an AccelController.
class ImuGyroController : public SensorController {
 public:
  constexpr ImuGyroController(FervonSensor& sensor, std::span<SensorClient> clients, u32 secondary_interval,
                              u32 max_interval)
      : SensorController(sensor, clients, kLimitsInterval | kDeliversOnlyWhenDue),
        secondary_interval_(secondary_interval),
        max_interval_(max_interval) {}

  u32 secondaryInterval() override { return secondary_interval_; }
  u32 requestedInterval() override;
  u32 modeRequest() override { return 1; }

 private:
  const u32 secondary_interval_, max_interval_;
};
