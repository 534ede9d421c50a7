// The rings between host and firmware, except for the work that they carry.
#pragma once
#include "gpu/protocol/layout.h"

// Where a ring is read and written. Each side moves its own index, after what it stands for. An empty ring has two
// equal ones, a full one keeps an entry free.
struct GpuRing {
  u32 read;
  Gap<0x4, 0x20> gap_4;
  u32 write;
  Gap<0x24, 0x30> gap_24;
};
static_assert(offsetof(GpuRing, write) == 0x20 && sizeof(GpuRing) == 0x30);

// Work for a data master: the host has put commands into a channel's command ring.
struct [[gnu::packed]] GpuWorkEntry {
  u32 data_master;  // of the ring, or the firmware skips the entry
  GpuPointer<struct GpuChannelContext> context;
  u32 write;    // the new end of the channel's command ring
  u32 channel;  // the low byte counts
  Gap<0x14, 0x30> gap_14;
};
static_assert(sizeof(GpuWorkEntry) == 0x30);

constexpr u32 kGpuWorkRingEntries = 256, kGpuWorkRings = 13, kGpuDeviceControlRing = 12;
constexpr u32 gpu_work_ring(u32 level, u32 data_master) { return level * kDataMasters + data_master; }

// Something has happened; the codes are in events.h.
struct [[gnu::packed]] GpuEventRecord {
  static constexpr u32 kKind = 5;

  u32 kind;
  u64 time;  // timebase ticks, 24 for a microsecond
  u64 arguments[4];
  u32 code_and_context;  // GpuEvent, and in the high byte a GpuContext
  u32 argument;
  Gap<0x34, 0x38> gap_34;
};
static_assert(sizeof(GpuEventRecord) == 0x38);

constexpr u32 kGpuEventRingEntries = 512;

// Who speaks, in events and log lines. Each has a log ring of its own.
enum GpuContext : u32 {
  kInterruptThread,
  kBackgroundThread,
  kSamplerThread,
  kPowerThread,
  kRecoveryThread,
  kGpuInterruptContext,
  kGpuContexts,
};

// A line of the log: an entry of the ring, and the text that it leads to.
struct [[gnu::packed]] GpuLogEntry {
  static constexpr u32 kKind = 2;

  u32 kind;
  u32 unused;  // 0
  u32 text;    // its number among the texts of the same context
  Gap<0xC, 0x38> gap_c;
};
static_assert(offsetof(GpuLogEntry, text) == 0x8 && sizeof(GpuLogEntry) == 0x38);

struct [[gnu::packed]] GpuLogText {
  static constexpr u32 kKind = 3;

  u32 kind;
  u32 line;  // counts lost ones too
  u64 time;
  u8 text[200];  // terminated
};
static_assert(sizeof(GpuLogText) == 0xD8);

constexpr u32 kGpuLogRingEntries = 256;

// Messages to the host that want an answer or a deed. All have 56 bytes and begin with their kind.
constexpr u32 kGpuMessageRingEntries = 256;
struct [[gnu::packed]] GpuMessage {
  u32 words[14];
};
static_assert(sizeof(GpuMessage) == 0x38);

// Channels whose work has reached its targets.
struct [[gnu::packed]] GpuNotification {
  static constexpr u32 kKind = 1;

  u32 kind;
  u64 channels[2];  // a bit each
  Gap<0x14, 0x38> gap_14;
};
static_assert(sizeof(GpuNotification) == 0x38);

// The GPU is restarted. GpuInFlightReport says what it was doing.
struct [[gnu::packed]] GpuRecoveryReport {
  static constexpr u32 kKind = 4, kNone = 0xFFFF'FFFF;

  u32 kind;
  u64 token;    // GpuMapRequests::token, before it grows
  u32 channel;  // of the work at fault, or kNone
  Gap<0x10, 0x38> gap_10;
};
static_assert(sizeof(GpuRecoveryReport) == 0x38);

// Vertex work is out of memory. Answered by GpuPartialRenderAnswer.
struct [[gnu::packed]] GpuPartialRenderRequest {
  static constexpr u32 kKind = 7;

  u32 kind, translation_context;
  s32 buffer;
  u32 sequence, instance;
  u64 token;
  Gap<0x1C, 0x38> gap_1c;
};
static_assert(sizeof(GpuPartialRenderRequest) == 0x38);

// A channel waits until the host acknowledges: after a partial render, or since compute work was stopped for taking too
// long. Answered by GpuAcknowledgement.
struct [[gnu::packed]] GpuAttention {
  static constexpr u32 kKind = 8;

  u32 kind, took_too_long, data_master, channel, stamp;
  Gap<0x14, 0x38> gap_14;
};
static_assert(sizeof(GpuAttention) == 0x38);

// Figures for the host's statistics. All have 48 bytes and begin with their kind.
constexpr u32 kGpuStatisticsRingEntries = 256;
enum GpuStatistic : u32 {
  kStatisticEnergy = 0,
  kStatisticPoweredOn = 2,
  kStatisticPoweredOff = 3,
  kStatisticUsage = 4,
  kStatisticPartialRenders = 5,
  kStatisticRecovery = 7,
  kStatisticPowerLimiter = 9,
  kStatisticPerformance = 11,
  kStatisticCoprocessorPower = 12,
};
struct [[gnu::packed]] GpuStatisticRecord {
  u32 kind;
  u64 time;      // or, of kStatisticPoweredOn and Off, how long the state before lasted
  u32 words[9];  // from +0x0C, as the kind has them
};
static_assert(sizeof(GpuStatisticRecord) == 0x30);

struct [[gnu::packed]] GpuEnergyStatistic {
  u32 kind;
  Gap<0x4, 0x1C> gap_4;
  u64 energy;  // of the last control period
  Gap<0x24, 0x30> gap_24;
};
static_assert(sizeof(GpuEnergyStatistic) == 0x30);

struct [[gnu::packed]] GpuLimiterStatistic {
  u32 kind, averages[5], filtered;
  Gap<0x1C, 0x30> gap_1c;
};
static_assert(sizeof(GpuLimiterStatistic) == 0x30);

struct [[gnu::packed]] GpuPartialRenderStatistic {
  u32 kind;
  Gap<0x4, 0x18> gap_4;
  u32 count;
  Gap<0x1C, 0x30> gap_1c;
};
static_assert(sizeof(GpuPartialRenderStatistic) == 0x30);

struct [[gnu::packed]] GpuUsageStatistic {
  u32 kind;
  u64 time;
  u32 busy[4];  // percent: vertex, pixel, compute, any
  Gap<0x1C, 0x30> gap_1c;
};
static_assert(sizeof(GpuUsageStatistic) == 0x30);

struct [[gnu::packed]] GpuPerformanceStatistic {
  u32 kind;
  u64 time, period_start;
  u32 flags[2], source, state, level;
  u32 limited_by;
  Gap<0x2C, 0x30> gap_2c;
};
static_assert(sizeof(GpuPerformanceStatistic) == 0x30);
