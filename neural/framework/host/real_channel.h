// Channels with a hardware doorbell.
#pragma once
#include <atomic>

#include "neural/framework/host/channel_manager.h"

class CRealChannel : public CChannelManager {
 public:
  CRealChannel(const char* name, CObject* parent, int priority, u32 doorbell,
               std::span<const ChannelParameters> channels);
  ~CRealChannel() override;

  static void DoorBellRing(CChannelManager& channels);           // rings at once
  static void DoorBellRingThrottled(CChannelManager& channels);  // keeps the minimum time between two rings

 private:
  void DoorBellCoalesce() override;
  void SignalManage() override;

  const u32 doorbell_;
  std::atomic<u32> pending_ = 0;  // messages since the last ring
};
