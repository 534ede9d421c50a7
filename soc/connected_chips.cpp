#include "soc/connected_chips.h"

#include <algorithm>
#include <utility>

namespace soc {

// Carries messages in one direction. While the reader's queue is full, further messages stay in the writer's queue.
struct ConnectedChips::MessageChannel {
  MessageChannel(Core& writer, MailboxPeer& from, Core& reader, MailboxPeer& to) : from(from), to(to) {
    from.on_message([this, &writer, &reader] {
      reader.at(std::max(writer.now() + kMessageLatency, reader.now()), [this] {
        ++arrived;
        deliver();
      });
    });
    to.on_space_available([this] { deliver(); });
  }
  void deliver() {
    for (; arrived && to.can_send(); --arrived)
      if (const auto message = from.receive()) to.send(*message);
  }

  MailboxPeer &from, &to;
  u32 arrived = 0;
};

ConnectedChips::ConnectedChips(Core& first, Core& second) : cores_{&first, &second} {
  for (const int core : {0, 1}) attach_core(core);
}

void ConnectedChips::attach_core(int core) {
  std::function<Time()>& run_limit = cores_[core]->run_limit;
  run_limit = [this, core, others = std::move(run_limit)] {
    const Time own = synchronize(core);
    return others ? std::min(own, others()) : own;
  };
  std::function<void()>& before_access = cores_[core]->before_access;
  before_access = [this, core, others = std::move(before_access)] {
    copy_shared_memory_to(core);
    if (others) others();
  };
}

ConnectedChips::~ConnectedChips() = default;

void ConnectedChips::connect(MailboxPeer& first, MailboxPeer& second) {
  wires_.push_back(std::make_unique<MessageChannel>(*cores_[0], first, *cores_[1], second));
  wires_.push_back(std::make_unique<MessageChannel>(*cores_[1], second, *cores_[0], first));
}

void ConnectedChips::share_memory(u64 address, u64 size) {
  constexpr u64 kUnit = 2 << 20;
  SharedRegion region;
  for (int i = 0; i < 2; ++i) {
    if (cores_[i]->memory(address, size).empty()) {
      const u64 start = address / kUnit * kUnit;
      cores_[i]->add_memory(start, (address + size - start + kUnit - 1) / kUnit * kUnit);
    }
    region.bytes[i] = cores_[i]->memory(address, size);
  }
  regions_.push_back(region);
}

void ConnectedChips::copy_shared_memory_to(int core) {
  if (std::exchange(latest_, core) == core) return;
  for (const SharedRegion& region : regions_)
    std::ranges::copy(region.bytes[1 - core], region.bytes[core].begin());
}

// Lets the other core catch up with the leader. Returns the time until which the leader may then run, because the other
// core cannot influence it before. A sleeping core does nothing until a message or its timer wakes it, so the cores
// only alternate in short steps while both are busy.
Time ConnectedChips::synchronize(int leader) {
  if (is_running_other_) return kNever;
  const Core& core = *cores_[leader];
  Core& other = *cores_[1 - leader];
  if (other.now() + kMessageLatency <= core.now()) {
    if (other.next_activity_time() <= core.now()) copy_shared_memory_to(1 - leader);
    run_other_core_until(other, core.now());
  }
  copy_shared_memory_to(leader);
  return other.next_activity_time() + kMessageLatency;
}

void ConnectedChips::run_other_core_until(Core& core, Time until) {
  const struct Guard {
    explicit Guard(bool& flag) : flag(flag) { flag = true; }
    ~Guard() { flag = false; }
    bool& flag;
  } guard(is_running_other_);
  core.run_until(until);
}

}  // namespace soc
