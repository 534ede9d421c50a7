// Common part of the drivers for chips with an accelerometer, a gyroscope and a shared FIFO. Each sensor has a
// requested interval and latency; the chip runs at the faster rate, may decimate the samples of the other sensor, and
// collects as many samples as the latency allows.
//
//   interrupt pin -> frame with its time -> drain -> decode each entry -> deliver it to the active sensors
//
// An ImuModel describes the registers and their codes. A driver adds the start of its chip, the format of an entry, and
// the rule for selecting the rates. A chip whose FIFO and power registers have other fields than those in
// fifo_registers.h needs its own HMXImuDriver.
#pragma once
#include "hub/sensors/inertial/fifo_reader.h"
#include "hub/sensors/inertial/fifo_registers.h"
#include "hub/sensors/inertial/register_shadow.h"
#include "hub/sensors/inertial/time_base.h"
#include "hub/sensors/kinds/imu_parts.h"

struct ImuModel {
  struct Setting {  // some bits of a register, and the meaning of their values
    u32 number = 0, mask = 0;
    ChipSettings codes = {};  // empty: the chip has no such setting
  };
  struct SensorSettings {
    Setting range, filter, mode;
  };

  FifoReader::Layout fifo;
  u32 register_size;                 // in bytes
  u32 watermark, power, decimation;  // register addresses
  u32 data_interrupt = 0;            // address of the interrupt register; 0: the chip has none
  // Up to 8 registers that the driver writes, in the order in which they are restored after a power loss.
  std::span<const u16> shadowed;
  std::span<const u16> dumped;  // registers that the host reads for diagnosis
  ChipSettings intervals;
  std::span<const u32> rates;  // in hertz, indexed by the code in each entry; unknown codes count as code 0
  ChipSettings divisors;
  SensorSettings parts[HMXImuDriver::kPartCount];
};

constexpr Axes widen_axes(const std::array<s16, 3>& axes) { return {axes[0], axes[1], axes[2]}; }

class FifoImu : public HMXImuDriver {
 public:
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus setSuspended(bool on) override;

  IoStatus setPartEnabled(u32 part, bool on) override;
  IoStatus setDataInterrupt(u32 part, bool on) override;
  IoStatus restoreRegisters(u32 part, bool on) override;
  IoStatus getInterval(u32 part, u32& interval) override;
  IoStatus readChipState(u32 part, Writer& out) override;
  u32 scaleSample(u32 part, u32 counts) override;
  IoStatus setRange(u32 part, u32 range) override;
  IoStatus getRange(u32 part, u32& range) override { return get(model_.parts[part].range, range); }
  IoStatus rangeTable(u32 part, Writer& out) override { return reply(model_.parts[part].range, out); }
  IoStatus setFilter(u32 part, u32 filter) override { return set(part, model_.parts[part].filter, filter); }
  IoStatus getFilter(u32 part, u32& filter) override { return get(model_.parts[part].filter, filter); }
  IoStatus filterTable(u32 part, Writer& out) override { return reply(model_.parts[part].filter, out); }
  IoStatus setMode(u32 part, u32 mode) override { return set(part, model_.parts[part].mode, mode); }
  IoStatus getMode(u32 part, u32& mode) override { return get(model_.parts[part].mode, mode); }
  IoStatus runSelfTest(u32, SensorTestMode, u32, Bytes) override { return IoStatus::unsupported; }
  bool canChangeOperatingMode(u32, u32) override { return true; }
  RegisterList registerDumpList() override { return {model_.dumped, model_.register_size}; }
  IoStatus readRegister(u32 number, std::span<std::byte> buffer) override;
  IoStatus writeRegister(u32 number, Bytes data) override;

 protected:
  enum Feature : u32 { kChangeableSettings = 0, kChangeableRates = 1 };
  struct Entry {
    struct Sample {
      bool is_valid;
      Axes counts;
    };
    bool is_padding = false;
    bool is_doubtful = false;
    bool has_temperature = false;
    s16 temperature = 0;
    u32 rate = 0;  // the chip's code for the sample rate
    std::array<Sample, kPartCount> samples{};
  };
  template <typename Header, typename RawFifoEntry>
  static Entry decode_entry(const Header& header, const RawFifoEntry& raw) {
    return {.has_temperature = header.temperature != 0,
            .temperature = raw.temperature,
            .rate = header.rate,
            .samples = {{{header.acceleration != 0, widen_axes(raw.acceleration)},
                         {header.rotation != 0, widen_axes(raw.rotation)}}}};
  }
  struct CombinedRequests {  // 0: no client has requested a value
    u32 interval, secondary, latency;
  };

  constexpr FifoImu(const ImuModel& model, HMXRegisterPort& port, ImuAccelPart& accelerometer,
                    ImuGyroPart& gyroscope, const TimeBase::ClockDurations& time_base)
      : model_(model),
        port_(port),
        accelerometer_(accelerometer),
        gyroscope_(gyroscope),
        registers_(port, model.register_size, model.shadowed),
        fifo_(model.fifo),
        time_base_(time_base) {}
  ~FifoImu() = default;

  // The following functions are implemented for each chip.
  virtual Entry decode(Bytes entry) const = 0;
  virtual void deliver_entry(const Entry& entry, u64 time, bool is_last) = 0;
  virtual IoStatus write_fixed_settings() { return IoStatus::ok; }  // writes the settings that never change
  virtual void set_power_bits(ImuPower& power, u32 parts) const;
  // Returns the interval between two entries of the FIFO, from which the watermark is calculated.
  virtual u32 fifo_entry_interval() const { return base_interval_; }
  virtual bool accepts_time_base(const TimeBase::ClockDurations& values) const {
    return values.a && values.percentage;
  }
  virtual void on_time_base_changed();
  // Notifies a part's clients of its report interval and sample interval.
  virtual void notify_clients_of_sample_intervals(InertialSensor& sensor, u32 divisor) const {
    sensor.notifyStateChange(divisor * base_interval_, base_interval_, sensor_state_for_divisor(divisor));
  }
  static HMX_sensor_state sensor_state_for_divisor(u32 divisor) {
    return divisor == 1 ? kSingleSamples : kBatches;
  }

  InertialSensor& sensor(u32 part) {
    return part == kGyroscope ? static_cast<InertialSensor&>(gyroscope_) : accelerometer_;
  }
  bool is_part_enabled(u32 part) const { return enabled_ >> part & 1; }
  bool is_part_powered(u32 part) const { return powered_ >> part & 1; }
  template <typename Use>
  void for_each_enabled_part(Use use) {
    for (u32 part = 0; part < kPartCount; ++part)
      if (is_part_enabled(part)) use(sensor(part), part);
  }

  void detach_sensor_parts();  // called if the chip is missing or damaged
  void attach_fifo(RunLoop& run_loop, std::span<std::byte> program, std::span<std::byte> results);
  IoStatus switchPart(u32 part, bool on);

  // The following functions are the steps of `configureRates`.
  template <typename SecondaryCounts>
  CombinedRequests combined_requests(SecondaryCounts counts) {
    CombinedRequests all{};
    for (u32 part = 0; part < kPartCount; ++part) {
      const SensorRates& rates = sensor(part).rates;
      all.interval = min_nonzero(all.interval, rates.requested);
      all.latency = min_nonzero(all.latency, rates.latency);
      if (counts(sensor(part))) all.secondary = min_nonzero(all.secondary, rates.secondary);
    }
    return all;
  }
  // Calculates the intervals of all sample rates from the measured period of the chip's clock.
  void update_sample_intervals();
  virtual u32 period() const { return time_base_.values.a; }  // period of the clock in use
  u32 divisor(u32 interval) const;
  // `code` selects the chip's rate; the sensors' rates follow from their divisors.
  IoStatus apply_sample_rates(u32 code, u32 latency);

  IoStatus stop_fifo();
  IoStatus start_fifo();
  IoStatus restart_fifo();
  void restart_fifo_reading();  // restarts the FIFO, so that a new watermark takes effect
  bool apply_watermark();       // returns whether there was a new watermark
  void notify_batch_period();

  struct DrainedBatch {
    u64 first_frame = 0;  // time of the first read frame; 0: no frame was waiting
    u64 next = 0;         // time at which the sample after the last read one is due
  };
  virtual void notify_sample_time(const DrainedBatch& drained);

  const ImuModel& model_;
  HMXRegisterPort& port_;
  ImuAccelPart& accelerometer_;
  ImuGyroPart& gyroscope_;
  RegisterShadow registers_;
  FifoReader fifo_;
  TimeBase time_base_;

  // These masks have a bit for each part of the chip (accelerometer, gyroscope).
  u32 enabled_ = 0;
  u32 powered_ = 0;  // parts with power; changes later than `enabled_` if the chip needs time to switch
  std::array<u32, kPartCount> divisors_{1, 1};
  u32 fifo_divisor_ = 1;
  u32 interrupt_users_ = 0;
  u32 base_interval_ = 0;
  std::array<u32, 8> intervals_{};  // intervals of the sample rates, indexed by the rate code in a FIFO entry
  u32 temperature_ = 0;             // in degrees with 16 fractional bits
  bool notifies_batch_period_ = false;
  bool has_lost_registers_ = false;

 private:
  bool has_lost_settings();
  IoStatus set_powered_parts(u32 parts);
  IoStatus write_sample_rates(u32 code);
  IoStatus update_fifo_settings(u32 latency);
  void notify_sensors();
  bool drainFifo();
  void recover_silent_chip();
  DrainedBatch drain();  // reads all waiting frames
  Entry read_entry(u32 index) const;
  u64 step(const Entry& entry) const { return u64{fifo_divisor_} * intervals_[entry.rate]; }
  u32 range_at(u32 part, u64 time);
  void convert_to_new_ranges(std::span<Entry> entries, u64 time);
  IoStatus set(u32 part, const ImuModel::Setting& setting, u32 value);
  IoStatus get(const ImuModel::Setting& setting, u32& value);
  static IoStatus reply(const ImuModel::Setting& setting, Writer& out);
  u32 fifo_divisor() const;

  struct RangeChange {
    u64 time = 0;
    u32 previous = 0;  // range before the change
  };
  // The latest changes of each part, newest first. Samples can wait in the FIFO during several changes.
  std::array<std::array<RangeChange, 4>, kPartCount> range_changes_{};
  u64 last_range_change_ = 0;  // of any part
};
