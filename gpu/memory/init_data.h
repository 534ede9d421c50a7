// The memory that the host shares with the firmware.
#pragma once
#include "gpu/memory/host_memory.h"
#include "gpu/protocol/init_data.h"

extern GpuInitData kpqInitData;  // this and kpqConfiguration are copies of the host's data
extern GpuConfiguration kpqConfiguration;

// Returns whether the firmware switches the GPU on and off and changes its performance state. Otherwise, the GPU always
// uses its first performance state and is on whenever its coprocessor is on; only a recovery switches it off and on.
inline bool has_power_control() {
  return kpqConfiguration.has_power_controller && kpqConfiguration.has_performance_control;
}

extern u64 kpqTimeOffset;   // add to the local time in ticks to get the host's time
void update_time_offset();  // copies the host's current value, which the host corrects occasionally
extern GpuSharedTable* kpqSharedTable;
extern GpuStateArea* kpqStateArea;
extern GpuMemoryMapRequests* kpqMapRequestBlock;

template <typename Record>
struct HostRing {
  GpuRing* control;
  Record* records;
};

// Pointers to the records whose addresses GpuSharedTable contained when the firmware started.
struct GpuSharedRecords {
  GpuVertexMasterState* vertex;
  GpuPixelMasterState* pixel;
  GpuComputeMasterState* compute;
  GpuPowerRecord* power;
  GpuRecoveryRecord* recovery;
  GpuUsage* usage;

  // Three arrays with an entry for each translation context. The host changes a context's entry in `selector_words`
  // whenever it changes the context's page tables. If the entry in `applied_selector_words` differs from it, the GPU
  // has cached outdated page-table entries.
  const u32* selector_words;
  u32* applied_selector_words;
  const u64* page_tables;

  GpuMemoryMapRing* map_requests;  // null if the host provides no ring for map requests
  const GpuMemoryMapping* mapped_memory;
  HostRing<GpuWorkEntry> work[kGpuWorkRingCount];
  HostRing<GpuEventRecord> events;
  HostRing<GpuMessage> messages;
  HostRing<GpuStatisticRecord> statistics;
  GpuRing* log_controls;  // an array of kGpuLogSourceCount entries
  GpuLogEntry* log_entries;
  GpuLogText* log_texts;
};
extern GpuSharedRecords kpqShared;

void kpqInitDataFromHost();  // waits for the host's message; stops the image if its data is invalid
