// Sources of the temperatures for "temp-service". Sixteen values of a source are sent together.
#pragma once
#include "hub/framework/board/smc_setting.h"
#include "hub/framework/run_loops/run_loop.h"
#include "hub/framework/services/reports.h"
#include "hub/sensors/samples.h"

class TemperatureStream {
 public:
  enum Mode : u8 { kSlow = 0, kFast = 1, kModeCount };

  virtual void init(RunLoop&) {}
  virtual IoStatus probe() = 0;  // returns ok if the source is available
  virtual void enable(bool on, u8 mode) = 0;

  ServiceRecord* service = nullptr;  // the service that publishes the batches

 protected:
  constexpr explicit TemperatureStream(u8 report) : report_(report) {}
  ~TemperatureStream() = default;

  static u32 interval_of(u8 mode) { return mode == kFast ? 1'000'000 : 5'000'000; }
  void add(u64 time, u32 value, bool is_error = false);  // `time` in ticks
  void flush();                                          // sends the values that have been collected so far

  u8 mode_ = kSlow;

 private:
  const u8 report_;
  u16 batches_ = 0;
  HMX_temperature_batch batch_{};
};

class ChipTemperatureStream final : public TemperatureStream {
 public:
  constexpr ChipTemperatureStream(u8 report, const char* source) : TemperatureStream(report), name_(source) {}

  IoStatus probe() override;
  void enable(bool on, u8 mode) override;

 private:
  static void on_sample(void* self, const HMX_report& report);

  const char* const name_;
  ServiceRecord* source_ = nullptr;
};

// Temperature stream whose values are read from the system management controller.
class SmcValueStream final : public TemperatureStream {
 public:
  constexpr explicit SmcValueStream(u8 report) : TemperatureStream(report) {}

  void init(RunLoop& run_loop) override;
  IoStatus probe() override;
  void enable(bool on, u8 mode) override;

 private:
  void request_value();
  static void on_value(void* self, IoStatus status, const void* data, u64 length);

  SMCSetting measures_{'BMST', sizeof(u8)};
  TimerRunLoopEventSource timer_{};
  bool is_on_ = false;
};
