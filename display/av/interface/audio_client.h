// The host's commands for the link that carries sound.
#pragma once
#include "display/av/host/ep_client.h"

class PYXAVAudioInterface;

class PYXAVAudioInterfaceEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXAVAudioInterfaceEPClient, PYXAVEPClient);

 public:
  explicit PYXAVAudioInterfaceEPClient(PYXAVAudioInterface& interface);
  void message(u32 type, u64 argument, ZLKService& sender) override;  // a host that uses it hears of its end
};
