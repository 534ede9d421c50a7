// Adjusts the panel's supply voltage VSH while the panel ages. The host displays a known picture and measures the
// supply. The result is compared with the calibration data from the factory. If twelve measurements agree, the voltage
// is changed by one step.
//
// The host controls the phases of a measurement by calls, which are made in the gate of the framebuffer. A measurement
// is only valid if the temperature and the brightness of the panel did not change.
#pragma once
// needs: display/vsh/cycle.cpp
#include <memory>

#include "display/blocks/colour/white_point_matrix.h"
#include "display/compensation/temperature_1d.h"
#include "display/protocol/vsh_record.h"
#include "display/vsh/calibration.h"

namespace bic_protocol {
struct Chunk;
}

namespace GXV {

// The functions of the display that the VSH processor needs.
class VshDisplayServices {
 public:
  virtual bool is_panel_ready() const = 0;
  // Returns whether the host stores a history of the panel, which includes the VSH record.
  virtual bool has_panel_history() const = 0;
  // Enables measurements of the supply voltage and of the picture's brightness (its histogram).
  virtual void enable_vsh_measurement(bool on) = 0;
  virtual void set_vsh_value(u32 value) = 0;  // sets the supply voltage of the panel

 protected:
  ~VshDisplayServices() = default;
};

class VSHProcessor final : public VshRecordOwner, CompensatorClient, PropertyOwner {
 public:
  enum Phase : u32 { kPrepare, kStart, kMeasure, kStop, kCancel };

  VSHProcessor(PipeServices& pipe, VshDisplayServices& display, WPMatrixHandler& white_point)
      : pipe_(pipe), display_(display), white_point_(white_point) {}

  void did_boot(TemperatureCompensator1D& compensator);
  void attached(TemperatureCompensator1D& compensator);

  // Functions for the calibration data from the factory.
  GXVStatus load_calibration();
  GXVStatus check_vsh_data(std::span<const u8> data);  // stores the data if they are valid
  GXVStatus set_vsh_data(const bic_protocol::Chunk& record, BlockParameters parameters);

  // Functions for the supply voltage.
  void set_vsh_value(u8 value);  // sets the voltage and resets the history to this value
  void send_vsh_value(u8 value);
  bool restore_vsh_value();  // sets the voltage that the host has stored
  void on_panel_found();     // called when a panel was found; sets the stored voltage if there is one
  VshRecord get_vsh_record() const override { return record_.is_valid() ? record_ : VshRecord{}; }
  void restore_vsh_record(const VshRecord& record) override;
  struct VshReport {
    u32 version;
    VshRecord record;
  };
  GXVStatus get_aot_record_a(VshReport& report);

  // Functions for measuring the supply voltage (cycle.cpp).
  GXVStatus set_phase_gated(u32 phase, u64 value);  // `value` is the number of the displayed picture
  // Ends a measurement that cannot be completed, because the host's driver has stopped or the panel has lost its power.
  void abort_measurement();
  GXVStatus measure_adc();
  void restore_white_point();
  bool needs_picture_level() const { return phase_ < kStop; }
  void set_average_picture_level(float level);  // NaN: the level is unknown
  void on_brightness_change(u32 nits);          // `nits` is a 16.16 number
  void temperature_changed();

 private:
  // Called when the compensation table has changed, and also by TableCompensator::attach(), so that the temperature is
  // known from the start.
  void reconfigure() override { temperature_changed(); }
  void refresh() override { temperature_changed(); }
  GXVStatus on_property_changed(RuntimeProperty id, bool is_new) override;

  bool is_measuring() const { return phase_ == kStart || phase_ == kMeasure; }
  GXVStatus enter_phase(u32 phase, u64 value);
  void prepare_measurement();
  void start();
  void stop(u64 value);
  GXVStatus cancel();
  void cancel_measurement();
  void update(float level);
  void validate_vsh_record();
  void apply_voltage(u8 value);

  PipeServices& pipe_;
  VshDisplayServices& display_;
  WPMatrixHandler& white_point_;
  const TemperatureCompensator1D* compensator_ = nullptr;
  // The initial value is not a valid voltage. It tells the host that none has been requested yet.
  static constexpr u32 kNoVoltage = 0xFFF;
  Property<RuntimeProperty::vshHistVal> requested_value_{pipe_.properties, *this, kNoVoltage};
  bool loads_at_start_ = true;

  std::unique_ptr<const VshCalibration> calibration_;
  VshRecord record_{};
  bool is_restored_ = false;

  // The state of the current measurement.
  u32 phase_ = kStop;
  u32 picture_ = 0;
  std::optional<u64> begin_, end_;  // start and end of the measurement in ticks
  u16 reading_ = 0;
  std::optional<float> level_;
  float brightness_ = 0, temperature_ = 0;  // in nits and degrees Celsius
  float temperature_sum_ = 0;
  u32 temperatures_ = 0;
  bool is_undisturbed_ = false;
  bool restores_white_ = false;
  u8 too_high_ = 0, too_low_ = 0;  // how often the calculated voltage was out of the allowed range
};

}  // namespace GXV
