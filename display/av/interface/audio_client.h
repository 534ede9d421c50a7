// The host's commands for the audio link.
#pragma once
#include "display/av/host/ep_client.h"

class PYXAVAudioInterfaceEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXAVAudioInterfaceEPClient, PYXAVEPClient);

 public:
  bool start(ZLKService* provider) override;
  // Sends a report to the host when the interface is terminated.
  void message(u32 type, u64 argument, ZLKService& sender) override;
};
