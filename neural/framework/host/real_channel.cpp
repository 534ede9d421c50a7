#include "neural/framework/host/real_channel.h"

#include "neural/framework/platform/platform_isr_manager.h"

CRealChannel::CRealChannel(const char* name, CObject* parent, int priority, u32 doorbell,
                           std::span<const ChannelPlan> channels)
    : CChannelManager(name, parent, channels.size()), doorbell_(doorbell) {
  for (u64 i = 0; i < channels.size(); ++i) Init(i, channels[i]);
  Spawn(priority, static_cast<int>(CPlatformISRManager::kFirstDoorbell + doorbell));
  Start();
}

CRealChannel::~CRealChannel() { close(); }

void CRealChannel::DoorBellRing() { CPlatformIPIManager::instance->Set(doorbell_); }
void CRealChannel::SignalManage() { CPlatformIPIManager::instance->Clear(doorbell_); }
