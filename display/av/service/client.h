// The host's commands for the service of a display.
#pragma once
#include "display/av/host/ep_client.h"

class PYXAVServiceEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXAVServiceEPClient, PYXAVEPClient);

 public:
  bool start(ZLKService* provider) override;
};
