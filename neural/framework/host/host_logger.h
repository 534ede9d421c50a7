// Texts for the host. They lie in its memory, as many as the channel has entries.
#pragma once
#include <optional>

#include "neural/framework/memory/lent_memory.h"
#include "neural/framework/objects/logger.h"

class CLoggerInterProcessor : public CLogger {
 public:
  using CLogger::CLogger;

  // From here on the host listens.
  void Channel(::Channel& terminal, CSharedMemory& host);

  // Also when no thread can run: for the report of a crash.
  [[gnu::format(printf, 1, 2)]] static int ExcPrintInterProcessor(const char* format, ...);

 private:
  int tell(TextKind kind, const char* format, std::va_list arguments) override;
  int tell(TextKind kind, const char* prefix, Place place, const char* format,
           std::va_list arguments) override;
  int send(TextKind kind, const char* text, int length);

  ::Channel* channel_ = nullptr;  // null: the console
  std::optional<LentMemory> texts_;
  u32 next_ = 0;  // with interrupts masked
};
