// Texts for the host. Until they have their channel, and in interrupt handlers, nothing is told.
#pragma once
#include <cstdarg>

#include "neural/framework/memory/lent_memory.h"
#include "neural/protocol/texts.h"

class CLogger {
 public:
  CLogger(Channel& channel, CSharedMemory& host);

  [[gnu::format(printf, 1, 2)]] static int Print(const char* format, ...);
  static int VPrint(const char* format, std::va_list arguments);
  static int VError(const char* prefix, const char* format, std::va_list arguments);  // on a line of its own

 private:
  static int tell(TextKind kind, const char* text, int length);

  Channel& channel_;
  const LentMemory texts_;
  u32 next_ = 0;  // with interrupts masked
};
