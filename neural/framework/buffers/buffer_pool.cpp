#include "neural/framework/buffers/buffer_pool.h"

#include "neural/framework/objects/logger.h"

CBufferPool::CBufferPool(const char* name, CObject* parent, const PlaneLayout& layout, u32 capacity)
    : CObject(name, parent), layout(layout), free_(capacity), lowest_(capacity) {}

void CBufferPool::BufferAssign(CBuffer& buffer, u64 tag, std::span<const u64> addresses) const {
  buffer.Assign(tag, layout, addresses);
}

CBuffer* CBufferPool::Get(int milliseconds) {
  CBuffer* const buffer = free_.pop(milliseconds);
  if (!buffer) return nullptr;
  buffer->Activate();
  lowest_ = std::min(lowest_, BufferInPoolGet());
  return buffer;
}

CBufferPoolDynamic::CBufferPoolDynamic(const char* name, CObject* parent, const PlaneLayout& layout,
                                       Options options, std::span<CBuffer* const> buffers)
    : CBufferPool(name, parent, layout, static_cast<u32>(buffers.size())),
      options(options),
      empty_(static_cast<u32>(buffers.size())) {
  for (CBuffer* const buffer : buffers) {
    buffer->pool = this;
    empty_.push(buffer);
  }
}

bool CBufferPoolDynamic::Add(u64 tag, std::span<const u64> addresses) {
  CBuffer* const buffer = empty_.pop(0);
  if (!buffer) return false;
  BufferAssign(*buffer, tag, addresses);
  if (options.wires && !buffer->Wire()) {
    empty_.push(buffer);
    return false;
  }
  if (options.is_synchronous) buffer->exchange = nullptr;
  Enqueue(buffer);
  if (options.calls_back) notify_listeners();
  return true;
}

void CBufferPoolDynamic::Remove(CBuffer& buffer) {
  buffer.Unwire();
  empty_.push(&buffer);
}

void CBufferPoolDynamic::add_buffer_arrival_callback(Callback callback, void* argument) {
  const CScopedLock guard(&mutex_);
  ZQM_ASSERT(listener_count_ < kMaxListeners);
  listeners_[listener_count_++] = {callback, argument};
}

void CBufferPoolDynamic::notify_listeners() {
  const CScopedLock guard(&mutex_);
  if (!listener_count_) {
    ZQM_LOG("ERR: ", "callbackList is empty!!!\n");
    return;
  }
  CBuffer* const buffer = Get(-1);
  for (const auto& [callback, argument] : std::span(listeners_, listener_count_)) callback(argument, *buffer);
  buffer->release(false, 0);
}
