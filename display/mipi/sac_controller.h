// Stores the data rate that the host has selected for the link of the built-in panel, and applies it to each new panel
// service. A new one is created whenever the panel gets power.
#pragma once
#include "display/av/sac_controller.h"
#include "display/mipi/panel_service.h"

class VelkoPYXMIPIDisplaySACController : public PYXAVRemoteSACController {
  KIT_CLASS(VelkoPYXMIPIDisplaySACController, PYXAVRemoteSACController);

 public:
  constexpr VelkoPYXMIPIDisplaySACController() = default;

  bool start(ZLKService* provider) override;
  void stop(ZLKService* provider) override;

  IoStatus selectSACAggressorIndex(u32 table, u32 row) override;
  void handleBootComplete() override;
  void on_host_connected() override { display_changes_->signal(); }

 protected:
  void handleAVServicePublished(PYXAVService& service) override;
  void handleAVServiceTerminated(PYXAVService& service) override;

 private:
  void setDisplay(Ref<VelkoPYXMIPIPanel> display);
  void handle_display_change();
  void reselect_aggressors(VelkoPYXMIPIPanel& display);
  void send_data_rate_tables();

  Ref<PYXAVAsyncEventSource> display_changes_;
  _ksq_lock lock_;
  Ref<VelkoPYXMIPIPanel> next_display_;  // protected by `lock_`

  // The following members are protected by the workloop's gate.
  Ref<VelkoPYXMIPIPanel> display_;
  Ref<ZLKArray> tables_;  // tables of data rates; null until a panel has provided them
  struct RateSelection {
    u32 row;  // the row that the host has selected; if equal to the table's number of rows, no row was selected
    // The value of host_start_count() when the table was last sent to the host
    u32 sent_to_host = 0;
  };
  std::vector<RateSelection> rate_selections_;  // one for each table of rates
};
