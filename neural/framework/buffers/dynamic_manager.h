// Takes the buffers that the host lends into the pools that they are for, and gives them back when they have been used.
#pragma once
#include <atomic>

#include "neural/framework/buffers/buffer_pool.h"
#include "neural/framework/memory/lent_memory.h"
#include "neural/framework/tasks/signalled_task.h"

class CBufferPoolDynamicManager : public CObject, SignalledTask {
 public:
  enum RecycleMode : u32 { kGivesBack, kRecyclesIfAllowed, kRecycles };

  // Of each descriptor that a message is to have, also if there is no buffer, if it describes those as empty.
  CBufferPoolDynamicManager(const char* name, CObject* parent, int priority, Channel& from_host,
                            Channel& to_host, CSharedMemory& host, u32 most_pools, bool describes_missing);

  // From any thread. Recycling is refused if the pool does not support it.
  void Register(u64 index, CBufferPoolDynamic& pool);
  void Unregister(u64 index);
  void RecycleModeSet(u64 index, RecycleMode mode);
  u64 Outstanding(u64 index) const;  // buffers that the host has lent and not got back
  CBufferPoolDynamic* PoolGet(u64 index) const;

  // The last user has released it. True: it stays with us.
  virtual bool Return(CBuffer& buffer, bool may_recycle = true);
  // A message for the host, with its buffers as they are.
  virtual void Async(std::span<CBuffer* const> buffers, u32 value) = 0;
  // The same, but the host gets it when all of them have been released.
  virtual void GiveAccessToHost(u32 pin, std::span<CBuffer* const> buffers, std::span<const u8> payload) = 0;
  void Info(Outputter out) const override;

 protected:
  void Start();  // when there is nothing more to construct
  void End();
  virtual void ProcessH2T(u64 address, u64 length, u64 argument) = 0;

  void AddBuffer(u64 index, u64 tag, std::span<const u64> addresses);
  void DeliveryReturn(u64 index, u64 tag, std::span<const u64> addresses);
  void count_returned(u64 index);
  bool BufferRefFill(zqmInterProcBuffDescr& descriptor, CBuffer* buffer) const;  // false: it needs none
  static BufferExchange* FindFirstSyncEntry(std::span<CBuffer* const> buffers);
  static void SetBufferSyncEntry(std::span<CBuffer* const> buffers, BufferExchange* exchange);
  // Waits until the host takes it; without its memory for messages it is not told.
  void send(const BufferMessage& message, u64 argument);

  u32 most_pools() const { return most_pools_; }
  std::atomic<u64> buffer_messages_ = 0;

 private:
  struct Managed {
    CBufferPoolDynamic* pool = nullptr;
    RecycleMode mode = kGivesBack;
    u64 received = 0, returned = 0;
  };
  void signalled(_ksq_semaphore* semaphore) override;
  void take_loans();
  void take_messages_back();
  BufferMessage* take_message();
  bool allows(const CBufferPoolDynamic* pool, u64 index, RecycleMode mode) const;

  const int priority_;
  Channel &from_host_, &to_host_;
  const u32 most_pools_;
  const bool describes_missing_;
  const std::unique_ptr<Managed[]> pools_;
  mutable _zqm_mutex mutex_;  // for them
  u64 changes_ = 0;           // of them

  const u32 message_count_;
  const LentMemory memory_;
  const std::unique_ptr<bool[]> is_out_;  // which of the messages the host has
  WaitingQueue<BufferMessage> free_messages_;
  const Pooled<CSemaphorePool> lent_, returned_;
};
