#include "neural/engine/reports/debug_events.h"

#include <algorithm>
#include <cstring>

#include "neural/framework/memory/host_memory.h"
#include "neural/framework/reports/trace_buffer.h"
#include "neural/protocol/commands.h"
#include "neural/protocol/statistics.h"

namespace {
constexpr u32 kEventsPerTask = 3, kDefaultTaskCount = 64, kMaxTasks = 0xFFFF;
constexpr u32 kDefaultEventCapacity = kEventsPerTask * kDefaultTaskCount;
constexpr u32 kNoTask = ~0u;

constexpr u64 entry_size(u32 tasks) {
  return sizeof(DebugEventEntry) + u64{kEventsPerTask} * tasks * sizeof(PerformanceRecord);
}
static_assert(entry_size(kDefaultTaskCount) == 3256 && entry_size(kMaxTasks) == 3145864);
}  // namespace

CQtxDebugEventsManager::CQtxDebugEventsManager(CSharedMemory& host, CObject* parent)
    : CObject("DbgEventsManager", parent), host_(host) {
  ZQM_ASSERT_TEXT(!instance, "__null == instance");
  NEURAL_TRACE(*this, "Creating QtxDebugEventsManager");
  ZQM_ASSERT_TEXT(initDbgEventMem(false), "mpDbgEventBufBase != __null");
  instance = this;
}

bool CQtxDebugEventsManager::initDbgEventMem(bool per_task) {
  const LockGuard guard(lock_);
  if (free_.used_count()) {
    NEURAL_TRACE(*this, "initDbgEventMem failed due to outstanding entries being used.");
    return false;
  }
  const u64 size = entry_size(per_task ? kMaxTasks : kDefaultTaskCount);
  auto memory = std::make_unique<const HostAllocation>(host_, mNumOfEntries * size, MemoryTag("DPTD"));
  if (!memory->address()) return false;
  entry_size_ = size;
  mpDbgEventBufBase = std::move(memory);
  NEURAL_TRACE(*this, "initDbgEventMem with dbgEventPerTd %d, entry size %d, total mem size %d", per_task,
               static_cast<u32>(size), static_cast<u32>(mNumOfEntries * size));
  return true;
}

void CQtxDebugEventsManager::propertyWrite(u32 property, u32 value) {
  if (property != kReportEventsOfEachTask) {
    ZQM_ERROR(*this, "Unknown property");
  } else if (value == 1 && !b_debugEventPerTd) {
    NEURAL_TRACE(*this, "CQtxDebugEventsManager reallocate DbgEventMem");
    b_debugEventPerTd = initDbgEventMem(true);
  } else {
    NEURAL_TRACE(*this, "No action since extra memory has already been allocated for QtxDebugEventsManager.");
  }
}

DebugEventEntry& CQtxDebugEventsManager::entry(u64 index) const {
  ZQM_ASSERT_TEXT(index < mNumOfEntries, "idx >= 0 && idx < mNumOfEntries");
  return *reinterpret_cast<DebugEventEntry*>(mpDbgEventBufBase->address() + index * entry_size_);
}

u32 CQtxDebugEventsManager::record_count(const DebugEventEntry& entry) const {
  return std::min(__atomic_load_n(&entry.records, __ATOMIC_RELAXED), record_capacity());
}

u64 CQtxDebugEventsManager::allocDbgEventIdx(u32 network, u32 tasks, const HostMemory* memory) {
  const LockGuard guard(lock_);
  const u64 index = free_.Get();
  ZQM_ASSERT_TEXT(index != CIndexPool::invalidIndex, "idx != CIndexPool::invalidIndex");
  ZQM_ASSERT_TEXT(tasks <= kMaxTasks, "tdCount <= 0xFFFF");
  if (!b_debugEventPerTd && tasks > kDefaultTaskCount)
    NEURAL_TRACE(
        *this,
        "TD debug event record overflow may occur. b_debugEventPerTd %d, tdCount %d, default td num %d", 0,
        tasks, kDefaultTaskCount);
  DebugEventEntry& own = entry(index);
  std::memset(static_cast<void*>(&own), 0, sizeof own);
  own.nid = network;
  own.tdCount = tasks;
  own.capacity =
      b_debugEventPerTd || tasks <= kDefaultTaskCount ? kEventsPerTask * tasks : kDefaultEventCapacity;
  std::ranges::fill(own.first_tasks, kNoTask);

  statistics_[index] = {};
  if (!memory || memory->size() < kMinStatisticsSize) return index;
  const u32 capacity = debug_event_capacity(memory->size());
  if (!capacity) return index;
  NEURAL_TRACE(*this, "debug event buffer: totalSpace=%d", capacity);
  statistics_[index] = {memory, capacity, 0};
  own.has_statistics = 1;
  return index;
}

void CQtxDebugEventsManager::freeDbgEventPoolIdx(u64 index) {
  const LockGuard guard(lock_);
  ZQM_ASSERT_TEXT(free_.Return(index) >= 0, "rc >= 0");
}

void CQtxDebugEventsManager::add_to_statistics(Statistics& statistics, const EngineDebugEvent& reported) {
  const EngineEvent event = reported.event;
  if (statistics.seen < statistics.capacity)
    statistics.memory->write(
        DebugEventRecord{event.task,
                         event.network,
                         event.type | event.previous_queue << 16,
                         {static_cast<u32>(reported.time), static_cast<u32>(reported.time >> 32)}},
        kMinStatisticsSize + statistics.seen * sizeof(DebugEventRecord));
  ++statistics.seen;
  statistics.memory->write(
      DebugEventArea{statistics.capacity, statistics.seen, std::min(statistics.seen, statistics.capacity)},
      sizeof(CallStatistics));
}

void CQtxDebugEventsManager::addEntry(u64 index, const EngineDebugEvent& reported) {
  DebugEventEntry& own = entry(index);
  const u32 type = reported.event.type, task = reported.event.task;
  ZQM_ASSERT_TEXT(reported.event.network == own.nid, "pEntry->event.info.nid == pDbgEventCtrlBuf->nid");
  if (type >= kDebugEventTypeCount) {
    ZQM_ERROR(*this, "an unknown debug event: %#x", reported.event.word);
    return;
  }
  if (own.counts[type]++ == 0) own.first_tasks[type] = task;
  if (statistics_[index].memory) add_to_statistics(statistics_[index], reported);

  const bool starts = type == EngineEvent::kStarted, ends = type == EngineEvent::kFinished,
             switches = type == EngineEvent::kTaskSwitched;
  if (!starts && !ends && !switches) return;
  const u32 count = record_count(own);
  if (count < std::min(own.capacity, record_capacity())) {
    records(own)[count] = {reported.event.word, 0, reported.time};
    own.records = count + 1;
  } else if (!own.flags.has_overflowed) {
    NEURAL_TRACE(*this, "Event stats: perf debug event %d dropped for NID %d TID %d due to overflow.", type,
                 own.nid, task);
    own.flags.has_overflowed = 1;
  }
  if (switches && !own.flags.has_switched) {
    own.switched_task = task;
    own.flags.has_switched = 1;
  }
  if (starts && !own.flags.b_firstTdStartValid) {
    own.first_task = task;
    own.first_start = reported.time;
    own.flags.b_firstTdStartValid = 1;
  } else if (starts) {
    own.first_task = std::min(own.first_task, task);
  }
  if (ends && !own.flags.b_lastTdEndValid && task + 1 == own.first_task + own.tdCount) {
    own.last_task = task;
    own.last_finish = reported.time;
    own.flags.b_lastTdEndValid = 1;
  }
}

u32 CQtxDebugEventsManager::getDebugEventCount(u64 index, u32 type) const {
  ZQM_ASSERT_TEXT(type < kDebugEventTypeCount, "event_type < QTX_TM_EVENT_MAX");
  return entry(index).counts[type];
}
u32 CQtxDebugEventsManager::getDebugEventFirstTID(u64 index, u32 type) const {
  ZQM_ASSERT_TEXT(type < kDebugEventTypeCount, "event_type < QTX_TM_EVENT_MAX");
  return entry(index).first_tasks[type];
}
