// Reads the thermometer of the panel every second and updates the compensators. For panels without a thermometer, the
// host sets the temperature.
#pragma once
#include "display/compensation/temperature_1d.h"
#include "display/compensation/temperature_2d.h"

class PanelThermometer {
 public:
  virtual std::optional<float> read() = 0;        // degrees; nothing if it fails
  virtual bool read_grid(TempComp2DRecord&) = 0;  // temperatures of the parts of the panel
  virtual void acknowledge_grid() {}              // called each time after a grid was used

 protected:
  ~PanelThermometer() = default;
};

// Asks the host for the temperature of the device that contains the panel. The temperatures of the panel's parts are
// unknown.
class DeviceThermometer final : public PanelThermometer {
 public:
  explicit DeviceThermometer(GXV::PipeServices& pipe) : pipe_(pipe) {}
  std::optional<float> read() override;
  bool read_grid(TempComp2DRecord&) override { return false; }

 private:
  GXV::PipeServices& pipe_;
};

class TemperatureFeed final : GXV::PropertyOwner {
 public:
  static constexpr u32 kPeriod = 1'000'000;  // time between two calls of `step`, in microseconds
  enum Mode : u32 { kOff, kWholePanel, kPanelParts, kWholePanelAndParts };

  TemperatureFeed(GXV::PipeServices& pipe, PanelThermometer& thermometer, TemperatureCompensator1D& whole,
                  TemperatureCompensator2D& parts)
      : pipe_(pipe), thermometer_(thermometer), whole_(whole), parts_(parts) {}

  void start(Mode measured);  // `measured`: which temperatures the thermometer measures
  void step();                // called every second
  bool is_started() const { return measured_ != kOff; }

  // Send temperatures to the compensators. Small changes are ignored.
  GXVStatus send_temperature(std::optional<float> degrees = {});
  void send_grid();

 private:
  static constexpr float kTypicalTemperature = 30;       // typical temperature in degrees, see `is_fixed_`
  static constexpr s32 kMinTemperatureChange = 1 << 15;  // smallest change that is sent, in degrees (16.16)

  GXVStatus on_property_changed(GXV::RuntimeProperty id, bool is_new) override;
  void select_mode();

  GXV::PipeServices& pipe_;
  PanelThermometer& thermometer_;
  TemperatureCompensator1D& whole_;
  TemperatureCompensator2D& parts_;
  Mode measured_ = kOff, mode_ = kOff;
  u32 calls_ = 0;  // calls of `step` since the last grid was sent; only every sixth call sends one
  std::optional<s32> last_sent_;
  std::unique_ptr<TempComp2DRecord> last_sent_grid_;  // the grid that was sent last; null: none

  // The host can request that a typical temperature is used instead.
  GXV::Property<GXV::RuntimeProperty::enableDefaultTemperatureCorrection> is_fixed_{pipe_.properties, false};
  std::optional<GXV::Property<GXV::RuntimeProperty::disableTempComp>> is_disabled_;
};
