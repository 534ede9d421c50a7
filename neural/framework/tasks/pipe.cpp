#include "neural/framework/tasks/pipe.h"

#include "neural/framework/buffers/buffer.h"

namespace {
// Calls `action` for each buffer of the message and returns their number.
template <typename Action>
u64 for_each_buffer(const zqmMsg& message, Action action) {
  u64 count = 0;
  if (message.kind != zqmMsg::kBuffers) return 0;
  const zqmMsg::Buffers& buffers = message.buffers();
  for (u64 i = 0; i < std::min<u64>(buffers.count, zqmMsg::kMaxBuffers); ++i) {
    if (!buffers.references[i]) continue;
    action(*buffers.references[i]);
    ++count;
  }
  return count;
}
}  // namespace

void CPipe::TransferCounts::count_posted(u64 count) {
  const u64 now_in_use = in_use.fetch_add(count) + count;
  watermark = std::max(watermark, now_in_use);
}
void CPipe::TransferCounts::count_removed(u64 count) {
  exchanged += count;
  in_use -= count;
}

CPipe::CPipe(const char* name, CObject* parent, int depth)
    : CObject(name, parent), depth_(depth), storage_(new zqmMsg[static_cast<u64>(depth)]) {
  ignore(zqmQueueInit(queue_, sizeof(zqmMsg), static_cast<u32>(depth), storage_.get(), 0));
}

void CPipe::AttachFilter(CObject* consumer) {
  const CScopedLock guard(lock_);
  consumer_ = consumer;
}
void CPipe::AttachSemaphore(_ksq_semaphore* semaphore) {
  const CScopedLock guard(lock_);
  zqmQueueRegisterSema(queue_, semaphore, kHasElements);
  semaphore_ = semaphore;
}

KSQ_status CPipe::enqueue(const zqmMsg* message, int milliseconds) {
  if (milliseconds == 0) return zqmQueueEnqueue(queue_, message);
  if (milliseconds < 0) return zqmQueueEnqueuew(queue_, message);
  return zqmQueueEnqueuet(queue_, message, static_cast<u64>(milliseconds));
}

int CPipe::Post(const zqmMsg* message, int milliseconds) {
  if (message->kind != zqmMsg::kData && message->kind != zqmMsg::kBuffers &&
      message->kind != zqmMsg::kCommand)
    return -1;
  u64 buffers = 0;
  {
    const CScopedLock guard(lock_);
    if (consumer_) {
      buffers = for_each_buffer(*message, [](CBuffer& buffer) { buffer.Reserve(false, 1); });
      buffers_.count_posted(buffers);
      messages_.count_posted(1);
      if (enqueue(message, milliseconds) != KSQ_ST_OK) {
        for_each_buffer(*message, [](CBuffer& buffer) { buffer.Unreserve(false, 1); });
        buffers_.in_use -= buffers;
        messages_.in_use -= 1;
        return -1;
      }
    } else {
      buffers = for_each_buffer(*message, [](CBuffer&) {});
    }
  }
  buffers_.posted += buffers;
  ++messages_.posted;
  return 0;
}

int CPipe::Pend(zqmMsg* message, int milliseconds) {
  if (dequeue(*queue_, message, milliseconds) != KSQ_ST_OK) return -1;
  buffers_.count_removed(for_each_buffer(*message, [](CBuffer& buffer) { buffer.Claim(false); }));
  messages_.count_removed(1);
  return 0;
}

void CPipe::TransferCounts::print(PrintFunction out) const {
  out("    posted = %zu\n", std::size_t{posted});
  out("    exchanged = %zu\n", std::size_t{exchanged});
  out("    in-use = %zu, watermark = %zu\n", std::size_t{in_use}, std::size_t{watermark});
}

void CPipe::Info(PrintFunction out) const {
  CObject::Info(out);
  out("  pool messages = %d\n", depth_);
  out("  downstream filter = %p [%s]\n", static_cast<const void*>(consumer_),
      consumer_ ? consumer_->name() : "<NONE>");
  if (semaphore_)
    out("  Semaphores %#04x [%s]\n", static_cast<u32>(reinterpret_cast<u64>(semaphore_)),
        CSemaphorePool::SemaStatus(semaphore_));
  out("  messages:\n");
  messages_.print(out);
  out("    free = %zu\n", static_cast<std::size_t>(depth_) - std::size_t{messages_.in_use});
  out("  buffer ref messages:\n");
  buffers_.print(out);
}
