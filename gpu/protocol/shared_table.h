// The table that contains or refers to all other records that host and firmware share.
#pragma once
#include "gpu/protocol/channel.h"
#include "gpu/protocol/configuration.h"
#include "gpu/protocol/counters.h"
#include "gpu/protocol/data_masters.h"
#include "gpu/protocol/device_control.h"
#include "gpu/protocol/power_record.h"
#include "gpu/protocol/recovery.h"
#include "gpu/protocol/rings.h"
#include "gpu/protocol/state_area.h"

template <typename Record>
struct [[gnu::packed]] GpuRingLocation {
  GpuPointer<GpuRing> control;
  GpuPointer<Record> records;
};
static_assert(sizeof(GpuRingLocation<GpuMessage>) == 0x10);

struct [[gnu::packed]] GpuUsageTimer {
  u64 idle, idle_since, window;
  u32 is_idle, busy;
};
static_assert(sizeof(GpuUsageTimer) == 0x20);

struct [[gnu::packed]] GpuUsage {
  u32 is_valid;
  GpuUsageTimer timers[4];  // vertex, pixel, compute, and the whole GPU
};
static_assert(sizeof(GpuUsage) == 0x84);

// A buffer that the GPU itself fills with counters.
struct [[gnu::packed]] GpuCounterCollection {
  u8 is_active, counter_set;
  u16 translation_context;
  u32 size;
  u64 base, positions[2], host_words[2];
  u32 selectors[256], selector_count, unused;
};
static_assert(sizeof(GpuCounterCollection) == 0x438);

struct [[gnu::packed]] GpuWorkCounts {
  u16 in_flight[4];  // for each priority level: amount of work that is accepted and not yet completed
  Padding<0x8, 0x18> gap_8;
};
static_assert(sizeof(GpuWorkCounts) == 0x18);

// The scheduler's counts.
struct [[gnu::packed]] GpuSchedulerBlock {
  static constexpr u32 kInitializedMark = 0xABCD'ABCD;

  u32 groups, budgets_changed;
  // A bit for each channel whose work only begins if no other channel's work of the same priority level can.
  u64 demoted[2];
  u32 compute_requested;
  u32 mark;  // kInitializedMark once the block is initialised
  u32 in_flight[kDataMasterCount];
  GpuWorkCounts counts[kDataMasterCount];
  u32 in_flight_by_class[kDataMasterCount];  // amount of work in flight with a scheduling class other than 0
  u32 unused;
  u64 compute_channels[2], unused_2[4];
};
static_assert(sizeof(GpuSchedulerBlock) == 0xB4);

// The number of times that stopping work took less than 0.5, 1, 2, 4 or 10 milliseconds, or longer.
struct [[gnu::packed]] GpuLatencyHistogram {
  u32 counts[6];
};
static_assert(sizeof(GpuLatencyHistogram) == 0x18);

struct [[gnu::packed]] GpuSharedTable {
  GpuRingLocation<GpuWorkEntry> work_rings[kGpuWorkRingCount];
  GpuRingLocation<GpuMessage> messages;
  GpuPointer<GpuRing> log_controls;  // one for each GpuLogSource
  GpuPointer<GpuLogEntry> log_entries;
  GpuRingLocation<GpuEventRecord> events;
  GpuRingLocation<GpuStatisticRecord> statistics;
  Padding<0x110, 0x160> gap_110;
  u64 host_values[2];
  GpuPointer<GpuVertexMasterState> vertex;
  GpuPointer<GpuPixelMasterState> pixel;
  GpuPointer<GpuComputeMasterState> compute;
  GpuPointer<GpuPowerRecord> power;
  GpuPointer<GpuRecoveryRecord> recovery;
  GpuPointer<GpuUsage> usage;
  Padding<0x1A0, 0x1A8> gap_1a0;
  GpuPointer<GpuConfiguration> configuration;
  // For each translation context, the host's selector word when the GPU last discarded its cached page-table entries.
  // The host changes its selector word together with the page tables, so a difference shows that the cached entries are
  // outdated.
  GpuPointer<u32> selector_words;
  GpuPointer<GpuLogText> log_texts;
  Padding<0x1C0, 0x1D8> gap_1c0;
  u32 log_text_counts[6], log_line_counts[6];
  Padding<0x208, 0x21C> gap_208;
  u64 value_14430, start_values[3];
  Padding<0x23C, 0x240> gap_23c;
  u64 sample_ring;
  u32 sample_ring_size;
  u8 counters_enabled, sample_mode, counter_groups, counter_flags;
  u32 sample_period;
  Padding<0x254, 0x258> gap_254;
  GpuRegisterEntry registers[224];
  u32 register_count, sampled_count;
  u64 sample_scratch;
  u32 sample_scratch_size;
  Padding<0x1E6C, 0x1E70> gap_1e6c;
  GpuCounterCollection collections[18];
  u32 collection_pending;
  Padding<0x6A64, 0x6A88> gap_6a64;
  GpuSchedulerBlock scheduler;
  Padding<0x6B3C, 0x6B40> gap_6b3c;
  u8 measured_latencies;  // a bit for each data master
  GpuLatencyHistogram latencies[8];
  Padding<0x6C01, 0x8000> gap_6c01;
};
static_assert(
    offsetof(GpuSharedTable, host_values) == 0x160 && offsetof(GpuSharedTable, configuration) == 0x1A8 &&
    offsetof(GpuSharedTable, log_text_counts) == 0x1D8 && offsetof(GpuSharedTable, value_14430) == 0x21C &&
    offsetof(GpuSharedTable, sample_ring) == 0x240 && offsetof(GpuSharedTable, registers) == 0x258 &&
    offsetof(GpuSharedTable, collections) == 0x1E70 && offsetof(GpuSharedTable, scheduler) == 0x6A88 &&
    offsetof(GpuSharedTable, measured_latencies) == 0x6B40 && sizeof(GpuSharedTable) == 0x8000);
