// Remembers which rate the host has chosen for the built-in panel's link, for every panel service that comes: the panel's
// is a new one each time that the panel gets power.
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
  void host_is_connected() override { display_changes_->signal(); }

 protected:
  void handleAVServicePublished(PYXAVService& service) override;
  void handleAVServiceTerminated(PYXAVService& service) override;

 private:
  void setDisplay(Ref<VelkoPYXMIPIPanel> display);
  void take_display();
  void choose_again(VelkoPYXMIPIPanel& display);
  void tell_host();

  Ref<PYXAVAsyncEventSource> display_changes_;
  _ksq_lock lock_;
  Ref<VelkoPYXMIPIPanel> next_display_;  // guarded by lock_

  // What follows belongs to the workloop.
  Ref<VelkoPYXMIPIPanel> display_;
  Ref<ZLKArray> tables_;  // null: no panel has had any yet
  struct Choice {
    u32 row;            // chosen by the host; behind the last one: none
    u32 told_host = 0;  // the last one that has heard of the table
  };
  std::vector<Choice> choices_;  // by table
};
