#include "sense/kelsund/thread.h"

#include "kernel/threads/thread.h"

namespace {
void kelsund_thread_main(void* step) {
  for (;;) reinterpret_cast<void (*)()>(step)();
}
}  // namespace

bool kelsund_start_thread(void (*step)()) {
  constexpr u32 kStack = 4096, kPriority = 4;
  return KSQ_thread_create("kls", kelsund_thread_main, reinterpret_cast<void*>(step), nullptr, kStack,
                           kPriority);
}
