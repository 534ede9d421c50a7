#include "kernel/threads/backtrace.h"

#include "kernel/memory/vm.h"

namespace {
struct FrameRecord {
  u64 previous;
  u64 return_address;
};

bool is_end_of_chain(u64 frame) { return (frame & ~u64{0xFF}) == kEndOfCallChain; }

bool is_readable(u64 frame) {
  return frame >= 4 && _ksq_vm_is_readable(frame) &&
         _ksq_vm_is_readable(frame + offsetof(FrameRecord, return_address));
}

// Follows the chain of frames and stores the call sites. Returns 0, or the reason why the backtrace is incomplete.
u32 walk_frames(u64 frame, std::span<u64> output, u32& count) {
  while (!is_end_of_chain(frame)) {
    if (frame == 0) return kChainHasNullFrame;
    if (!is_readable(frame)) return kChainHasBadFrame;
    const FrameRecord record = *reinterpret_cast<const FrameRecord*>(frame);
    if (is_end_of_chain(record.previous)) break;  // the thread's first function has no caller
    if (count + 1 == output.size()) return kChainTooLong;
    const bool is_code = _ksq_vm_is_executable(record.return_address);
    // The call is 4 bytes before the return address. A return address that is not executable is marked by subtracting
    // only 3, which results in an odd address.
    const u64 to_call_site = is_code ? 4 : 3;
    output[count++] = record.return_address - to_call_site;
    if (!is_code) return kChainReturnsToData;
    frame = record.previous;
  }
  return 0;
}
}  // namespace

KSQ_status _ksq_arch_backtrace(const _ksq_thread_context* frame, u64* output, u32 capacity, u32* count) {
  *count = 0;
  if (capacity == 0) return KSQ_ST_TOO_SMALL;
  if (capacity == 1) {
    output[(*count)++] = kChainTooLong;
    return KSQ_ST_TOO_SMALL;
  }
  if (frame) output[(*count)++] = frame->pc;
  const auto own = static_cast<const FrameRecord*>(__builtin_frame_address(0));
  const u64 start = frame ? frame->x[29] : own->previous;
  if (const u32 cut = walk_frames(start, {output, capacity}, *count)) output[(*count)++] = cut;
  return KSQ_ST_OK;
}
