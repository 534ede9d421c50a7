// Common part of the drivers for the compasses HSCDTD602A and TLD3170TE00. The chip collects frames in its FIFO. Each
// frame is checked, corrected for disturbances inside the watch, and passed to the Compass, which applies the host's
// calibration.
#pragma once
#include "hub/buses/periodic_interrupt.h"
#include "hub/sensors/base/port_sensor.h"
#include "hub/sensors/compass/correction.h"
#include "hub/sensors/compass/registers.h"
#include "hub/sensors/kinds/compass.h"

class Magnetometer : public SensorWithRegisterPort<Compass, u8> {
 public:
  IoStatus probe(u32& score) override;
  IoStatus start(RunLoop& main) override;
  void systemReady(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus configureRate(u32 interval, u32 latency, u32 mode, u32 secondary_interval) override;
  IoStatus setActive(bool on) override;
  u32 noiseAmplitude(u32 level) override;
  IoStatus readRegisters(u32 address, std::span<std::byte> out) override {
    return frames_.read_registers(port_, address, out);
  }
  IoStatus readChipInterval(u32& interval) override;
  IoStatus readChipState(Writer& out) override;
  Axes postProcess(const Axes& values) override;

  bool drainFifo();
  void updateWatermark(u32 interval, u32 latency);

  enum Property : u32 {
    kReservedZeros = 31,
    kAlwaysOne = 211,
    kChargerVersion = 212,
    kChargerCurrent = 213,
    kChargerCoefficients = 214,
    // Always 1 for a TLD3170, although its resolution and range are those of a fine HSCDTD602A. The calibration
    // therefore assumes twice this range, and is kept after a field that was too strong for the chip.
    kHasCoarseResolution = 216,
    kElectricCurrentCoefficients = 217,
    kElectricCurrent = 218,
    // This property and the next three: the host's correction, which kHostCorrectionIsLocked protects.
    kCorrectionMatrixFromHostEnabled = 219,
    kHostChargerOn = 220,
    kCorrectionMatrixFromHost = 221,
    kChargerCoefficientsFromHost = 222,
    kHostCorrectionIsLocked = 223,
    kTemperatureCorrection = 224,  // how samples are corrected for the temperature in kTemperatureFromHost
    kTemperatureFromHost = 225,    // the temperature that the host has measured
    kChipTemperatureCorrection = 226,  // how samples are corrected for the temperature that the chip measures
    kOffsetFromHost = 227,
    kBatteryCurrent = 229,
  };

 protected:
  struct Model {
    const char *name, *vendor, *product, *version;
    u8 identity, other_identity;
    u32 fifo;              // register address
    u32 status;            // number of status bytes that the chip returns before the frames
    s32 temperature_step;  // degrees per count of the chip's temperature, with 16 fractional bits
    s32 temperature_at_0;
    bool logs_tag;  // whether the log line of the probe contains the service's tag
  };
  struct Counters {
    u64 wrong_rates, invalid, jumps, longest_jump, reserved, spikes, saturated;
  };

  constexpr Magnetometer(HMXRegisterPort& port, const Model& model)
      : SensorWithRegisterPort(port, controller_), model_(model) {}
  ~Magnetometer() = default;

  // The following functions are implemented for each chip.
  virtual IoStatus wake() = 0;
  virtual IoStatus write_settings() = 0;  // writes the settings that never change
  virtual IoStatus write_control() { return write(compass::kControl, control_.word); }
  virtual void stop_fifo() = 0;  // must be called before the watermark is changed
  virtual void on_mode_changed(u32 /*interval*/) {}
  virtual MagneticField correct(MagneticField field, s16 temperature) = 0;
  virtual void prepare_field_correction() {}
  virtual void on_bad_frame() { ignore(HMX_failure(IoStatus::error)); }
  virtual void on_good_frame() {}
  virtual MagneticField default_coefficients_for_positive_current() const { return {}; }

  u32 fifo_control_value() const { return (watermark_ & compass::kWatermarkMask) | compass::kFifoOnBit; }
  void report_counter(const char* name, u64& counter);
  void discard_previous_sample() { has_last_ = false; }
  void discard_samples_for(u32 duration) { discard_until(HMX_get_time() + duration); }
  s32 temperature_of(const compass::Frame& frame) const;

  const Model& model_;
  compass::Control control_;  // last value written to the control register
  u8 expected_rate_ = 0;
  u8 watermark_ = 4;
  u8 identity_ = 0, revision_ = 0;
  float sensitivity_ = 0;  // microtesla per count
  bool has_coarse_steps_ = false;
  FieldMatrix cross_axis_ = kIdentityMatrix;
  ChargerCorrection charger_;
  ElectricCurrentCorrection current_;
  TemperatureCorrection host_temperature_, chip_temperature_;
  Counters counters_{};

 private:
  enum class FrameContent { good, empty, bad };
  struct HostCorrection {
    bool is_locked = false, has_charger = false, has_matrix = false;
    Axes charger{};
    Matrix3 matrix = diagonal(1 << 16);
  };
  struct [[gnu::packed]] Diagnostics;

  IoStatus identify();
  void arm_fifo_reads();
  void start_fifo(u32 watermark);
  void restart();
  void update_frames_per_interrupt();
  void process_frame(const compass::Frame& frame, u64 time);
  FrameContent classify_frame(const compass::Frame& frame);
  bool is_spike(const MagneticField& field, s32 temperature);
  MagneticField scale_field(const compass::Frame& frame) const;
  Diagnostics diagnose(const compass::Frame& frame);
  IoStatus set_electric_current_coefficients(Bytes data);
  IoStatus set_host_correction(u32 key, Bytes data);

  static constexpr u32 kMaxSamples = 1, kRingCapacity = 32;

  ControllerWithClientStorage<SensorController, 8> controller_{*this};
  HostCorrection host_;
  MagneticField last_{};  // last valid sample, for the detection of jumps
  s32 last_temperature_ = 0;
  bool has_last_ = false;
  u16 fifo_status_ = 0;
  IOPeriodicIntr frames_;
  HMXSequenceItem read_fifo_[2]{};
};
