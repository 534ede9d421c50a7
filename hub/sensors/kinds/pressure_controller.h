// Corrects the influence of movements: when the wrist moves, the air pressure at the sensor changes. With coefficients
// from the host, each pressure sample is corrected by the last acceleration before it. To be sure that this
// acceleration has arrived, the pressure sample waits for an acceleration that was measured after it.
#pragma once
#include "common/value_ring.h"
#include "hub/sensors/base/controller.h"
#include "hub/sensors/kinds/transform.h"

struct PressureCompensation {  // record that the host sends
  u32 unused;
  Axes coefficients;
  std::array<u32, 3> unused2;
};
static_assert(sizeof(PressureCompensation) == 28);

class PressureController : public SensorController {
 public:
  enum Property : u32 {
    kConfiguration = 0x1000'0001,  // value: PressureCompensation
    kIsEnabled,                    // whether the host has enabled the compensation
    kIsSupported,
    kIsActive,
  };

  using SensorController::SensorController;

  IoStatus setProperty(u32 key, Bytes data) override;
  IoStatus getProperty(u32 key, Writer& out) override;
  u32 latency() override;
  void on_max_latency_changed() override;
  void sensorIntervalChanged(u32 interval) override;
  void outputModeChanged(u32 mode) override;
  void deliverReport(const SensorReport& report, bool force, u32 flags) override;

 private:
  struct PendingSample {
    bool force;
    u32 flags;
    SensorReport report;
  };

  IoStatus configure(const PressureCompensation& configuration);
  IoStatus enable(bool on);
  bool is_active() const;
  void run(bool on);
  void start();
  void stop();
  void request_accelerations(u32 interval) const;

  static void on_acceleration(void* self, const HMX_report& report);
  bool is_sample_overdue(u64 time) const;
  void count_delayed_sample();
  bool pair_next_sample_with_acceleration();
  void pair_samples_with_accelerations();
  void deliver_compensated_sample(const PendingSample& pressure, const SensorReport* acceleration);

  PressureCompensation configuration_{};
  ServiceRecord* accelerometer_ = nullptr;
  bool is_enabled_ = true, is_running_ = false;
  u32 delayed_ = 0;  // number of pressure samples in a row that have waited in vain for an acceleration

  // The barometer and the accelerometer deliver their samples in batches. Each queue can hold a whole batch, and the
  // samples that arrive while the queue is processed.
  static constexpr u32 kMaxBatchTime = 80'000;  // in microseconds
  ValueRing<SensorReport, 31> accelerations_;
  ValueRing<PendingSample, 63> waiting_;
};
