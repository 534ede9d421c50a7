// Collects short records from all contexts, including interrupt handlers, until a consumer reads them together. Writers
// need no lock: each reserves its space, and its entry becomes valid when its first byte is written.
#pragma once
#include "hub/framework/logging/byte_ring.h"
#include "hub/framework/logging/log_format.h"
#include "kernel/status.h"

struct LogCoalescer;

// Reads the collected records.
class LogConsumer {
 public:
  virtual KSQ_status attach(LogCoalescer& coalescer) = 0;
  virtual void notify() = 0;  // called from any context when enough records have been collected

 protected:
  ~LogConsumer() = default;
};
extern LogConsumer& KSQ_log_consumer;

// Receives each record immediately when it is written, and is used instead of a consumer, which reads the collected
// records. No image has a sink.
class LogSink {
 public:
  virtual KSQ_status consume(const LogCoalescer& coalescer, const PackedLogEntry& entry,
                             std::span<const std::byte> record) = 0;

 protected:
  ~LogSink() = default;
};

struct LogCoalescer {
  static constexpr u8 kLowestLevel = 2;
  static constexpr KSQ_status kBelowMinimumLevel{2};

  struct EntryRange {
    u32 start, size, count;
  };
  EntryRange written() const;               // returns complete entries, the oldest first
  void release(const EntryRange& entries);  // frees entries that the consumer has read
  u32 used_bytes() const;

  ByteRing bytes;
  u32 read_index = 0, write_index = 0;
  u8 type = 0, subtype = 1, minimum_level = kLowestLevel;
  u32 threshold = 0;  // fill level at which the consumer is notified
  LogSink* sink = nullptr;
  LogCoalescer* next = nullptr;  // next coalescer of the same consumer
};

// Initializes a coalescer. If `buffer` is null, a buffer is allocated from the heap.
KSQ_status _ksq_log_coalescer_init(LogCoalescer* coalescer, u8 type, u32 size, void* buffer);
KSQ_status _ksq_log_coalescer_write(LogCoalescer* coalescer, u8 level, u32 size, const void* record);
