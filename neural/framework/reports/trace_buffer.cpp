#include "neural/framework/reports/trace_buffer.h"

#include <cstring>

#include "neural/framework/reports/time_code.h"

namespace {
constexpr u32 kWrittenFlag = 1u << 31, kCounterMask = 0xFFFF;
}  // namespace

CTraceBuffer::CTraceBuffer(const char* name, CObject* parent, CSharedMemory& host, u32 count)
    : CObject(name, parent), memory_(host, count * sizeof(TraceRecord), "TBUF"), count_(count) {
  ZQM_ASSERT_TEXT(!instance, "__null == instance");
  instance = this;
  CLogger::Print("CTraceBuffer() create: pPtr=%p\n", reinterpret_cast<void*>(memory_.address()));
  resetTraceBuffer();
}

void CTraceBuffer::resetTraceBuffer() {
  if (!memory_.address()) return;
  {
    const LockGuard guard(lock_);
    std::memset(reinterpret_cast<void*>(memory_.address()), 0, count_ * sizeof(TraceRecord));
    written_ = 0;
  }
  addItem(0, "QTX Trace Buffer starts:\n");
  addItem(0, "TraceBuffer:     %p\n", reinterpret_cast<void*>(memory_.address()));
}

void CTraceBuffer::addItem(u32 level, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  addItemV(level, format, arguments);
  va_end(arguments);
}

void CTraceBuffer::addItemV(u32 level, const char* format, std::va_list arguments) {
  if (!memory_.address()) return;
  const LockGuard guard(lock_);
  auto& record = reinterpret_cast<TraceRecord*>(memory_.address())[written_ % count_];
  ++written_;
  record.flags = (record.flags & ~kCounterMask) | kWrittenFlag | (written_ & kCounterMask);
  record.time_code = IspTimeCodeGet();
  record.level = level;
  ::format(record.text, sizeof record.text, format, arguments);
}
