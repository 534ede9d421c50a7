// The last thousand things that the firmware found worth noting, as texts in the host's memory. It is there only if the
// host has asked for it in its boot arguments.
//
//   NEURAL_TRACE(*this, "Pushing a TD List with NID %d", network);  // if the object's level has kTraced
#pragma once
#include "neural/framework/memory/lent_memory.h"
#include "neural/framework/objects/logger.h"

constexpr int kTraced = 1 << 30;  // in debug levels

struct TraceRecord {
  u32 flags;  // bit 31: it is written; bits 0-15: how many have been, with it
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
  const LentMemory memory_;
  const u32 count_;
  u32 written_ = 0;
  _ksq_lock lock_;
};

#define NEURAL_TRACE(object, ...)                                                             \
  do {                                                                                        \
    if ((object).debug_level() & kTraced && CTraceBuffer::instance)                           \
      CTraceBuffer::instance->addItem(static_cast<u32>((object).debug_level()), __VA_ARGS__); \
  } while (false)
