#include "gpu/streams/stream.h"

#include "gpu/scheduling/preemption.h"
#include "gpu/scheduling/retire.h"
#include "gpu/threads/events.h"
#include "kernel/crash.h"

void Stream::finish(GpuPointer<u32> stamp_word, u32 stamp) {
  data_master.stamp_word = host_record(stamp_word);
  data_master.stamp = stamp;
  kpqPostEvent(kpqBackground, 1 << data_master.number);
}

Stream::Action Stream::stop(s32 resume) {
  record_stopping_time(data_master.number, entry);
  return defer_start(resume);
}

Stream::Action Stream::defer_start(s32 resume) {
  entry.cursor += static_cast<u32>(resume);
  kpqStampRetire(data_master, instance, RetireMode::kStop);
  return kReturn;
}

Stream::Action Stream::repeat_after_interrupts(u32 interrupts) {
  data_master.waiting |= 1 << instance;
  data_master.instances[instance].awaited = interrupts;
  return kReturn;
}

void Stream::abort_invalid_address(u64 address) {
  KSQ_abort("A command stream leads to VA_%llX, which is not its own",
            static_cast<unsigned long long>(address));
}
