// Driver of the inertial sensor BMI262 and its variant BMI282. If this chip is present, it is used for "accel" and
// "gyro" even if there are other inertial sensors.
#pragma once
#include "hub/sensors/inertial/bmi262/registers.h"
#include "hub/sensors/inertial/fifo_imu.h"

// Model of the detected chip, on which the accelerometer's ranges depend.
struct Bmi262Model {
  ImuModel own_model;
};

class Bmi262 final : private Bmi262Model, public FifoImu {
 public:
  constexpr Bmi262(const ImuModel& model, HMXRegisterPort& port, ImuAccelPart& accelerometer,
                   ImuGyroPart& gyroscope)
      : Bmi262Model{model}, FifoImu(own_model, port, accelerometer, gyroscope, kInitialTimeBase) {}

  IoStatus probe(u32& score) override;
  IoStatus start(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;

  IoStatus readIdentity() override;
  IoStatus configureRates(u32 part, u32 interval, u32 latency, u32 mode, u32 secondary_interval) override;
  IoStatus setPartEnabled(u32 part, bool on) override;
  IoStatus getInterval(u32, u32&) override { return IoStatus::unsupported; }
  IoStatus readChipState(u32 part, Writer& out) override;
  u32 scaleSample(u32 part, u32 counts) override;
  void printStatus(u32 section, TaggedWriter& out) override;

 private:
  static constexpr TimeBase::ClockDurations kInitialTimeBase{5000, 5000, 5000, 200};

  const char* name() const { return chip_ == bmi262::kBmi282ChipId ? "BMI282" : "BMI262"; }
  ChipSettings accelerometer_ranges() const;
  IoStatus boot();
  IoStatus setUpParts(u32 full_scale);

  u32 period() const override;
  void set_power_bits(ImuPower& power, u32 parts) const override;
  bool accepts_time_base(const TimeBase::ClockDurations& values) const override;
  void on_time_base_changed() override;
  // Notifies the sensor's clients of its intervals. Compared with other chips, the two are exchanged: the report
  // interval is that of the chip's samples, and the sample interval is that of the samples that this sensor delivers.
  void notify_clients_of_sample_intervals(InertialSensor& sensor, u32 divisor) const override {
    sensor.notifyStateChange(base_interval_, divisor * base_interval_, sensor_state_for_divisor(divisor));
  }
  Entry decode(Bytes entry) const override;
  void deliver_entry(const Entry& entry, u64 time, bool is_last) override;
  void notify_sample_time(const DrainedBatch& drained) override;

  IoStatus set_test_intervals(Reader requests);
  void report_counters();

  u8 manufacturer_ = 0, chip_ = 0, revision_ = 0;
  u64 surprising_rates_ = 0, invalid_entries_ = 0;
  alignas(64) std::array<std::byte, 2624> program_{};
  alignas(64) std::array<std::byte, 5184> results_{};
};
