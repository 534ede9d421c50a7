// A data master runs one kind of work on its instances. This class and the other files in work/ contain what all data
// masters have in common. Each of them overrides the virtual functions in a folder of its own, so that other code need
// not distinguish them.
//
// Callers must hold kpqWorkStateLock.
#pragma once
#include <span>

#include "gpu/protocol/data_masters.h"
#include "gpu/work/channel.h"

class DataMaster {
 public:
  // The number of a channel's entries that were completed together, and the last of them.
  struct Completion {
    u32 count = 0, last_command = 0;
    u32 tag = 0;  // tag of the last entry that ran work instead of only writing a stamp
  };

  constexpr explicit DataMaster(GpuDataMaster number) : number(number) {}

  const GpuDataMaster number;
  // The data master's number in events, which use another order.
  u32 record() const { return number == kCompute ? 2 : 1 - number; }

  // A group of instances that work together. A channel uses only one group at a time, and the progress of each group is
  // checked separately.
  static constexpr u32 kMaxInstanceGroups = 2;
  u32 instance_group(u32 instance) const { return number == kPixel && instance == 2 ? 1 : 0; }
  u32 group(u32 index) const;  // a mask of the group's instances; 0 if there is no such group

  // These functions run on the background thread. accept() returns whether the entry's work may begin; the entry's
  // stream and instances are already set. complete() returns false while the host has to acknowledge a message about
  // the work. on_entries_completed() is called after a channel's entries were completed.
  virtual bool accept(Channel& channel, Entry& entry) = 0;
  virtual bool complete(Channel& channel, Entry& entry) = 0;
  virtual void on_entries_completed(const Completion&, Channel&) {}
  virtual void end_completion_pass() {}  // called after the completed work of all channels was handled

  // These functions run on the interrupt thread. may_begin() returns whether accepted work can begin now.
  // can_ignore_barrier() returns whether work can begin before the condition of this barrier is fulfilled.
  virtual bool may_begin(Channel&, Entry&) { return true; }
  virtual bool can_ignore_barrier(const Entry&, const GpuBarrier&) const { return false; }
  virtual void prepare_dispatch() {}              // called before work is selected
  virtual void select_instance_registers(u32) {}  // selects the instance whose registers the GPU shows

  // Returns whether the instance runs work, according to its record in the host's memory.
  virtual bool is_running(u32 instance) const = 0;
  // Requests that the GPU stop the instance's work and store its state. Returns false if the work had not begun or is
  // already being stopped.
  virtual bool stop(u32 instance, u32 reason) = 0;
  // Marks the instance's work as lost after the GPU was restarted. Its stream detects that when it continues.
  virtual void mark_work_lost(u32 instance) = 0;
  virtual void mark_stopped_work_lost(Entry&) {
  }  // marks work as lost that was stopped before the GPU was restarted
  // Returns for each group of instances whether its work makes progress.
  virtual std::span<GpuQueueProgress> progress() const = 0;

  struct Instance {
    Entry* entry = nullptr;
    u32 awaited = 0;        // interrupts that its stream waits for; only valid for instances in `waiting`
    u32 sequence = 0;       // increases with each start
    bool restarts = false;  // its entry begins again instead of retiring
  };
  Instance instances[3];
  u32 enabled = 0, active = 0, waiting = 0, being_stopped = 0;  // a bit for each instance
  // The instances reserved for channels whose work runs beside other work (GpuChannelContext::runs_aside).
  u32 aside = 0;
  u32 usual = 0;      // the instances for all other work
  u32 preferred = 0;  // instances that kpqRunningEntries() visits first
  u32 starts = 0;
  bool is_ready = false;        // set when the GPU is switched on
  bool is_parked = false;       // no new work may begin
  bool has_ended_pass = false;  // no new work may begin before the next kpqCompletionPass()
  u64 last_activity_time = 0;

  // The command that ends work stores the work's stamp and the stamp's address here. The command that later retires the
  // work writes the stamp to memory.
  u32* stamp_word = nullptr;
  u32 stamp = 0;

  void reset();  // ends all work, and enables the instances that the host's configuration allows
  u32 available_instances_mask() const { return enabled & ~active; }
  u32 allocate_instance(Entry& entry);  // selects a free instance that the channel may use
  void release(u32 instance);
  // Calls visit(instance) for the active instances in the mask `among`, beginning with the oldest work.
  template <typename Visit>
  void kpqRunningEntries(u32 among, Visit visit) const;

 protected:
  // Returns whether the host still has to acknowledge a GpuAcknowledgementRequest. Until then, no more of the channel's
  // work can be completed.
  static bool awaits_answer(const Channel& channel);
};

// Defined in data_masters/, which has a folder for each data master.
extern DataMaster* const kpqDataMasters[kDataMasterCount];

bool has_active_instance();
void kpqSchedulerReset();  // resets all data masters after a recovery
void kpqSchedulerStart();  // resets all data masters and marks them as ready; call when the GPU was switched on

template <typename Visit>
void DataMaster::kpqRunningEntries(u32 among, Visit visit) const {
  for (u32 left = among & active; left;) {
    const u32 candidates = left & preferred ? left & preferred : left;
    u32 oldest = 3;
    for (u32 i = 0; i < 3; ++i)
      if (candidates >> i & 1 &&
          (oldest == 3 || static_cast<s32>(instances[i].sequence - instances[oldest].sequence) < 0))
        oldest = i;
    visit(oldest);
    left &= ~(1u << oldest) & active;  // `visit` may have ended other work
  }
}
