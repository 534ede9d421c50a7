// The section of the crash log that lists all threads.
#include <cstring>
#include <utility>

#include "common/writer.h"
#include "kernel/crash.h"
#include "kernel/protocol/crashlog_format.h"
#include "kernel/threads/backtrace.h"
#include "kernel/threads/stack_watermark.h"
#include "kernel/threads/thread_list.h"

namespace {
CrashLogThread describe(const _ksq_thread& thread) {
  CrashLogThread record{
      .id = thread.id,
      .base_priority = thread.base_priority,
      .priority = thread.priority,
      .state = thread.kq_state,
      .wait_object = thread.kq_wait_obj,
      .stack_size = thread.stack_size,
      .stack_used = _ksq_stack_unused_bytes(thread.stack_base, thread.stack_size),
  };
  if (thread.name) std::strncpy(record.name, thread.name, sizeof record.name - 1);
  return record;
}

// Writes the thread's backtrace. Returns false if it does not fit.
bool write_thread_call_stack(Writer& writer, const _ksq_thread& thread, u32& count) {
  u64* const calls = reinterpret_cast<u64*>(writer.free_space().data());
  const u32 capacity = writer.remaining() / sizeof(u64);
  if (_ksq_arch_backtrace(thread.context, calls, capacity, &count) != KSQ_ST_OK) return false;
  writer.skip(count * sizeof(u64));
  return calls[count - 1] != kChainTooLong;
}

bool write(Writer& writer, const _ksq_thread& thread) {
  u8* const start = writer.free_space().data();
  CrashLogThread record = describe(thread);
  if (!writer.write(record)) return false;
  if (&thread == _ksq_current_threads[0])
    record.id |= CrashLogThread::kCurrentThreadFlag;
  else if (!write_thread_call_stack(writer, thread, record.call_count))
    return false;
  std::memcpy(start, &record, sizeof record);
  return true;
}

u32 write_thread_section(void*, u8* output, u32 capacity) {
  Writer writer({output, capacity});
  for (u32 id = 0; id < _ksq_thread_list_size; ++id) {
    const _ksq_thread* const thread = _ksq_thread_from_id(id);
    const u32 complete = writer.used();
    if (!thread || write(writer, *thread)) continue;
    _ksq_crashlog_truncated();
    return complete;
  }
  return writer.used();
}
}  // namespace

void _ksq_threads_add_crash_section() {
  static bool has_been_added = false;
  if (!std::exchange(has_been_added, true))
    ignore(KSQ_crashlog_register_handler(kCrashThreads, 0x300, write_thread_section, nullptr));
}
