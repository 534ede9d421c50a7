// Channels with a doorbell of the chip.
#pragma once
#include "neural/framework/host/channel_manager.h"

class CRealChannel : public CChannelManager {
 public:
  CRealChannel(const char* name, CObject* parent, int priority, u32 doorbell,
               std::span<const ChannelPlan> channels);
  ~CRealChannel() override;

 private:
  void DoorBellRing() override;
  void SignalManage() override;

  const u32 doorbell_;
};
