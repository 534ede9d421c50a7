// Collects short records from everywhere, also from interrupt handlers, until somebody takes them in one go. Writers take no
// lock: each reserves its place, and its entry is there as soon as its first byte is.
#pragma once
#include "hub/framework/logging/cyclic_bytes.h"
#include "hub/framework/logging/log_format.h"
#include "kernel/status.h"

struct LogCoalescer;

// Who takes the records.
class LogConsumer {
 public:
  virtual KSQ_status attach(LogCoalescer& coalescer) = 0;
  virtual void notify() = 0;  // enough has come together; from any context

 protected:
  ~LogConsumer() = default;
};
extern LogConsumer& KSQ_log_consumer;

// Takes each record at once instead.
class LogSink {
 public:
  virtual KSQ_status take(const LogCoalescer& coalescer, const PackedLogEntry& entry,
                          std::span<const std::byte> record) = 0;

 protected:
  ~LogSink() = default;
};

struct LogCoalescer {
  static constexpr u8 kLowestLevel = 2;
  static constexpr KSQ_status kBelowLevel{2};

  struct Entries {
    u32 start, size, count;
  };
  Entries written() const;               // those that are complete, the oldest first
  void release(const Entries& entries);  // they were taken
  u32 fill() const;

  CyclicBytes bytes;
  u32 read_index = 0, write_index = 0;
  u8 type = 0, subtype = 1, minimum_level = kLowestLevel;
  u32 threshold = 0;  // the fill at which the consumer is told
  LogSink* sink = nullptr;
  LogCoalescer* next = nullptr;  // of the consumer's
};

// Without a buffer it gets one from the heap.
KSQ_status _ksq_log_coalescer_init(LogCoalescer* coalescer, u8 type, u32 size, void* buffer);
KSQ_status _ksq_log_coalescer_write(LogCoalescer* coalescer, u8 level, u32 size, const void* record);
