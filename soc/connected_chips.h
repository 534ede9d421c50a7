// Connects two simulated chips and keeps their clocks together, so that messages and shared memory arrive at the right
// time. Running one of them also runs the other.
//
//   soc::ConnectedChips coupling(hub.core, sensing.core);
//   coupling.connect(hub.link(1).peer, sensing.host);
//   coupling.share_memory(pool, 12288);
//   hub.core.run_for(soc::kMillisecond);
//
// Shared memory is copied whenever the other chip starts to run. So both see all writes in the same order.
//
// A chip may be connected to several others, with a coupling for each. The connections must not form a circle.
#pragma once
#include <memory>
#include <vector>

#include "soc/core/core.h"
#include "soc/mailbox_peer.h"

namespace soc {

class ConnectedChips {
 public:
  // Transfer time of a message. Also the time by which one chip may run ahead of the other while both are busy.
  static constexpr Time kMessageLatency = 5 * kMicrosecond;

  ConnectedChips(Core& first, Core& second);  // this object must exist as long as the cores run
  ~ConnectedChips();
  ConnectedChips(const ConnectedChips&) = delete;

  // Connects a mailbox of the first chip with one of the second chip. A mailbox has two ends: one for the chip's own
  // core, and one for its partner. Pass the partner's end of each mailbox.
  void connect(MailboxPeer& first, MailboxPeer& second);
  // Shares the memory at this physical address. Adds it to a chip that has no memory there.
  void share_memory(u64 address, u64 size);

 private:
  struct MessageChannel;
  struct SharedRegion {
    std::span<std::byte> bytes[2];
  };

  void attach_core(int core);
  Time synchronize(int leader);
  void run_other_core_until(Core& core, Time until);
  void copy_shared_memory_to(int core);

  Core* const cores_[2];
  std::vector<std::unique_ptr<MessageChannel>> wires_;
  std::vector<SharedRegion> regions_;
  int latest_ = 0;  // index of the core that ran last and has the current memory content
  bool is_running_other_ = false;
};

}  // namespace soc
