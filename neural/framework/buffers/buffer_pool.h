// A pool of free buffers with a common layout.
#pragma once
#include "neural/framework/buffers/buffer.h"
#include "neural/framework/buffers/waiting_queue.h"
#include "neural/framework/tasks/mutex.h"

class CBufferPool : public CObject {
 public:
  static constexpr u64 kUnmanagedIndex = ~u64{0};

  CBufferPool(const char* name, CObject* parent, const PlaneLayout& layout, u32 capacity);

  void BufferAssign(CBuffer& buffer, u64 tag, std::span<const u64> addresses) const;
  void Enqueue(CBuffer* buffer) { free_.push(buffer); }
  // Waits for the given time, or without a limit (-1); null: none became free.
  CBuffer* Get(int milliseconds);
  u64 BufferInPoolGet() { return free_.count(); }
  u64 min_free_count() const { return lowest_; }

  static u64 TagGet(const CBuffer& buffer) { return buffer.tag; }
  static BufferExchange* IPCSyncEntry(const CBuffer& buffer) { return buffer.exchange; }
  static void IPCSyncEntrySet(CBuffer& buffer, BufferExchange* exchange) { buffer.exchange = exchange; }

  const PlaneLayout layout;
  u64 index = kUnmanagedIndex;  // index of the pool in its manager

 private:
  BufferWaitQueue<CBuffer> free_;
  u64 lowest_;
};

// A pool whose buffers the host lends one by one.
class CBufferPoolDynamic : public CBufferPool {
 public:
  struct Options {
    bool wires = true;            // maps the host's memory while it is lent
    bool is_synchronous = false;  // further GiveAccessToHost() for a buffer extend its pending message
    bool calls_back = false;      // new buffers are passed to all callbacks instead of waiting in the pool
  };
  // The buffer objects are empty until the host lends memory for them.
  CBufferPoolDynamic(const char* name, CObject* parent, const PlaneLayout& layout, Options options,
                     std::span<CBuffer* const> buffers);

  // Returns false if the addresses are not in the host's memory, or if all buffer objects are in use.
  bool Add(u64 tag, std::span<const u64> addresses);
  void Remove(CBuffer& buffer);  // called after the buffer was returned to the host
  bool IsRecycleModeSupported() const { return !options.calls_back; }

  using Callback = void (*)(void* argument, CBuffer& buffer);
  void add_buffer_arrival_callback(Callback callback, void* argument);
  const Options options;

 private:
  void notify_listeners();

  BufferWaitQueue<CBuffer> empty_;
  struct Listener {
    Callback callback;
    void* argument;
  };
  static constexpr u32 kMaxListeners = 8;
  Listener listeners_[kMaxListeners];
  u32 listener_count_ = 0;
  _zqm_mutex mutex_;  // protects the listeners
};
