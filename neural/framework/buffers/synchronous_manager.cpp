#include "neural/framework/buffers/synchronous_manager.h"

#include <bit>

CBufferPoolDynamicManagerSynch::CBufferPoolDynamicManagerSynch(const char* name, CObject* parent,
                                                               int priority, Channel& from_host,
                                                               Channel& to_host, CSharedMemory& host,
                                                               u32 max_pools, bool describes_missing)
    : CBufferPoolDynamicManager(name, parent, priority, from_host, to_host, host, max_pools,
                                describes_missing),
      exchanges_(new BufferExchange[max_pools + 1]) {
  for (u32 i = 0; i <= max_pools; ++i) free_.append(&exchanges_[i]);
  Start();
}

void CBufferPoolDynamicManagerSynch::ProcessH2T(u64 address, u64 length, u64 argument) {
  ++buffer_messages_;
  if (!(argument & kBufferMessageFlag)) {
    const u64 addresses[zqmInterProcBuffDescr::kMaxPlanes] = {address};
    return AddBuffer(argument & zqmInterProcBuffDescr::kSizeMask, static_cast<u32>(length),
                     std::span(addresses, 1));
  }
  const auto message = HostMemory(address, sizeof(BufferMessage)).read<BufferMessage>();
  for (u64 i = 0; i < std::min<u64>(message.count, BufferMessage::kMaxBuffers); ++i) {
    const zqmInterProcBuffDescr& lent = message.buffers[i];
    if (lent.planes && lent.planes <= std::size(lent.addresses))
      AddBuffer(lent.pool, lent.tag, std::span(lent.addresses, lent.planes));
  }
}

bool CBufferPoolDynamicManagerSynch::Return(CBuffer& buffer, bool) {
  return !Match(buffer) && CBufferPoolDynamicManager::Return(buffer, true);
}

// Distributes the buffers over several messages if one has no room for all of them.
void CBufferPoolDynamicManagerSynch::Async(std::span<CBuffer* const> buffers, u32 value) {
  do {
    BufferMessage message{};
    message.kind = BufferMessage::kDelivered;
    message.count = std::min<u64>(buffers.size(), BufferMessage::kMaxBuffers);
    for (u64 i = 0; i < message.count; ++i) BufferRefFill(message.buffers[i], buffers[i]);
    message.payload_length = sizeof value;
    std::memcpy(message.payload, &value, sizeof value);
    send(message, kDeliveredBuffersArgument);
    buffers = buffers.subspan(message.count);
  } while (!buffers.empty());
}

void CBufferPoolDynamicManagerSynch::GiveAccessToHost(u32 pin, std::span<CBuffer* const> buffers,
                                                      std::span<const u8> payload) {
  const CScopedLock guard(&exchanging_);
  BufferExchange* exchange = FindFirstSyncEntry(buffers);
  if (!exchange) {
    exchange = free_.first_or_null();
    ZQM_ASSERT(exchange);
    free_.remove(exchange);
    exchange->pin = pin;
    exchange->in_use = 0;
    exchange->message = {};
    exchange->message.kind = BufferMessage::kExchanged;
    pending_.append(exchange);
  }
  BufferMessage& message = exchange->message;
  for (CBuffer* const buffer : buffers) {
    zqmInterProcBuffDescr next;
    if (!BufferRefFill(next, buffer)) continue;
    ZQM_ASSERT(message.count < BufferMessage::kMaxBuffers);
    message.buffers[message.count] = next;
    if (next.addresses[0]) exchange->in_use |= 1u << message.count;
    ++message.count;
  }
  ZQM_ASSERT(payload.size() <= BufferMessage::kMaxPayload);
  message.payload_length = payload.size();
  std::memcpy(message.payload, payload.data(), message.payload_length);
  SetBufferSyncEntry(buffers, exchange);
  if (!exchange->in_use) complete(*exchange);
}

void CBufferPoolDynamicManagerSynch::complete(BufferExchange& exchange) {
  send(exchange.message, kDeliveredBuffersArgument | exchange.pin);
  pending_.remove(&exchange);
  free_.append(&exchange);
}

// Returns the bits of `in_use` that belong to the buffer with this address.
static u32 find_in_use(const BufferExchange& exchange, u32 address) {
  u32 found = 0;
  for (u32 i = 0; i < exchange.message.count; ++i)
    if (exchange.message.buffers[i].addresses[0] == address) found |= 1u << i;
  return found & exchange.in_use;
}

bool CBufferPoolDynamicManagerSynch::Match(CBuffer& buffer) {
  const CScopedLock guard(&exchanging_);
  auto& pool = static_cast<CBufferPoolDynamic&>(*buffer.pool);
  const auto address = static_cast<u32>(buffer.planes[0].address);
  bool is_exchanged = false;
  for (BufferExchange& exchange : pending_) {
    const u32 released = find_in_use(exchange, address);
    if (!released) continue;
    // Frees the buffer object before the first message is sent: the host may lend another buffer at once, which needs
    // an object.
    if (!std::exchange(is_exchanged, true)) pool.Remove(buffer);
    count_returned_buffer(pool.index);
    exchange.in_use &= ~released;
    if (!exchange.in_use) complete(exchange);
  }
  return is_exchanged;
}

void CBufferPoolDynamicManagerSynch::Info(PrintFunction out) const {
  CBufferPoolDynamicManager::Info(out);
  out("  Buffers waiting to be delivered:\n");
  const CScopedLock guard(&exchanging_);
  if (pending_.is_empty()) out("    NONE\n");
  u32 number = 0;
  for (const BufferExchange& exchange : pending_) {
    const auto count = static_cast<u32>(exchange.message.count);
    out("    [%02u] [pin = %u] Buffers %u, to be released %u\n", number++, exchange.pin, count,
        static_cast<u32>(std::popcount(exchange.in_use)));
    for (u32 k = 0; k < count; ++k) {
      const zqmInterProcBuffDescr& buffer = exchange.message.buffers[k];
      const CBufferPoolDynamic* const pool = PoolGet(buffer.pool);
      out("      [%u] pool[%u] %p [%s], tag = %#08lx\n", k, buffer.pool, static_cast<const void*>(pool),
          pool ? pool->name() : "", static_cast<unsigned long>(buffer.tag));
    }
  }
}
