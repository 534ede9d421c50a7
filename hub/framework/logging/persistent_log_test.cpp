#include "hub/framework/logging/persistent_log.h"

#include <gtest/gtest.h>

#include <array>
#include <utility>

#include "kernel/native/mmu.h"

namespace {
struct Consumer final : LogConsumer {
  KSQ_status attach(LogCoalescer&) override { return KSQ_ST_OK; }
  void notify() override {}
} consumer;
}  // namespace
LogConsumer& KSQ_log_consumer = consumer;

namespace {
// The host only sees what the firmware has cleaned from the core's cache.
TEST(PersistentLog, CleansAllBytesThatItWritesToHostMemory) {
  alignas(8) std::array<std::byte, 2048> memory{}, seen_by_host{}, collected{};
  LogCoalescer coalescer;
  ASSERT_EQ(_ksq_log_coalescer_init(&coalescer, kLogRecords, collected.size(), collected.data()), KSQ_ST_OK);
  PersistentLog log;
  log.set_memory(memory);
  for (u32 i = 0; i < 1000; ++i) {  // enough entries to make the ring wrap around many times
    const std::vector<u8> record(i % 300, static_cast<u8>(i));
    ASSERT_EQ(_ksq_log_coalescer_write(&coalescer, 5, i % 300, record.data()), KSQ_ST_OK);
    const auto entries = coalescer.written();
    ASSERT_EQ(log.write(coalescer, entries), KSQ_ST_OK);
    coalescer.release(entries);
    for (const auto& [kind, address, size] : std::exchange(native_cache_operations, {})) {
      const u64 offset = address - reinterpret_cast<u64>(memory.data());
      std::copy_n(memory.begin() + offset, size, seen_by_host.begin() + offset);
    }
    ASSERT_EQ(seen_by_host, memory) << "after entry " << i;
  }
}
}  // namespace
