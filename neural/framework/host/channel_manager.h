// Manages the channels that share a doorbell. Its task calls the registered callback of each channel that has received
// messages.
#pragma once
#include <optional>

#include "neural/framework/host/channel.h"
#include "neural/framework/host/channel_table.h"
#include "neural/framework/tasks/signalled_task.h"

class CChannelManager : public CObject, SignalledTask {
 public:
  // Called by the manager's task; must take all available messages.
  using Callback = void (*)(void* argument);
  using DoorBell = void (*)(CChannelManager& manager);  // rings the host's doorbell; called by the sender

  CChannelManager(const char* name, CObject* parent, u64 channels);
  ~CChannelManager() override;

  void DoorBellSet(DoorBell doorbell) { doorbell_ = doorbell; }
  void Init(u64 index, const ChannelParameters& plan);
  void Spawn(int priority, int interrupt);  // -1: no interrupt
  void Start();                             // enables the host's doorbell
  void Stop();
  void handle_lost_doorbell() { Signal(this); }  // as if the host had rung

  // Returns null if the channel does not exist or is already registered. The callback is called at once if there are
  // messages.
  Channel* RegisterByIndex(u64 index, Callback callback, void* argument, void* signal = nullptr);
  void Unregister(const Channel* channel);
  u64 Size(u64 index) const { return index < count_ ? entries_[index].channel->size() : 0; }
  Channel& channel(u64 index) { return *entries_[index].channel; }
  void Info(PrintFunction out) const override;

 protected:
  friend class Channel;
  void close();  // ends the calls of SignalManage(); must come first in the destructors of derived classes
  virtual void SignalManage() = 0;    // acknowledges the firmware's doorbell
  virtual void DoorBellCoalesce() {}  // rings the host's doorbell once for all messages since the last ring
  u32 min_doorbell_interval() const { return min_doorbell_interval_; }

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
  void on_signal(_ksq_semaphore* semaphore) override;
  void ring_host_doorbell() { doorbell_(*this); }
  void run_callback(const Entry& entry) const;

  const u64 count_;
  const std::unique_ptr<Entry[]> entries_;
  DoorBell doorbell_ = nullptr;
  const u32 min_doorbell_interval_ = 0;  // in microseconds; 0: rings for every message
  int interrupt_ = -1;
  u32 handler_ = 0;
  const PooledSignal doorbell_signal_;
  const PoolObject<CSemaphorePool> delayed_ring_signal_;  // signalled when a delayed doorbell is due
};
