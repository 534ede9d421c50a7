// The service of the built-in panel. It exists while the panel has power. The first service immediately starts the
// link, to find out whether there is a panel; when the host starts the link later, it is already running. If the panel
// does not respond, it counts as absent until this image is restarted.
#pragma once
#include <optional>

#include "display/av/service/service.h"
#include "display/mipi/device.h"
#include "display/panel/panel.h"

class VelkoPYXMIPIPanel : public PYXAVService {
  KIT_CLASS(VelkoPYXMIPIPanel, PYXAVService);

 public:
  void stop(ZLKService* provider) override;

  IoStatus prepareLink(LinkRecord* link, u32 direction, u32 options) override;
  IoStatus startLink(LinkRecord* link, u32 direction, u32 options) override;
  IoStatus stopLink(LinkRecord* link, u32 direction, u32 options) override;
  IoStatus completeLink(LinkRecord*, u32, u32) override { return IoStatus::ok; }
  IoStatus getLinkData(u32 kind, LinkRecord& link, u32 direction) override;
  bool isLinkEnabled(u32 kind, u32 direction) const override;
  u32 getVideoModeIndex() const;
  IoStatus setPower(bool) override { return IoStatus::ok; }  // done by the power controller

  bool supportsPSR() const override { return panel_->supportsPSR(); }
  IoStatus enterPSR() override;
  IoStatus exitPSR() override;
  IoStatus setHIFAEnabled(bool enable) override;
  IoStatus setVSHValue(u32 value) override;
  IoStatus sramUpdate(const void* window) override;
  IoStatus enableBrightnessControl(bool enable) override;
  IoStatus setBrightnessLevel(u32 level) override;  // executed later, in the order of the calls
  IoStatus enableSWMPR(bool enable) override;
  IoStatus setScreenVirtualTemperature(u32 temperature) override;  // signed, with 16 fractional bits

  // Returns the data rates ("aggressors") that can be selected for the link, in one table for each video mode. Returns
  // null if the link has a fixed rate.
  Ref<ZLKArray> getAggressorTables() const { return rates_; }
  IoStatus selectSACAggressor(u32 table, u32 row);

 protected:
  bool handleStart(ZLKService* provider) override;
  bool handleAddInterfaces() override;
  // Called on the thread for the panel's commands. This panel does not need the temperature.
  virtual IoStatus sendTemperature(s32) { return IoStatus::unsupported; }

 private:
  static constexpr s32 kNoTemperature = 300 << 16;

  PYXMIPIDevice& mipi_device() const { return static_cast<PYXMIPIDevice&>(device()); }
  void publish_panel_delays();
  bool wake_panel_early();
  bool requests_low_power(const LinkRecord* link) const;
  IoStatus start_link_gated(const LinkRecord* link);
  IoStatus stop_link_gated();
  IoStatus exit_self_refresh_gated();
  template <typename Action>
  IoStatus run_if_link_enabled(Action action);

  bool createMIPISACAggressorTables();
  IoStatus set_rate_table();
  void setAgileLinkRateTable(Ref<VelkoPYXMIPISACAggressorTable> table) {
    mipi_device().setAggressorTable(std::move(table));
  }
  void restore_selected_rate();
  void applyAggressorRow();

  std::optional<Panel> panel_;
  Ref<ZLKWorkloop> command_thread_;
  Ref<ZLKAsyncEventSource> commands_;
  PanelLink::Mode mode_ = PanelLink::kNormal;
  s32 temperature_ = kNoTemperature;

  Ref<ZLKArray> rates_;
  Ref<PYXAVAsyncEventSource> rate_changes_;
  struct RateSelection {
    u32 applied, requested;  // row numbers; if equal to the table's number of rows, no row was selected
  };
  std::vector<RateSelection> rate_selections_;  // one for each table of rates; protected by the gate
};

class VelkoPYXMIPITorvin final : public VelkoPYXMIPIPanel {
  KIT_CLASS(VelkoPYXMIPITorvin, VelkoPYXMIPIPanel);
};
