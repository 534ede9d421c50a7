// The built-in panel as the service at the far end of its link. It is there while the panel has power, and wakes the panel
// at once, before the host asks for it: the host's first start of the link takes over what runs already. A system whose
// panel does not wake the first time has none from then on.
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
  IoStatus setPower(bool) override { return IoStatus::ok; }  // its power controller does that

  bool supportsPSR() const override { return panel_->supportsPSR(); }
  IoStatus enterPSR() override;
  IoStatus exitPSR() override;
  IoStatus setHIFAEnabled(bool enable) override;
  IoStatus setVSHValue(u32 value) override;
  IoStatus sramUpdate(const void* window) override;
  IoStatus enableBrightnessControl(bool enable) override;
  IoStatus setBrightnessLevel(u32 level) override;  // soon, in the order of the calls
  IoStatus enableSWMPR(bool enable) override;
  IoStatus setScreenVirtualTemperature(u32 temperature) override;  // signed, 16 bits behind the point

  // The rates at which its link may run, a table for each video mode; null: there is no choice.
  Ref<ZLKArray> getAggressorTables() const { return rates_; }
  IoStatus selectSACAggressor(u32 table, u32 row);

 protected:
  bool handleStart(ZLKService* provider) override;
  bool handleAddInterfaces() override;
  // On the thread of the panel's commands. This panel does not want to hear of it.
  virtual IoStatus sendTemperature(s32) { return IoStatus::unsupported; }

 private:
  static constexpr s32 kNoTemperature = 300 << 16;

  PYXMIPIDevice& mipi() const { return static_cast<PYXMIPIDevice&>(device()); }
  void publish_delays();
  bool wake_early();
  bool wants_low_power(const LinkRecord* link) const;
  IoStatus start_gated(const LinkRecord* link);
  IoStatus stop_gated();
  template <typename Action>
  IoStatus on_live_link(Action action);

  bool createMIPISACAggressorTables();
  IoStatus choose_rates();
  void setAgileLinkRateTable(Ref<VelkoPYXMIPISACAggressorTable> table) {
    mipi().setAggressorTable(std::move(table));
  }
  void restore_rate();
  void applyAggressorRow();

  std::optional<Panel> panel_;
  Ref<ZLKWorkloop> command_thread_;
  Ref<ZLKAsyncEventSource> commands_;
  PanelLink::Mode mode_ = PanelLink::kNormal;
  s32 temperature_ = kNoTemperature;

  Ref<ZLKArray> rates_;
  Ref<PYXAVAsyncEventSource> rate_changes_;
  struct Choice {
    u32 applied, requested;  // rows; behind the last one: none yet
  };
  std::vector<Choice> choices_;  // by table; they belong to the gate
};

class VelkoPYXMIPITorvin final : public VelkoPYXMIPIPanel {
  KIT_CLASS(VelkoPYXMIPITorvin, VelkoPYXMIPIPanel);
};
