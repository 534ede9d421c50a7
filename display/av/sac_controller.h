// Lets the host choose among the rates of a link, so that it disturbs no radio: the host hears which there are, once it
// has started, and says which one to take. What that means for a display, its own class knows.
#pragma once
#include "display/av/base/log.h"
#include "display/av/base/names.h"
#include "display/av/host/ep_client.h"

class PYXAVService;

class PYXAVRemoteSACController : public ZLKService, public PYXAVDelegate {
  KIT_CLASS(PYXAVRemoteSACController, ZLKService);

 public:
  bool start(ZLKService* provider) override;
  void willTerminate(ZLKService* provider) override;

  virtual IoStatus selectSACAggressorIndex(u32 table, u32 row) = 0;
  virtual void handleBootComplete() { ++hosts_; }  // the host has started
  bool isBootComplete() const { return hosts_ != 0; }
  virtual void host_is_connected() {}  // perhaps again; its thread must not wait

  u32 getLocation() const override { return kAvEmbedded; }
  virtual u32 getSACUnit() const { return 0; }  // by which the host tells several apart

 protected:
  // On whatever thread a display comes or goes.
  virtual void handleAVServicePublished(PYXAVService& service) = 0;
  virtual void handleAVServiceTerminated(PYXAVService& service) = 0;

  // Waits for the host's answer.
  IoStatus sendAgilityTable(u32 table, u32 count, const u64* aggressors, const u32* noise_widths);

  u32 hosts() const { return hosts_; }  // that have started, one after the other

  AVLogSettings log_;

 private:
  Ref<PYXAVEPClient> client_;
  Ref<ZLKServiceNotification> published_, terminated_;
  u32 hosts_ = 0;  // belongs to the gate
};
