// The host's commands for a display's service.
#pragma once
#include "display/av/host/ep_client.h"

class PYXAVService;

class PYXAVServiceEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXAVServiceEPClient, PYXAVEPClient);

 public:
  explicit PYXAVServiceEPClient(PYXAVService& service);
};
