// The host's driver of the GPU firmware: queues of work in memory that both share, and what the firmware says about it.
//
//   auto& compute = machine.driver.add_queue(kCompute);  // before the firmware starts
//   const GpuStamp first = compute.submit({.duration = 50 * soc::kMicrosecond});
//   compute.submit({.duration = soc::kMillisecond, .after = {first}});
//   session.run_until([&] { return first.is_reached(); });
#pragma once
#include <deque>

#include "gpu/protocol/events.h"
#include "gpu/protocol/shared_table.h"
#include "gpu/protocol/streams.h"
#include "host/gpu/shared_pool.h"

namespace host {

// A moment in a queue's work: when it has come that far.
struct GpuStamp {
  Placed<u32> word;
  u32 value, channel;

  bool is_reached() const { return static_cast<s32>(value - *word.record) <= 0; }
};

struct GpuWork {
  soc::Time duration = 0;  // 0: nothing to run, only the stamp to write
  u64 identifier = 0;      // for the GPU's model
  std::vector<GpuStamp> after{};
};

class GpuDriver;

class GpuQueue {
 public:
  GpuQueue(GpuDriver& driver, u32 channel, GpuDataMaster data_master, u32 level);

  static constexpr u32 kMostBarriers = 4;
  bool has_room() const;  // for any work
  GpuStamp submit(const GpuWork& work);

  const GpuDataMaster data_master;
  const u32 level;

 private:
  struct Slot;
  static constexpr u32 kCommands = 1024;

  void add_command(u64 address);
  void describe(Placed<Slot> slot, const GpuWork& work, const GpuCompletion& completion);

  GpuDriver& driver_;
  u32 channel_, submitted_ = 0, next_command_ = 0;
  Placed<u32> stamp_;
  Placed<GpuCommandRing> ring_;
  Placed<u64> commands_;
  Placed<GpuTimeSlice> time_slice_;
  Placed<GpuChannelContext> context_;
  Placed<Slot> slots_;
};

class GpuDriver {
 public:
  GpuDriver(Session& session, SharedPool& pool, GpuSharedTable& table);

  GpuQueue& add_queue(GpuDataMaster data_master, u32 level = 0);

  void push(const GpuWorkEntry& entry, u32 level);  // any, sensible or not

  void collect();  // what the firmware has written since; done by itself whenever it rings
  std::vector<GpuEventRecord> events;
  std::vector<std::string> log;

 private:
  friend class GpuQueue;
  void collect_log(u32 context);

  Session& session_;
  SharedPool& pool_;
  struct WorkRing {
    Placed<GpuRing> control;
    Placed<GpuWorkEntry> entries;
  };
  std::vector<WorkRing> work_rings_;
  Placed<GpuRing> event_control_, log_controls_;
  Placed<GpuEventRecord> event_records_;
  Placed<GpuLogEntry> log_entries_;
  Placed<GpuLogText> log_texts_;
  Placed<GpuComputeInstance> compute_instances_;
  std::deque<GpuQueue> queues_;
};

}  // namespace host
