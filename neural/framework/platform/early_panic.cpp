/*
 * Leaves a panic code and text in memory for the host, publishes their address in a scratch
 * register and stops the processor.
 */
#include "neural/framework/platform/early_panic.h"

#include <cstring>

#include "kernel/crash.h"
#include "kernel/memory/cache.h"
#include "neural/framework/platform/platform_gpio_manager.h"
#include "neural/protocol/boot.h"

void zqm_early_panic(u32 code, const char* text) {
  static EarlyPanic record;
  record.code = code;
  // The record is static and starts as zeros, so the last byte, which is never written, terminates
  // a text that is too long.
  std::strncpy(record.text, text, sizeof record.text - 1);
  // The record must reach memory before its address is published.
  KSQ_cache_clean(&record, sizeof record);
  CPlatformGPIOManager("GPIO", nullptr)
      .Write(kScratchHandshake, static_cast<u32>(reinterpret_cast<u64>(&record)));
  _ksq_stop(code);
}
