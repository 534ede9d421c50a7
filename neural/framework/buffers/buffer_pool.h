// Buffers that are free, and the layout that they have in common.
#pragma once
#include "neural/framework/buffers/buffer.h"
#include "neural/framework/buffers/waiting_queue.h"
#include "neural/framework/tasks/mutex.h"

class CBufferPool : public CObject {
 public:
  static constexpr u64 kNotManaged = ~u64{0};

  CBufferPool(const char* name, CObject* parent, const PlaneLayout& layout, u32 capacity);

  void BufferAssign(CBuffer& buffer, u64 tag, std::span<const u64> addresses) const;
  void Enqueue(CBuffer* buffer) { free_.put(buffer); }
  CBuffer* Get(int milliseconds);  // waits for ever (-1) or so long; null: there was none
  u64 BufferInPoolGet() { return free_.count(); }
  u64 lowest_count() const { return lowest_; }

  static u64 TagGet(const CBuffer& buffer) { return buffer.tag; }
  static BufferExchange* IPCSyncEntry(const CBuffer& buffer) { return buffer.exchange; }
  static void IPCSyncEntrySet(CBuffer& buffer, BufferExchange* exchange) { buffer.exchange = exchange; }

  const PlaneLayout layout;
  u64 index = kNotManaged;  // with the manager

 private:
  WaitingQueue<CBuffer> free_;
  u64 lowest_;
};

// Its buffers' memory comes from the host, one after the other.
class CBufferPoolDynamic : public CBufferPool {
 public:
  struct Options {
    bool wires = true;            // the host's memory is mapped while it is lent
    bool is_synchronous = false;  // its buffers take part in exchanges
    bool calls_back = false;      // new buffers don't wait here, but are handed to all callbacks
  };
  // The objects are empty at first.
  CBufferPoolDynamic(const char* name, CObject* parent, const PlaneLayout& layout, Options options,
                     std::span<CBuffer* const> buffers);

  // False: the host has no such memory, or has lent more buffers than there are objects for.
  bool Add(u64 tag, std::span<const u64> addresses);
  void Remove(CBuffer& buffer);  // the host has it back
  bool IsRecycleModeSupported() const { return !options.calls_back; }

  using Callback = void (*)(void* argument, CBuffer& buffer);
  void add_callback(Callback callback, void* argument);
  const Options options;

 private:
  void call_back();

  WaitingQueue<CBuffer> empty_;
  struct Listener {
    Callback callback;
    void* argument;
  };
  static constexpr u32 kMostListeners = 8;
  Listener listeners_[kMostListeners];
  u32 listener_count_ = 0;
  _zqm_mutex mutex_;  // for them
};
