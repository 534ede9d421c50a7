// The rings between host and firmware, and the records in them. Commands for the data masters are in commands.h.
//
// If the ring of GpuMessages is full, the firmware waits until the host has read entries, without a time limit.
// Meanwhile, its core is busy and takes no new work. The other rings to the host lose new entries instead.
#pragma once
#include "gpu/protocol/layout.h"

// The indices of a ring. Each side changes only its own index, after it has read or written the entry. The ring is
// empty if both are equal; one entry always stays free.
struct GpuRing {
  u32 read;
  Padding<0x4, 0x20> gap_4;
  u32 write;
  Padding<0x24, 0x30> gap_24;
};
static_assert(offsetof(GpuRing, write) == 0x20 && sizeof(GpuRing) == 0x30);

// Notifies the firmware that the host has added commands for a data master to a channel's command ring.
struct [[gnu::packed]] GpuWorkEntry {
  u32 data_master;  // the firmware skips the entry if this is not the ring's data master
  GpuPointer<struct GpuChannelContext> context;
  u32 write;    // the new write index of the channel's command ring
  u32 channel;  // only the low byte is used
  Padding<0x14, 0x30> gap_14;
};
static_assert(sizeof(GpuWorkEntry) == 0x30);

constexpr u32 kGpuWorkRingEntryCount = 256, kGpuWorkRingCount = 13, kGpuDeviceControlRingIndex = 12;
constexpr u32 gpu_work_ring(u32 level, u32 data_master) { return level * kDataMasterCount + data_master; }

// An event. The codes are defined in events.h.
struct [[gnu::packed]] GpuEventRecord {
  static constexpr u32 kKind = 5;

  u32 kind;
  u64 time;  // in timebase ticks, 24 per microsecond
  u64 arguments[4];
  u32 code_and_context;  // a GpuEvent, and a GpuLogSource in the high byte
  u32 argument;
  Padding<0x34, 0x38> gap_34;
};
static_assert(sizeof(GpuEventRecord) == 0x38);

constexpr u32 kGpuEventRingEntryCount = 512;

// The sources of events and log lines. Each has its own log ring.
enum GpuLogSource : u32 {
  kInterruptThread,
  kBackgroundThread,
  kSamplerThread,
  kPowerThread,
  kRecoveryThread,
  kGpuInterruptContext,
  kGpuLogSourceCount,
};

// A line of the log: an entry of the ring, which refers to a text.
struct [[gnu::packed]] GpuLogEntry {
  static constexpr u32 kKind = 2;

  u32 kind;
  u32 unused;  // always 0
  u32 text;    // index of the GpuLogText in the list that belongs to this ring
  Padding<0xC, 0x38> gap_c;
};
static_assert(offsetof(GpuLogEntry, text) == 0x8 && sizeof(GpuLogEntry) == 0x38);

struct [[gnu::packed]] GpuLogText {
  static constexpr u32 kKind = 3;

  u32 kind;
  u32 line;  // number of the line; lost lines are counted, too
  u64 time;
  u8 text[200];  // null-terminated
};
static_assert(sizeof(GpuLogText) == 0xD8);

constexpr u32 kGpuLogRingEntryCount = 256;

// Messages that the host has to answer or act on. Each has 56 bytes and begins with its kind.
constexpr u32 kGpuMessageRingEntryCount = 256;
struct [[gnu::packed]] GpuMessage {
  u32 words[14];
};
static_assert(sizeof(GpuMessage) == 0x38);

// Tells the host which channels have completed work. Sent when a GpuWorkTarget is released, i.e. when all work for this
// target is done. The host is not notified of work without a target and of GpuStampCommands.
struct [[gnu::packed]] GpuCompletionNotification {
  static constexpr u32 kKind = 1;

  u32 kind;
  u64 channels[2];  // a bit for each channel
  Padding<0x14, 0x38> gap_14;
};
static_assert(sizeof(GpuCompletionNotification) == 0x38);

// The GPU has to be restarted. GpuInFlightWorkReport describes the work that was on it.
struct [[gnu::packed]] GpuRecoveryReport {
  static constexpr u32 kKind = 4, kNone = 0xFFFF'FFFF;

  u32 kind;
  u64 token;  // the value of GpuMemoryMapRequests::token before this recovery increments it
  // The channel whose work caused the recovery, or kNone. After a page fault, this is a guess if
  // GpuInFlightWorkReport::matches is above 1: work of the same data master and translation context was running, too.
  u32 channel;
  Padding<0x10, 0x38> gap_10;
};
static_assert(sizeof(GpuRecoveryReport) == 0x38);

// Vertex work needs memory. The host answers with GpuPartialRenderAnswer.
struct [[gnu::packed]] GpuPartialRenderRequest {
  static constexpr u32 kKind = 7;

  u32 kind, translation_context;
  s32 buffer;
  u32 sequence, instance;
  u64 token;
  Padding<0x1C, 0x38> gap_1c;
};
static_assert(sizeof(GpuPartialRenderRequest) == 0x38);

// The channel waits for the host's acknowledgement, after a partial render or because compute work was stopped for
// taking too long. The host answers with GpuAcknowledgement.
struct [[gnu::packed]] GpuAcknowledgementRequest {
  static constexpr u32 kKind = 8;

  u32 kind, took_too_long, data_master, channel, stamp;
  Padding<0x14, 0x38> gap_14;
};
static_assert(sizeof(GpuAcknowledgementRequest) == 0x38);

// Statistics for the host. Each record has 48 bytes and begins with its kind. A host that does not use them should
// still empty the ring: while it is full, the firmware rings its doorbell for each new record, several times a frame.
constexpr u32 kGpuStatisticsRingEntryCount = 256;
enum GpuStatistic : u32 {
  kStatisticEnergy = 0,
  kStatisticPoweredOn = 2,
  kStatisticPoweredOff = 3,
  kStatisticUsage = 4,
  kStatisticPartialRenders = 5,
  kStatisticRecovery = 7,  // GpuStatisticRecord::words[3]: the same value as GpuInFlightWorkReport::group
  kStatisticPowerLimiter = 9,
  kStatisticPerformance = 11,
  // GpuStatisticRecord::words[0]: 1 if the coprocessor has woken up, 0 if it begins to nap or to sleep.
  kStatisticCoprocessorPower = 12,
};
struct [[gnu::packed]] GpuStatisticRecord {
  u32 kind;
  // The time of the record, or 0 if its kind has none. For kStatisticPoweredOn and kStatisticPoweredOff: the duration
  // of the previous state. The first one begins at GpuPowerRecord::powered_off, which is 0 unless the host sets it.
  u64 time;
  u32 words[9];  // begin at offset 0x0C; their meaning depends on the kind
};
static_assert(sizeof(GpuStatisticRecord) == 0x30);

struct [[gnu::packed]] GpuEnergyStatistic {
  u32 kind;
  Padding<0x4, 0x1C> gap_4;
  u64 energy;  // energy used in the last control period, in microjoules
  Padding<0x24, 0x30> gap_24;
};
static_assert(sizeof(GpuEnergyStatistic) == 0x30);

struct [[gnu::packed]] GpuPowerLimiterStatistic {
  u32 kind, averages[5], filtered;
  Padding<0x1C, 0x30> gap_1c;
};
static_assert(sizeof(GpuPowerLimiterStatistic) == 0x30);

struct [[gnu::packed]] GpuPartialRenderStatistic {
  u32 kind;
  Padding<0x4, 0x18> gap_4;
  u32 count;
  Padding<0x1C, 0x30> gap_1c;
};
static_assert(sizeof(GpuPartialRenderStatistic) == 0x30);

struct [[gnu::packed]] GpuUsageStatistic {
  u32 kind;
  u64 time;
  // In percent of the time since the previous record, for vertex, pixel, compute and any work. After a long pause, that
  // time includes the pause.
  u32 busy[4];
  Padding<0x1C, 0x30> gap_1c;
};
static_assert(sizeof(GpuUsageStatistic) == 0x30);

struct [[gnu::packed]] GpuPerformanceStatistic {
  u32 kind;
  u64 time;
  // Start of the control period. When the GPU was switched on: of the last period before that, or 0 if there was none.
  u64 period_start;
  u32 flags[2], source, state, level;
  u32 limited_by;
  Padding<0x2C, 0x30> gap_2c;
};
static_assert(sizeof(GpuPerformanceStatistic) == 0x30);
