// Keeps a display's link away from the frequencies that others listen to: the host, which knows them, chooses among the
// rates that the link can have.
#pragma once
#include "display/av/base/names.h"
#include "display/av/host/ep_client.h"
#include "kit/services/registry.h"

class PYXAVService;
class PYXAVRemoteSACControllerEPClient;

// A rate of the link: what it disturbs, and how widely.
struct AgilityRow {
  u64 aggressor;  // hertz
  u32 noise_width;
};

class PYXAVRemoteSACController : public ZLKService, public PYXAVDelegate {
  KIT_CLASS(PYXAVRemoteSACController, ZLKService);

 public:
  ~PYXAVRemoteSACController() override;
  bool start(ZLKService* provider) override;
  void willTerminate(ZLKService* provider) override;

  virtual IoStatus selectSACAggressorIndex(u32 table, u32 row) = 0;
  virtual void handleBootComplete() = 0;  // the host is ready to be told of tables

  virtual u32 getSACUnit() const { return 0; }
  u32 getLocation() const override { return kAvEmbedded; }

 protected:
  virtual void handleAVServicePublished(PYXAVService& service) = 0;
  virtual void handleAVServiceTerminated(PYXAVService& service) = 0;

  bool isBootComplete() const;
  IoStatus sendAgilityTable(u32 table, std::span<const AgilityRow> rows);  // the host's answer

 private:
  Ref<PYXAVRemoteSACControllerEPClient> client_;
  Ref<ZLKServiceNotification> published_, terminated_;
};
