// A host's queue of work for a data master. The firmware runs it in order, and others beside it.
#pragma once
#include <vector>

#include "gpu/protocol/channel.h"
#include "gpu/protocol/commands.h"
#include "gpu/protocol/memory.h"
#include "host/gpu/buffer.h"
#include "host/gpu/shared_pool.h"
#include "soc/core/time.h"

namespace host {

// A moment in a queue's work: when it has come that far.
struct GpuStamp {
  Placed<u32> word;
  u32 value, channel;

  bool is_reached() const { return static_cast<s32>(value - *word.record) <= 0; }
};

// What several pieces of one queue's work have in common. The host is told when as many as it wants are done.
struct GpuSharedTarget {
  Placed<GpuTarget> record;
  Placed<u32> commands;
};

struct GpuWork {
  soc::Time duration = 0;  // 0: nothing to run, only the stamp to write
  u64 identifier = 0;      // for the GPU's model
  std::vector<GpuStamp> after{};
  bool waits_unaccepted = false;  // for these
  const GpuSharedTarget* target = nullptr;
  std::vector<u32> program{};  // commands that its stream begins with

  // Vertex work always makes a geometry, pixel work can render one.
  const GpuGeometry* geometry = nullptr;
  u32 pages = 0;                                     // that vertex work needs for it
  const class GpuQueue* rendered_by = nullptr;       // by the next work that is given to this queue
  const GpuAddressSpace::Mapped* scratch = nullptr;  // memory that vertex work uses meanwhile
  bool asks_before_partial_render = false;
  bool wants_attention = false;  // of the host, when it has rendered in parts
  bool is_skipped = false;       // it passes as if it had run
};

// When the GPU has first begun work and ended it for good, in ticks of the coprocessor.
struct GpuTimes {
  u64 begin, end;
};

class GpuDriver;

class GpuQueue {
 public:
  GpuQueue(GpuDriver& driver, u32 channel, GpuDataMaster data_master, u32 level);

  void begin_after(u32 stamp);  // before the first work: as if so much had been done already

  static constexpr u32 kMostBarriers = 4;
  bool has_room() const;  // for any work
  GpuStamp submit(const GpuWork& work);
  void submit_barriers(const GpuWork& work);  // ahead of the work, which is the next to be submitted
  void submit_command(u64 address);           // any, sensible or not
  bool is_taken() const { return ring_->read == next_command_; }
  GpuSharedTarget add_target(u32 commands);
  void give_up_work();  // its stamps count as reached

  GpuTimes times_of(const GpuStamp& stamp) const;  // until its place is needed for other work
  u64 busy() const { return *usage_.record; }      // in units of soc::GpuJob::kBusyUnit

  const u32 channel;
  const GpuDataMaster data_master;
  const u32 level;
  Placed<GpuChannelContext> context() const { return context_; }
  Placed<GpuTimeSlice> time_slice() const { return time_slice_; }
  u32 next_entry() const { return gpu_entry_of((submitted_ + 1) * kGpuStampStep); }

 private:
  struct Slot;
  static constexpr u32 kCommands = 1024;

  void add_command(u64 address);
  void add_barriers(const GpuWork& work);
  void push_commands();
  void grow_buffer(Placed<Slot> slot, const GpuWork& work, u32 stamp);
  u64 describe(Placed<Slot> slot, const GpuWork& work,
               const GpuCompletion& completion);  // the command's address

  GpuDriver& driver_;
  u32 submitted_ = 0, targets_added_ = 0, next_command_ = 0;
  bool has_barriers_ = false;  // the next work
  Placed<u32> stamp_;
  Placed<GpuCommandRing> ring_;
  Placed<u64> commands_;
  Placed<GpuTimeSlice> time_slice_;
  Placed<GpuTargetList> targets_;
  Placed<GpuChannelContext> context_;
  Placed<u64> usage_;
  Placed<Slot> slots_;
};

}  // namespace host
