// Lets the host select the rate of a link, so that the link does not disturb the radios. When the host has started, it
// receives a table of the possible rates and selects one. The classes for specific displays apply the selection.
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
  virtual void handleBootComplete() { ++host_start_count_; }  // called when the host has started
  bool isBootComplete() const { return host_start_count_ != 0; }
  // Called each time the host opens its session with this controller; the calling thread must not wait.
  virtual void on_host_connected() {}

  u32 getLocation() const override { return kAvEmbedded; }
  virtual u32 getSACUnit() const { return 0; }  // number by which the host distinguishes several controllers

 protected:
  // Called when the service of a display appears or disappears, on the thread that causes this.
  virtual void handleAVServicePublished(PYXAVService& service) = 0;
  virtual void handleAVServiceTerminated(PYXAVService& service) = 0;

  // Sends a table of the link's possible data rates to the host, and returns the host's answer. For each rate, the host
  // receives the frequency at which the link disturbs radios (`aggressors`) and the width of this noise, in Hz.
  IoStatus sendAgilityTable(u32 table, u32 count, const u64* aggressors, const u32* noise_widths);

  u32 host_start_count() const { return host_start_count_; }  // how often the host has started

  AVLogSettings log_;

 private:
  Ref<PYXAVEPClient> client_;
  Ref<ZLKServiceNotification> published_, terminated_;
  u32 host_start_count_ = 0;  // how often the host has started; protected by the gate
};
