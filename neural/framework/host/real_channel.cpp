#include "neural/framework/host/real_channel.h"

#include "neural/framework/platform/platform_isr_manager.h"

CRealChannel::CRealChannel(const char* name, CObject* parent, int priority, u32 doorbell,
                           std::span<const ChannelParameters> channels)
    : CChannelManager(name, parent, channels.size()), doorbell_(doorbell) {
  DoorBellSet(DoorBellRingThrottled);
  for (u64 i = 0; i < channels.size(); ++i) Init(i, channels[i]);
  Spawn(priority, static_cast<int>(CPlatformISRManager::kFirstDoorbell + doorbell));
  Start();
}

CRealChannel::~CRealChannel() { close(); }

void CRealChannel::DoorBellRing(CChannelManager& channels) {
  CPlatformIPIManager::instance->Set(static_cast<CRealChannel&>(channels).doorbell_);
}
void CRealChannel::DoorBellRingThrottled(CChannelManager& channels) {
  auto& self = static_cast<CRealChannel&>(channels);
  if (self.min_doorbell_interval())
    ++self.pending_;
  else
    DoorBellRing(channels);
}
void CRealChannel::DoorBellCoalesce() {
  if (pending_.exchange(0)) DoorBellRing(*this);
}
void CRealChannel::SignalManage() { CPlatformIPIManager::instance->Clear(doorbell_); }
