// The channels that share a doorbell. Its task calls back those who have registered when there is a message for them.
#pragma once
#include <optional>

#include "neural/framework/host/channel.h"
#include "neural/framework/host/channel_table.h"
#include "neural/framework/tasks/signalled_task.h"

class CChannelManager : public CObject, SignalledTask {
 public:
  using Callback = void (*)(void* argument);  // by the manager's task; takes all messages that there are
  using DoorBell = void (*)(CChannelManager& manager);  // rings the host's, by whoever sends

  CChannelManager(const char* name, CObject* parent, u64 channels);
  ~CChannelManager() override;

  void DoorBellSet(DoorBell doorbell) { doorbell_ = doorbell; }
  void Init(u64 index, const ChannelPlan& plan);
  void Spawn(int priority, int interrupt);  // -1: there is none
  void Start();                             // hears the host's doorbell
  void Stop();

  // Null: there is no such channel, or it is somebody's already. Calls back at once if there is a message.
  Channel* RegisterByIndex(u64 index, Callback callback, void* argument, void* signal = nullptr);
  void Unregister(const Channel* channel);
  u64 Size(u64 index) const { return index < count_ ? entries_[index].channel->size() : 0; }
  Channel& channel(u64 index) { return *entries_[index].channel; }
  void Info(Outputter out) const override;

 protected:
  friend class Channel;
  void close();                       // first in the destructor of whoever overrides the next one
  virtual void SignalManage() = 0;    // acknowledges our doorbell
  virtual void DoorBellCoalesce() {}  // rings the host's once for all messages that it was not rung for
  u32 cadence() const { return cadence_; }

 private:
  struct Entry {
    char name[32] = {};
    ChannelDirection direction{};
    bool is_registered = false;
    std::optional<Channel> channel;
    Callback callback = nullptr;
    void* argument = nullptr;
    void* signal = nullptr;
  };
  static int Signal(void* manager);
  void signalled(_ksq_semaphore* semaphore) override;
  void ring_host() { doorbell_(*this); }
  void call_back(const Entry& entry) const;

  const u64 count_;
  const std::unique_ptr<Entry[]> entries_;
  DoorBell doorbell_ = nullptr;
  const u32 cadence_ = 0;  // microseconds between two rings; 0: every message rings
  int interrupt_ = -1;
  u32 handler_ = 0;
  const PooledSignal rung_;
  const Pooled<CSemaphorePool> due_;  // for the host's doorbell, when there is a cadence
};
