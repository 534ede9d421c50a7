// A data master runs work of one kind on its instances. What they do alike is told here and in work/; what each does in
// its own way are the virtual functions, which stand in a folder for each. Nobody else asks which one it is.
//
// All of it belongs to whoever has kpqWorkStateLock.
#pragma once
#include <span>

#include "gpu/protocol/data_masters.h"
#include "gpu/work/channel.h"

class DataMaster {
 public:
  // Completed entries of a channel, counted until its end.
  struct Completion {
    u32 count = 0, last_command = 0;
    u32 tag = 0;  // of the last target
  };

  constexpr explicit DataMaster(GpuDataMaster number) : number(number) {}

  const GpuDataMaster number;
  u32 record() const { return number == kCompute ? 2 : 1 - number; }  // its number in events

  // Instances that work together. A channel keeps to one group while it has work there, and each has its own progress.
  static constexpr u32 kMostGroups = 2;
  u32 group_of(u32 instance) const { return number == kPixel && instance == 2 ? 1 : 0; }
  u32 group(u32 index) const;  // its instances, 0 behind the last one

  // Background thread. Whether work may begin: its stream and instances are known already. Then whether it may be
  // completed, or the host has to answer something first; and the end of a channel's completed entries.
  virtual bool accept(Channel& channel, Entry& entry) = 0;
  virtual bool complete(Channel& channel, Entry& entry) = 0;
  virtual void end_completion(const Completion&, Channel&) {}
  virtual void end_pass() {}  // after the last channel

  // Interrupt thread. Whether accepted work can begin; although this is missing, too.
  virtual bool may_begin(Channel&, Entry&) { return true; }
  virtual bool can_begin_without(const Entry&, const GpuBarrier&) const { return false; }
  virtual void prepare_pass() {}  // before work is picked
  virtual void select(u32) {}     // whose registers the GPU shows

  // What an instance does, as its record in the host's memory says.
  virtual bool is_running(u32 instance) const = 0;
  // Asks the GPU to stop it; it ends with its work stored. False: it had not begun, or is stopped already.
  virtual bool stop(u32 instance, u32 reason) = 0;
  // The GPU has been restarted: what ran there is lost, and its stream finds that when it goes on.
  virtual void lose(u32 instance) = 0;
  virtual void lose_stopped(Entry&) {}  // the same for work that was to go on later
  // Whether its queues come forward: the instance groups of the data master.
  virtual std::span<GpuProgress> progress() const = 0;

  struct Instance {
    Entry* entry = nullptr;
    u32 awaited = 0;        // interrupts that it goes on with; see `waiting`
    u32 sequence = 0;       // of its start
    bool restarts = false;  // its entry begins anew instead of retiring
  };
  Instance instances[3];
  u32 enabled = 0, active = 0, waiting = 0, being_stopped = 0;  // instances, a bit each
  u32 aside = 0;                                                // those for work that runs beside the others
  u32 usual = 0;                                                // and those for all other work
  u32 preferred = 0;                                            // go first where the oldest does
  u32 starts = 0;
  bool is_ready = false;        // since the GPU was last powered up
  bool is_parked = false;       // nothing new begins
  bool has_ended_pass = false;  // the same, until the next pass
  u64 last_activity = 0;

  // Prepared by the command that ends work, written by the one that retires it.
  u32* stamp_word = nullptr;
  u32 stamp = 0;

  void reset();  // nothing runs, and what may run is as the host's configuration says
  u32 free_instances() const { return enabled & ~active; }
  u32 take_instance(Entry& entry);  // a free one that its channel may use
  void release(u32 instance);
  // The active ones among these, oldest first. Calls visit(instance).
  template <typename Visit>
  void kpqRunningEntries(u32 among, Visit visit) const;

 protected:
  static bool awaits_answer(const Channel& channel);  // the host's, before more of its work is completed
};

// The list is defined in data_masters/, where each of them has a folder.
extern DataMaster* const kpqDataMasters[kDataMasters];

bool is_anything_active();
void kpqSchedulerReset();  // all of them; a recovery is over
void kpqSchedulerStart();  // the same, and they are ready: whenever the GPU is powered up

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
    left &= ~(1u << oldest) & active;  // a visit may end others
  }
}
