// Channels with a doorbell of the chip.
#pragma once
#include <atomic>

#include "neural/framework/host/channel_manager.h"

class CRealChannel : public CChannelManager {
 public:
  CRealChannel(const char* name, CObject* parent, int priority, u32 doorbell,
               std::span<const ChannelPlan> channels);
  ~CRealChannel() override;

  static void DoorBellRing(CChannelManager& channels);           // at once
  static void DoorBellRingThrottled(CChannelManager& channels);  // not more often than the cadence allows

 private:
  void DoorBellCoalesce() override;
  void SignalManage() override;

  const u32 doorbell_;
  std::atomic<u32> pending_ = 0;  // messages that the host was not rung for
};
