#include "gpu/memory/init_data.h"

#include <algorithm>
#include <span>

#include "gpu/memory/physical_memory.h"
#include "kernel/host/endpoint.h"
#include "kernel/memory/page.h"

GpuInitData kpqInitData;
GpuConfiguration kpqConfiguration;
u64 kpqTimeOffset;
GpuSharedTable* kpqSharedTable;
GpuStateArea* kpqStateArea;
GpuMemoryMapRequests* kpqMapRequestBlock;
GpuSharedRecords kpqShared;

namespace {
using ull = unsigned long long;

u64 wait_for_init_data_address() {
  GpuInitMessage message;
  const KSQ_status status =
      KSQ_mbi_endpoint_receive_msg(kGpuMessageEndpointId, &message.word, KSQ_WAIT_FOREVER);
  const u64 type = message.type & ~u64{GpuInitMessage::kIgnoredType};
  if (status != KSQ_ST_OK || type != GpuInitMessage::kInitData)
    KSQ_abort("Unable to grab init data from host");
  return message.address;
}
void copy_init_data(u64 physical) {
  const PhysicalMemory data(physical, kGpuPageSize);
  if (data.status != KSQ_ST_OK)
    KSQ_abort("Unable to register init data at PA_%llX size:%u, status:0x%X", ull{physical},
              static_cast<u32>(kGpuPageSize), data.status);
  kpqInitData = *data.as<GpuInitData>();
}

void map_host_memory(u64 physical, u32 count) {
  const u64 size = round_up(std::max<u64>(count * sizeof(GpuMemoryMapping), 1), kGpuPageSize);
  const PhysicalMemory list(physical, size);
  if (list.status != KSQ_ST_OK)
    KSQ_abort("Unable to register init mem desc at PA_%llX size:%u, status:0x%X", ull{physical},
              static_cast<u32>(size), list.status);
  for (const GpuMemoryMapping memory : std::span(list.as<GpuMemoryMapping>(), count)) kpqMapMemory(memory);
}

template <typename Record>
Record* require_record(GpuPointer<Record> pointer, const char* name, u64 count = 1) {
  Record* const record = host_record(pointer, count);
  if (!record) KSQ_abort("Unable to find the host's %s at VA_%llX", name, ull{pointer.address});
  return record;
}
template <typename Record>
HostRing<Record> require_ring(const GpuRingLocation<Record>& ring, const char* name, u32 size) {
  return {require_record(ring.control, name), require_record(ring.records, name, size)};
}

GpuSharedRecords shared_records(const GpuSharedTable& table, const GpuStateArea& state) {
  constexpr u32 kLogEntries = kGpuLogSourceCount * kGpuLogRingEntryCount;
  GpuSharedRecords records{
      .vertex = require_record(table.vertex, "vertex block"),
      .pixel = require_record(table.pixel, "pixel block"),
      .compute = require_record(table.compute, "compute block"),
      .power = require_record(table.power, "power record"),
      .recovery = require_record(table.recovery, "recovery block"),
      .usage = require_record(table.usage, "usage timers"),
      .selector_words = require_record(state.selector_words, "selector words", kGpuTranslationContextCount),
      .applied_selector_words =
          require_record(table.selector_words, "known selector words", kGpuTranslationContextCount),
      .page_tables = require_record(state.page_tables, "page tables", kGpuTranslationContextCount),
      .events = require_ring(table.events, "event ring", kGpuEventRingEntryCount),
      .messages = require_ring(table.messages, "message ring", kGpuMessageRingEntryCount),
      .statistics = require_ring(table.statistics, "statistics ring", kGpuStatisticsRingEntryCount),
      .log_controls = require_record(table.log_controls, "log ring", kGpuLogSourceCount),
      .log_entries = require_record(table.log_entries, "log ring", kLogEntries),
      .log_texts = require_record(table.log_texts, "log texts", kLogEntries),
  };
  records.mapped_memory = host_record(kpqMapRequestBlock->entries, kGpuMemoryMapRingEntryCount);
  if (records.mapped_memory) records.map_requests = host_record(kpqMapRequestBlock->ring);
  for (u32 i = 0; i < kGpuWorkRingCount; ++i)
    records.work[i] = require_ring(table.work_rings[i], "work ring", kGpuWorkRingEntryCount);
  return records;
}
}  // namespace

void update_time_offset() {
  if (const GpuConfiguration* const configuration = host_record(kpqSharedTable->configuration))
    kpqTimeOffset = configuration->time_offset;
}

void kpqInitDataFromHost() {
  copy_init_data(wait_for_init_data_address());
  map_host_memory(kpqInitData.memory_list, static_cast<u32>(kpqInitData.memory_count));
  kpqSharedTable = require_record(kpqInitData.shared_table, "shared table");
  kpqStateArea = require_record(kpqInitData.state_area, "state area");
  kpqMapRequestBlock = require_record(kpqInitData.map_requests, "mapping requests");
  kpqConfiguration = *require_record(kpqSharedTable->configuration, "configuration");
  kpqShared = shared_records(*kpqSharedTable, *kpqStateArea);
}
