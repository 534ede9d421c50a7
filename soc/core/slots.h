// A running core keeps two processors of the PC busy: the emulator, and the thread that answers it. More cores at once
// than half the processors would make all of them many times slower, so there are just so many slots, for all
// processes together. Whoever finds none free waits.
#pragma once

namespace soc {

// Held by each core for as long as it exists. The process keeps the slots that its cores have used until the last one
// goes, since giving them back between short runs would cost more than the runs.
class SlotUser {
 public:
  SlotUser();  // waits until the process has a slot: starting an emulator is work too
  ~SlotUser();
  SlotUser(const SlotUser&) = delete;
};

// Held during a run. A core that runs another one meanwhile waits for it, so both need one slot.
class Slot {
 public:
  Slot();
  ~Slot();
  Slot(const Slot&) = delete;

 private:
  int file_;
};

}  // namespace soc
