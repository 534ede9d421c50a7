// A host's queue of work for a data master. The firmware runs it in order, and others beside it.
#pragma once
#include <vector>

#include "gpu/protocol/channel.h"
#include "gpu/protocol/commands.h"
#include "gpu/protocol/memory.h"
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
  const GpuSharedTarget* target = nullptr;
  std::vector<u32> program{};  // commands that its stream begins with
};

class GpuDriver;

class GpuQueue {
 public:
  GpuQueue(GpuDriver& driver, u32 channel, GpuDataMaster data_master, u32 level);

  static constexpr u32 kMostBarriers = 4;
  bool has_room() const;  // for any work
  GpuStamp submit(const GpuWork& work);
  GpuSharedTarget add_target(u32 commands);

  const GpuDataMaster data_master;
  const u32 level;

 private:
  struct Slot;
  static constexpr u32 kCommands = 1024;

  void add_command(u64 address);
  u64 describe(Placed<Slot> slot, const GpuWork& work,
               const GpuCompletion& completion);  // the command's address

  GpuDriver& driver_;
  u32 channel_, submitted_ = 0, targets_added_ = 0, next_command_ = 0;
  Placed<u32> stamp_;
  Placed<GpuCommandRing> ring_;
  Placed<u64> commands_;
  Placed<GpuTimeSlice> time_slice_;
  Placed<GpuTargetList> targets_;
  Placed<GpuChannelContext> context_;
  Placed<Slot> slots_;
};

}  // namespace host
