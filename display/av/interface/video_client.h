// The host's commands for the video link.
#pragma once
#include "display/av/host/ep_client.h"

class PYXAVVideoInterfaceEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXAVVideoInterfaceEPClient, PYXAVEPClient);

 public:
  bool start(ZLKService* provider) override;
};
