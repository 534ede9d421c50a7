// The host's commands for the link that carries sound.
#pragma once
#include "display/av/host/ep_client.h"

class PYXAVAudioInterfaceEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXAVAudioInterfaceEPClient, PYXAVEPClient);

 public:
  bool start(ZLKService* provider) override;
  void message(u32 type, u64 argument, ZLKService& sender) override;  // a host that uses it hears of its end
};
