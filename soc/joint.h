// Two chips in common time: while one runs, the other keeps pace, so that a word or a byte from one is at the other when
// it would be. Whoever runs either of them runs both.
//
//   soc::Joint joint(hub.core, sensing.core);
//   joint.connect(hub.link(1).peer, sensing.host);
//   joint.share(pool, 12288);
//   hub.core.run_for(soc::kMillisecond);
//
// Memory changes hands when the chips do, which is often enough for both to see one order of all that is written.
//
// A chip may have several neighbours, with a joint to each; but there is one way only from any chip to any other.
#pragma once
#include <memory>
#include <vector>

#include "soc/core/core.h"
#include "soc/correspondent.h"

namespace soc {

class Joint {
 public:
  // Of a word, and the most that a chip is ahead of a busy one.
  static constexpr Time kLatency = 5 * kMicrosecond;

  Joint(Core& first, Core& second);  // it must be there as long as they run
  ~Joint();
  Joint(const Joint&) = delete;

  // A mailbox of the first chip and one of the second, by what is on their far sides.
  void connect(Correspondent& first, Correspondent& second);
  // Memory that both see at this physical address. A chip that has none there gets some.
  void share(u64 address, u64 size);

 private:
  struct Wire;
  struct Region {
    std::span<std::byte> bytes[2];
  };

  void join(int core);
  Time keep_pace(int leader);
  void follow(Core& core, Time until);
  void hand_memory_to(int core);

  Core* const cores_[2];
  std::vector<std::unique_ptr<Wire>> wires_;
  std::vector<Region> regions_;
  int latest_ = 0;  // who has run last and has all that is written
  bool is_following_ = false;
};

}  // namespace soc
