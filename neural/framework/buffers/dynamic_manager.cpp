#include "neural/framework/buffers/dynamic_manager.h"

#include "neural/framework/tasks/task_pool.h"

namespace {
constexpr u64 kStackSize = 768;

constexpr s64 kRetryDelay = 1000;  // pause between attempts to send a message, in microseconds
}  // namespace

CBufferPoolDynamicManager::CBufferPoolDynamicManager(const char* name, CObject* parent, int priority,
                                                     Channel& from_host, Channel& to_host,
                                                     CSharedMemory& host, u32 max_pools,
                                                     bool describes_missing)
    : CObject(name, parent),
      priority_(priority),
      from_host_(from_host),
      to_host_(to_host),
      max_pools_(max_pools),
      describes_missing_(describes_missing),
      pools_(new ManagedPool[max_pools]),
      message_count_(to_host.size() + 1),
      memory_(host, message_count_ * sizeof(BufferMessage), "MISC"),
      is_at_host_(new bool[message_count_]()),
      free_messages_(message_count_) {
  auto* const messages = reinterpret_cast<BufferMessage*>(memory_.address());
  for (u32 i = 0; messages && i < message_count_; ++i) free_messages_.push(&messages[i]);
}

void CBufferPoolDynamicManager::Start() {
  from_host_.set_listener(lent_);
  to_host_.set_listener(returned_);
  ignore(KSQ_semaphore_signal(lent_));  // the host may already have lent buffers
  spawn(name(), priority_, kStackSize, {lent_, returned_});
}
void CBufferPoolDynamicManager::End() {
  from_host_.set_listener(nullptr);
  to_host_.set_listener(nullptr);
  end();
}

void CBufferPoolDynamicManager::on_signal(_ksq_semaphore* semaphore) {
  if (semaphore == lent_)
    receive_lent_buffers();
  else
    receive_returned_messages();
}

void CBufferPoolDynamicManager::receive_lent_buffers() {
  while (const auto loan = from_host_.receive()) {
    ProcessH2T(loan->address, loan->length, loan->argument);
    const bool is_message = loan->argument & kBufferMessageFlag;
    // Always has room: reuses the entry of the received message.
    from_host_.send({is_message ? loan->address : 0, 0, kLentBuffersAcceptedArgument});
  }
}

// Takes back messages that the host returns. Ignores addresses that are not messages lent to the host.
void CBufferPoolDynamicManager::receive_returned_messages() {
  while (const auto back = to_host_.receive()) {
    const u64 offset = back->address - memory_.address(), index = offset / sizeof(BufferMessage);
    if (offset % sizeof(BufferMessage) || index >= message_count_ || !is_at_host_[index]) continue;
    is_at_host_[index] = false;
    free_messages_.push(reinterpret_cast<BufferMessage*>(back->address));
  }
}

// Returns a free message. While there is none, takes back messages from the host: usually the manager's task does so,
// but that task may be the caller, and would wait for itself.
BufferMessage* CBufferPoolDynamicManager::allocate_message() {
  constexpr int kTimeout = 1;
  for (;;) {
    if (BufferMessage* const free = free_messages_.pop(kTimeout)) return free;
    receive_returned_messages();
  }
}

void CBufferPoolDynamicManager::send(const BufferMessage& message, u64 argument) {
  if (!memory_.address()) {
    ZQM_ERROR(*this, "the host has no memory for messages about buffers");
    return;
  }
  BufferMessage* const place = allocate_message();
  std::memcpy(place, &message, sizeof message);
  const u64 address = reinterpret_cast<u64>(place);
  is_at_host_[(address - memory_.address()) / sizeof message] = true;
  while (!to_host_.send({address, sizeof message, argument})) {
    KSQ_scheduler_pause(kRetryDelay);
    receive_returned_messages();
  }
}

bool CBufferPoolDynamicManager::may_recycle(const CBufferPoolDynamic* pool, u64 index,
                                            RecycleMode mode) const {
  if (mode == kReturnToHost || !pool || pool->IsRecycleModeSupported()) return true;
  ZQM_LOG("WRN: ", "pool %zu did not support recycle mode\n", std::size_t{index});
  return false;
}

void CBufferPoolDynamicManager::Register(u64 index, CBufferPoolDynamic& pool) {
  const CScopedLock guard(&mutex_);
  ZQM_ASSERT(index < max_pools_);
  ++changes_;
  pools_[index].pool = &pool;
  pool.index = index;
  may_recycle(&pool, index, pools_[index].mode);
}
void CBufferPoolDynamicManager::Unregister(u64 index) {
  const CScopedLock guard(&mutex_);
  ++changes_;
  if (index >= max_pools_ || !pools_[index].pool) return;
  pools_[index].pool->index = CBufferPool::kUnmanagedIndex;
  pools_[index].pool = nullptr;
}
void CBufferPoolDynamicManager::RecycleModeSet(u64 index, RecycleMode mode) {
  const CScopedLock guard(&mutex_);
  ++changes_;
  if (index < max_pools_ && may_recycle(pools_[index].pool, index, mode)) pools_[index].mode = mode;
}
CBufferPoolDynamic* CBufferPoolDynamicManager::PoolGet(u64 index) const {
  const CScopedLock guard(&mutex_);
  return index < max_pools_ ? pools_[index].pool : nullptr;
}

// Adds a buffer from the host to a pool. Returns the buffer to the host at once if the pool does not exist or is full.
void CBufferPoolDynamicManager::AddBuffer(u64 index, u64 tag, std::span<const u64> addresses) {
  if (index < max_pools_) {
    const CScopedLock guard(&mutex_);
    ++pools_[index].received;
  }
  CBufferPoolDynamic* const pool = PoolGet(index);
  if (!pool || !pool->Add(tag, addresses)) DeliveryReturn(index, tag, addresses);
}

bool CBufferPoolDynamicManager::Return(CBuffer& buffer, bool may_recycle) {
  auto& pool = static_cast<CBufferPoolDynamic&>(*buffer.pool);
  buffer.exchange = nullptr;
  const RecycleMode mode = pool.index < max_pools_ ? pools_[pool.index].mode : kReturnToHost;
  if (mode == kRecycle || (mode == kRecycleIfAllowed && may_recycle)) {
    buffer.Renew();
    pool.Enqueue(&buffer);
    return true;
  }
  u64 addresses[zqmInterProcBuffDescr::kMaxPlanes];
  for (u32 i = 0; i < buffer.layout.planes; ++i) addresses[i] = buffer.planes[i].address;
  const u64 tag = buffer.tag;
  const u32 planes = buffer.layout.planes;
  pool.Remove(buffer);
  DeliveryReturn(pool.index, tag, std::span(addresses, planes));
  return false;
}

void CBufferPoolDynamicManager::DeliveryReturn(u64 index, u64 tag, std::span<const u64> addresses) {
  BufferMessage message{};
  message.kind = BufferMessage::kReturned;
  message.count = 1;
  zqmInterProcBuffDescr& descriptor = message.buffers[0];
  std::ranges::copy(addresses, descriptor.addresses);
  descriptor.planes = static_cast<u32>(addresses.size());
  descriptor.pool = static_cast<u32>(index);
  descriptor.tag = tag;
  send(message, kReturnedBufferArgument);
  count_returned_buffer(index);
}
void CBufferPoolDynamicManager::count_returned_buffer(u64 index) {
  const CScopedLock guard(&mutex_);
  if (index < max_pools_) ++pools_[index].returned;
}

bool CBufferPoolDynamicManager::BufferRefFill(zqmInterProcBuffDescr& descriptor, CBuffer* buffer) const {
  descriptor = {};
  if (!buffer || buffer->pool->index == CBufferPool::kUnmanagedIndex) return describes_missing_;
  // The message of an earlier GiveAccessToHost(), which has not been sent yet, already describes the buffer.
  if (buffer->exchange) return false;
  const u32 flag = buffer->is_dirty ? zqmInterProcBuffDescr::kWrittenBackFlag : 0;
  if (buffer->is_dirty) buffer->WriteBack();
  descriptor.planes = buffer->layout.planes;
  for (u32 i = 0; i < descriptor.planes; ++i) {
    descriptor.addresses[i] = static_cast<u32>(buffer->planes[i].address);
    descriptor.sizes[i] = flag | (buffer->planes[i].payload & zqmInterProcBuffDescr::kSizeMask);
  }
  descriptor.pool = static_cast<u32>(buffer->pool->index);
  descriptor.tag = buffer->tag;
  return true;
}

BufferExchange* CBufferPoolDynamicManager::FindFirstSyncEntry(std::span<CBuffer* const> buffers) {
  for (const CBuffer* const buffer : buffers)
    if (buffer && buffer->pool->index != CBufferPool::kUnmanagedIndex && buffer->exchange)
      return buffer->exchange;
  return nullptr;
}
// A buffer that another message already describes stays with it, since only that message exists until its release.
void CBufferPoolDynamicManager::SetBufferSyncEntry(std::span<CBuffer* const> buffers,
                                                   BufferExchange* exchange) {
  for (CBuffer* const buffer : buffers)
    if (buffer && !buffer->exchange && buffer->pool->index != CBufferPool::kUnmanagedIndex &&
        static_cast<const CBufferPoolDynamic*>(buffer->pool)->options.is_synchronous)
      buffer->exchange = exchange;
}

void CBufferPoolDynamicManager::Info(PrintFunction out) const {
  CObject::Info(out);
  if (!task()) return;
  CTaskPool::print_thread(out, task());
  const auto print_channel = [out](const char* format, const Channel& channel) {
    out(format, static_cast<const void*>(&channel.manager()), channel.manager().name(),
        static_cast<int>(channel.index()));
  };
  const auto number = [](const _ksq_semaphore* semaphore) {
    return static_cast<u32>(reinterpret_cast<u64>(semaphore));
  };
  const CScopedLock guard(&mutex_);
  u64 managed = 0;
  for (u32 i = 0; i < max_pools_; ++i) managed += pools_[i].pool != nullptr;
  print_channel("  chManH2T = %p, [%s], index = %d\n", from_host_);
  print_channel("  chManT2H = %p, [%s], index = %d\n", to_host_);
  out("  Semaphores = %#02x %#02x\n", number(lent_), number(returned_));
  out("  Processed commands = %zu\n", std::size_t{changes_});
  out("  Buffer messages Received = %zu\n", std::size_t{buffer_messages_});
  out("  Managed buffer pools = %zu\n", std::size_t{managed});
  for (u32 i = 0; i < max_pools_; ++i) {
    const auto& [pool, mode, received, returned] = pools_[i];
    if (!pool) continue;
    out("  pool[%zu] = %p [%s] Recycling %s\n", std::size_t{i}, static_cast<const void*>(pool), pool->name(),
        mode ? "ON" : "OFF");
    out("    Buffers received %zu\n", std::size_t{received});
    out("    Buffers returned %zu [or pending for synchronous exchanges]\n", std::size_t{returned});
    out("    Buffers in pool %zu\n", std::size_t{pool->BufferInPoolGet()});
  }
}
