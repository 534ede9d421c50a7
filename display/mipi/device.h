// The link to the built-in panel, as the panel's service uses it.
#pragma once
#include "display/av/device.h"
#include "display/mipi/controller.h"

class PYXMIPIDevice : public PYXAVDevice {
  KIT_CLASS(PYXMIPIDevice, PYXAVDevice);

 public:
  PanelLink& link() const { return mipi_controller().link(); }
  VelkoPYXMIPIPowerController& getPowerController() const { return mipi_controller().getPowerController(); }
  u32 getDisplayID() const { return mipi_controller().getDisplayID(); }
  bool supportsLPM() const { return link().supportsLPM(); }
  const DisplayTiming& getDisplayTiming(PanelLink::Mode mode) const {
    return *link().configuration().modes[mode].timing;
  }
  bool hasPixelFormatOverride() const {
    return link().configuration().modes[PanelLink::kNormal].link->overrides_pixel_format;
  }
  void setAggressorTable(Ref<VelkoPYXMIPISACAggressorTable> table) {
    mipi_controller().setAggressorTable(std::move(table));
  }
  IoStatus setPLLFreq(u32 row) { return mipi_controller().setPLLFreq(row); }

 protected:
  bool handleStart(ZLKService* provider) override;

 private:
  VelkoPYXSynopsysMIPIDSIController& mipi_controller() const {
    return static_cast<VelkoPYXSynopsysMIPIDSIController&>(getController());
  }
};
