#include "gpu/scheduling/retire.h"

#include "gpu/scheduling/gpu_time.h"
#include "gpu/threads/events.h"
#include "gpu/work/data_master.h"
#include "gpu/work/stamps.h"

void kpqStampRetire(DataMaster& master, u32 instance, RetireMode mode) {
  Entry& entry = *master.instances[instance].entry;
  Channel& channel = kpqChannels[entry.channel];
  const bool restarts = master.instances[instance].restarts;
  if (entry.is_being_stopped) --channel.being_stopped;
  entry.is_being_stopped = false;
  master.release(instance);
  if (mode == RetireMode::kStop) {
    kpqEntryRequeue(entry);
  } else if (restarts) {
    entry.cursor = 0;
    entry.partial_render = 0;
    entry.state = Entry::kAccepted;
    kpqChannelSets.to_dispatch.add(entry.channel);
  } else {
    kpqStampWrite(entry, master.stamp_word, master.stamp);
  }
}

void kpqEntryRequeue(Entry& entry) {
  entry.state = Entry::kStopped;
  kpqChannelSets.to_resume.add(entry.channel);
}

void kpqInstanceRelease(DataMaster& master, u32 instance) {
  Entry& entry = *master.instances[instance].entry;
  kpqAccountDataMaster(master.number, instance, kpqChannels[entry.channel].context);
  entry.cursor = 0;
  kpqStampRetire(master, instance, RetireMode::kStop);
  kpqRunWork();
}
