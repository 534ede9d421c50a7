// A host queue of work for one data master. The firmware runs its items in order, and in parallel with other queues.
#pragma once
#include <vector>

#include "gpu/protocol/channel.h"
#include "gpu/protocol/commands.h"
#include "gpu/protocol/memory.h"
#include "host/gpu/buffer.h"
#include "host/gpu/shared_pool.h"
#include "soc/core/time.h"

namespace host {

// Marks the completion of a work item: it is reached when the queue's stamp word has at least this value.
struct GpuStamp {
  SharedRecord<u32> word;
  u32 value, channel;

  bool is_reached() const { return static_cast<s32>(value - *word.record) <= 0; }
};

// A target stands for one notification of the host. Several work items of a queue can share it: the firmware then
// notifies the host only once, when as many commands are done as `commands` says.
struct GpuSharedTarget {
  SharedRecord<GpuWorkTarget> record;
  SharedRecord<u32> commands;
};

struct GpuWork {
  soc::Time duration = 0;  // 0: nothing to run, only writes the stamp
  u64 identifier = 0;      // identifies the work in the GPU model
  std::vector<GpuStamp> after{};
  // If true, the firmware does not even accept this work before the stamps in `after` are reached.
  bool waits_unaccepted = false;
  const GpuSharedTarget* target = nullptr;
  std::vector<u32> program{};  // commands at the start of the work's command stream

  // Required for vertex work, which stores its results there; optional for pixel work, which renders them.
  const GpuVertexResults* geometry = nullptr;
  u32 pages = 0;                                // number of pages that vertex work needs
  const class GpuQueue* rendered_by = nullptr;  // vertex work: the queue whose next item renders the results
  const GpuAddressSpace::MappedBuffer* scratch = nullptr;  // memory that vertex work uses while it runs
  bool partial_render_needs_permission = false;
  bool needs_acknowledgement = false;  // pixel work: notifies the host after a partial render
  bool is_skipped = false;             // completes without running
};

// When the GPU first started the work and when it finally completed it, in ticks of the coprocessor's timebase.
struct GpuWorkPeriod {
  u64 begin, end;
};

class GpuDriver;

class GpuQueue {
 public:
  GpuQueue(GpuDriver& driver, u32 channel, GpuDataMaster data_master, u32 level);

  void set_first_stamp(u32 stamp);  // call before the first work: continues as if this stamp had been reached

  static constexpr u32 kMaxBarriers = 4;
  bool has_space() const;  // returns whether there is space for a work item of any kind
  GpuStamp submit(const GpuWork& work);
  // Submits the barriers before the work item that submit() adds next.
  void submit_barriers(const GpuWork& work);
  void submit_command(u64 address);  // submits any command, even an invalid one
  bool is_empty() const { return ring_->read == next_command_; }
  GpuSharedTarget add_render_target(u32 commands);
  void discard_work();  // marks all stamps as reached

  GpuWorkPeriod times_of(const GpuStamp& stamp) const;  // only for the last kGpuChannelEntryCount work items
  u64 busy() const { return *usage_.record; }           // in units of soc::GpuJob::kCyclesPerBusyTimeUnit

  u32 channel;  // may be changed when all submitted work is done
  const GpuDataMaster data_master;
  const u32 level;
  SharedRecord<GpuChannelContext> context() const { return context_; }
  SharedRecord<GpuTimeSlice> time_slice() const { return time_slice_; }
  u32 next_entry() const { return gpu_channel_entry((submitted_ + 1) * kGpuStampStep); }

 private:
  struct WorkRecords;
  static constexpr u32 kCommandCapacity = 1024;

  void add_command(u64 address);
  void add_barriers(const GpuWork& work);
  void push_commands();
  void grow_buffer(SharedRecord<WorkRecords> slot, const GpuWork& work, u32 stamp);
  u64 fill_work_records(SharedRecord<WorkRecords> slot, const GpuWork& work,
                        const GpuCompletion& completion);  // returns the command's address

  GpuDriver& driver_;
  u32 submitted_ = 0, next_command_ = 0;
  bool has_barriers_ = false;  // barriers for the next work item have been submitted
  SharedRecord<u32> stamp_;
  SharedRecord<GpuCommandRing> ring_;
  SharedRecord<u64> commands_;
  SharedRecord<GpuTimeSlice> time_slice_;
  SharedRecord<GpuWorkTargetList> targets_;
  std::vector<GpuSharedTarget> render_targets_;
  SharedRecord<GpuChannelContext> context_;
  SharedRecord<u64> usage_;
  SharedRecord<WorkRecords> slots_;
};

}  // namespace host
