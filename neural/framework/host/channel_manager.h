// The channels that share a doorbell. Its task calls back those who have registered when there is a message for them.
#pragma once
#include <optional>

#include "neural/framework/host/channel.h"
#include "neural/framework/host/channel_table.h"
#include "neural/framework/tasks/signalled_task.h"

class CChannelManager : public CObject, SignalledTask {
 public:
  using Callback = void (*)(void* argument);  // by the manager's task; takes all messages that there are

  CChannelManager(const char* name, CObject* parent, u64 channels);
  ~CChannelManager() override;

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
  void close();                     // first in the destructor of whoever overrides the next one
  virtual void DoorBellRing() = 0;  // the host's
  virtual void SignalManage() = 0;  // acknowledges ours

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
  void signalled(_ksq_semaphore*) override;
  void call_back(const Entry& entry) const;

  const u64 count_;
  const std::unique_ptr<Entry[]> entries_;
  int interrupt_ = -1;
  u32 handler_ = 0;
  const Pooled<CSemaphorePool> rung_;
};
