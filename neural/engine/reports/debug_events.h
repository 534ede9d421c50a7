// Debug events of the networks that the engine runs. They are counted, stored for listings, and copied to the
// statistics of the host's call.
#pragma once
#include <memory>

#include "neural/engine/hardware/engine_events.h"
#include "neural/framework/memory/host_allocations.h"
#include "neural/framework/objects/fifo.h"

struct PerformanceRecord {
  u32 word;
  u32 unused;
  u64 time;

  EngineEvent event() const { return {word}; }
};

// The debug events of a network, in memory that the host can read.
struct DebugEventEntry {
  u32 nid;
  u32 unused[3];
  union {
    u32 word;
    Bit32<0> has_overflowed;
    Bit32<1> b_firstTdStartValid;
    Bit32<2> b_lastTdEndValid;
    Bit32<3> has_switched;
  } flags;
  u32 tdCount;
  u32 records, capacity;
  // Task numbers: the task that started first, the task that finished last, and the first task that the engine switched
  // to.
  u32 first_task, last_task, switched_task;
  u32 unused2;
  u64 first_start, last_finish;
  // For each event type: the number of events, and the first task that had one (~0: none).
  u32 counts[kDebugEventTypeCount], first_tasks[kDebugEventTypeCount];
  u64 has_statistics;
  // followed by PerformanceRecord records[capacity]
};
static_assert(sizeof(DebugEventEntry) == 184);

class CQtxDebugEventsManager : public CObject {
 public:
  static inline CQtxDebugEventsManager* instance = nullptr;

  explicit CQtxDebugEventsManager(CSharedMemory& host, CObject* parent = nullptr);
  ~CQtxDebugEventsManager() override { instance = nullptr; }

  // Selects whether there is room for the events of every task, which takes 50 MB. Returns false and changes nothing if
  // networks are running or the host cannot lend the memory.
  bool initDbgEventMem(bool per_task);
  void propertyWrite(u32 property, u32 value);

  // Returns the number of a new entry. `statistics` must exist as long as the entry; null: the host has not requested
  // statistics for this network.
  u64 allocDbgEventIdx(u32 network, u32 tasks, const HostMemory* statistics);
  void freeDbgEventPoolIdx(u64 index);
  void addEntry(u64 index, const EngineDebugEvent& reported);
  u32 getDebugEventCount(u64 index, u32 type) const;
  u32 getDebugEventFirstTID(u64 index, u32 type) const;

  // Prints the events of an entry. `mode` selects one of the listings in debug_event_listings.cpp; 0: prints nothing.
  void print(u64 index, u32 mode);

 private:
  static constexpr u32 mNumOfEntries = 16;
  struct Statistics {
    const HostMemory* memory;
    u32 capacity, seen;
  };
  DebugEventEntry& entry(u64 index) const;
  // Returns the number of the entry's records. It never exceeds the entry's capacity, whatever the host has written
  // there.
  u32 record_count(const DebugEventEntry& entry) const;
  u32 record_capacity() const {
    return static_cast<u32>((entry_size_ - sizeof(DebugEventEntry)) / sizeof(PerformanceRecord));
  }
  PerformanceRecord* records(DebugEventEntry& entry) const {
    return reinterpret_cast<PerformanceRecord*>(&entry + 1);
  }
  void add_to_statistics(Statistics& statistics, const EngineDebugEvent& reported);

  CSharedMemory& host_;
  _ksq_lock lock_;  // protects the pool `free_`
  CIndexPool free_{mNumOfEntries};
  std::unique_ptr<const HostAllocation> mpDbgEventBufBase;
  u64 entry_size_ = 0;
  bool b_debugEventPerTd = false;
  Statistics statistics_[mNumOfEntries] = {};
};
