// Limits the number of cores that run at the same time. A running core uses two processors of the PC: one for the
// emulator, and one for the thread that answers it. More cores than half the number of processors would slow all of
// them down considerably. The slots are shared by all processes; if none is free, a core waits.
#pragma once

namespace soc {

// Each core has a CoreRunSlotLease as long as it exists. The process keeps the slots of finished runs until its last
// CoreRunSlotLease is destroyed, since releasing them between short runs would take longer than the runs.
class CoreRunSlotLease {
 public:
  CoreRunSlotLease();  // waits until the process has a slot, since starting an emulator also needs a processor
  ~CoreRunSlotLease();
  CoreRunSlotLease(const CoreRunSlotLease&) = delete;
};

// Held during a run. If the run of one core starts another core and waits for it, both share one slot.
class CoreRunSlot {
 public:
  CoreRunSlot();
  ~CoreRunSlot();
  CoreRunSlot(const CoreRunSlot&) = delete;

 private:
  int file_;
};

}  // namespace soc
