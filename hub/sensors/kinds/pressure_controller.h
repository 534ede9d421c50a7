// Moving the wrist presses on the air in front of the pressure sensor. With coefficients from the host each sample is corrected
// by the acceleration just before it, and so waits until a later acceleration has come.
#pragma once
#include "hub/framework/circular_buffer.h"
#include "hub/sensors/base/controller.h"
#include "hub/sensors/kinds/transform.h"

struct PressureCompensation {  // as the host sends it
  u32 unused;
  Axes coefficients;
  std::array<u32, 3> unused_too;
};
static_assert(sizeof(PressureCompensation) == 28);

class PressureController : public SensorController {
 public:
  enum Property : u32 {
    kConfiguration = 0x1000'0001,  // PressureCompensation
    kIsEnabled,                    // by hand
    kExists,
    kIsWanted,
  };

  using SensorController::SensorController;

  IoStatus setProperty(u32 key, Bytes data) override;
  IoStatus getProperty(u32 key, Writer& out) override;
  u32 latency() override { return latency_of_clients(); }
  void sensorIntervalChanged(u32 interval) override;
  void outputModeChanged(u32 mode) override;
  void deliverReport(const SensorReport& report, bool force, u32 flags) override;

 private:
  struct Waiting {
    bool force;
    u32 flags;
    SensorReport report;
  };

  IoStatus configure(const PressureCompensation& configuration);
  IoStatus enable(bool on);
  bool is_wanted() const { return is_enabled_ && is_requested_ && accelerometer_; }
  void run(bool on);
  void start();
  void stop();
  bool ask_for_samples(u32 interval) const;

  static void take_acceleration(void* self, const HMX_report& report);
  void note_delay();
  bool match();
  void match_all();
  void deliver_corrected(const Waiting& pressure, const SensorReport* acceleration);

  PressureCompensation configuration_{};
  ServiceRecord* accelerometer_ = nullptr;
  bool is_requested_ = true, is_enabled_ = true, is_running_ = false;
  u32 delayed_ = 0;  // samples that found too many waiting
  CircularBuffer<SensorReport, 15> accelerations_;
  CircularBuffer<Waiting, 5> waiting_;
};
