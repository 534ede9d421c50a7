// Tells the panel's compensators every second how warm it is, as its own thermometer says. Panels without one are told their
// temperature by the host.
#pragma once
#include "display/compensation/temperature_1d.h"
#include "display/compensation/temperature_2d.h"

class PanelThermometer {
 public:
  virtual std::optional<float> read() = 0;        // degrees; none: it fails
  virtual bool read_grid(TempComp2DRecord&) = 0;  // of the panel's parts
  virtual void acknowledge_grid() {}              // the last one has been used

 protected:
  ~PanelThermometer() = default;
};

// What the host measures in the device, which knows nothing of the panel's parts.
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
  static constexpr u32 kPeriod = 1'000'000;  // microseconds
  enum Mode : u32 { kOff, kWhole, kParts, kBoth };

  TemperatureFeed(GXV::PipeServices& pipe, PanelThermometer& thermometer, TemperatureCompensator1D& whole,
                  TemperatureCompensator2D& parts)
      : pipe_(pipe), thermometer_(thermometer), whole_(whole), parts_(parts) {}

  void start(Mode known);  // what the thermometer can tell
  void step();             // each second
  bool is_started() const { return known_ != kOff; }

  // A change that is too small to be seen is not told.
  GXVStatus send_temperature(std::optional<float> degrees = {});
  void send_grid();

 private:
  static constexpr float kFixed = 30;         // degrees
  static constexpr s32 kThreshold = 1 << 15;  // 16.16

  GXVStatus property_changed(GXV::RuntimeProperty id, bool is_new) override;
  void choose();

  GXV::PipeServices& pipe_;
  PanelThermometer& thermometer_;
  TemperatureCompensator1D& whole_;
  TemperatureCompensator2D& parts_;
  Mode known_ = kOff, mode_ = kOff;
  u32 calls_ = 0;  // since the last grid, which is told less often
  std::optional<s32> told_;
  std::unique_ptr<TempComp2DRecord> told_grid_;  // null: none was

  // The host may want the panel to be taken for one of the usual temperature.
  GXV::Property<GXV::RuntimeProperty::enableDefaultTemperatureCorrection> is_fixed_{pipe_.properties, false};
  std::optional<GXV::Property<GXV::RuntimeProperty::disableTempComp>> is_disabled_;
};
