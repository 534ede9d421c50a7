// The host's commands for the link that carries sound.
#pragma once
#include "display/av/host/ep_client.h"

class PYXAVAudioInterface;

class PYXAVAudioInterfaceEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXAVAudioInterfaceEPClient, PYXAVEPClient);

 public:
  explicit PYXAVAudioInterfaceEPClient(PYXAVAudioInterface& interface);
  void willTerminate(ZLKService* provider) override;  // tells a host that uses it
};
