// The latest thousand trace texts of the firmware, in the host's memory. The buffer only exists if the host requests it
// in its boot arguments.
//
//   // Writes the text if the object's debug level includes kTraceTextsEnabled.
//   NEURAL_TRACE(*this, "Pushing a TD List with NID %d", network);
#pragma once
#include "neural/framework/memory/host_allocations.h"
#include "neural/framework/objects/logger.h"

constexpr int kTraceTextsEnabled = 1 << 30;  // bit of an object's debug level that enables its trace texts

struct TraceRecord {
  u32 flags;  // bit 31: the record is valid; bits 0-15: number of records written so far, including this one
  u32 level;
  u64 time_code;
  char text[128];
};
static_assert(sizeof(TraceRecord) == 144);

class CTraceBuffer : public CObject {
 public:
  static inline CTraceBuffer* instance = nullptr;

  CTraceBuffer(const char* name, CObject* parent, CSharedMemory& host, u32 count);
  ~CTraceBuffer() override { instance = nullptr; }

  void resetTraceBuffer();
  [[gnu::format(printf, 3, 4)]] void addItem(u32 level, const char* format, ...);
  void addItemV(u32 level, const char* format, std::va_list arguments);

 private:
  const HostAllocation memory_;
  const u32 count_;
  u32 written_ = 0;
  _ksq_lock lock_;
};

#define NEURAL_TRACE(object, ...)                                                             \
  do {                                                                                        \
    if ((object).debug_level() & kTraceTextsEnabled && CTraceBuffer::instance)                \
      CTraceBuffer::instance->addItem(static_cast<u32>((object).debug_level()), __VA_ARGS__); \
  } while (false)
