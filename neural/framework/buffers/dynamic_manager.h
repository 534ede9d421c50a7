// Distributes lent buffers of the host among their pools, and returns them to the host after use.
#pragma once
#include <atomic>

#include "neural/framework/buffers/buffer_pool.h"
#include "neural/framework/memory/host_allocations.h"
#include "neural/framework/tasks/signalled_task.h"

class CBufferPoolDynamicManager : public CObject, SignalledTask {
 public:
  enum RecycleMode : u32 { kReturnToHost, kRecycleIfAllowed, kRecycle };

  // `describes_missing`: messages contain an empty descriptor for each buffer that is null or not managed, instead of
  // omitting it.
  CBufferPoolDynamicManager(const char* name, CObject* parent, int priority, Channel& from_host,
                            Channel& to_host, CSharedMemory& host, u32 max_pools, bool describes_missing);

  // May be called from any thread. Recycling is refused if the pool does not support it.
  void Register(u64 index, CBufferPoolDynamic& pool);
  void Unregister(u64 index);
  void RecycleModeSet(u64 index, RecycleMode mode);
  CBufferPoolDynamic* PoolGet(u64 index) const;

  // Called after the last user has released the buffer. Returns true if the buffer stays in the firmware.
  virtual bool Return(CBuffer& buffer, bool may_recycle = true);
  // Sends descriptors of the buffers to the host at once, even if the buffers are still in use.
  virtual void Async(std::span<CBuffer* const> buffers, u32 value) = 0;
  // Sends the buffers to the host as soon as their users have released all of them. Does not wait for this.
  virtual void GiveAccessToHost(u32 pin, std::span<CBuffer* const> buffers, std::span<const u8> payload) = 0;
  void Info(PrintFunction out) const override;

 protected:
  void Start();  // called at the end of construction
  void End();
  virtual void ProcessH2T(u64 address, u64 length, u64 argument) = 0;

  void AddBuffer(u64 index, u64 tag, std::span<const u64> addresses);
  void DeliveryReturn(u64 index, u64 tag, std::span<const u64> addresses);
  void count_returned_buffer(u64 index);
  // Fills in the descriptor of a buffer for a message. Returns false if the message needs no descriptor for it.
  bool BufferRefFill(zqmInterProcBuffDescr& descriptor, CBuffer* buffer) const;
  static BufferExchange* FindFirstSyncEntry(std::span<CBuffer* const> buffers);
  static void SetBufferSyncEntry(std::span<CBuffer* const> buffers, BufferExchange* exchange);
  // Waits until the host accepts the message. Sends nothing if the host has not lent memory for messages.
  void send(const BufferMessage& message, u64 argument);

  u32 max_pools() const { return max_pools_; }
  std::atomic<u64> buffer_messages_ = 0;

 private:
  struct ManagedPool {
    CBufferPoolDynamic* pool = nullptr;
    RecycleMode mode = kReturnToHost;
    u64 received = 0, returned = 0;
  };
  void on_signal(_ksq_semaphore* semaphore) override;
  void receive_lent_buffers();
  void receive_returned_messages();
  BufferMessage* allocate_message();
  bool may_recycle(const CBufferPoolDynamic* pool, u64 index, RecycleMode mode) const;

  const int priority_;
  Channel &from_host_, &to_host_;
  const u32 max_pools_;
  const bool describes_missing_;
  const std::unique_ptr<ManagedPool[]> pools_;
  mutable _zqm_mutex mutex_;  // protects `pools_`
  u64 changes_ = 0;           // number of changes to `pools_`

  const u32 message_count_;
  const HostAllocation memory_;
  const std::unique_ptr<bool[]> is_at_host_;  // marks the messages that the host has
  BufferWaitQueue<BufferMessage> free_messages_;
  const PoolObject<CSemaphorePool> lent_, returned_;
};
