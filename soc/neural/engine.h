// The neural engine as its controller sees it. Networks are handed to its eight queues, and it follows their chains of
// task descriptors in memory: one task at a time, of the most urgent queue, which changes only behind tasks that allow
// it. It tells of what their headers ask for, and notes all memory that they make it touch. A network ends with the first
// address that has no base. What a network computes is up to whoever connects `compute`.
#pragma once
#include <deque>
#include <functional>
#include <vector>

#include "soc/alarm.h"
#include "soc/neural/task.h"
#include "soc/storage.h"

namespace soc {

struct EngineAccess {
  enum Kind { kFetched, kRead, kWritten } kind;  // the first: a descriptor
  u64 address;
  u32 size;
};

struct EngineRun {
  u32 queue, slot, network;
  u32 descriptor, first_size, descriptor_count;  // the first one's address, and the length of the chain
  std::array<u32, 8> bars;                       // the base addresses that it may use
  Time queued, started, ended;
  std::vector<EngineAccess> accesses;
};

class NeuralEngine : public Storage {
 public:
  using Event = EngineEvent::Type;
  using enum EngineEvent::Type;

  explicit NeuralEngine(Surroundings& chip);

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  std::function<void(const EngineRun& run)> compute;
  std::vector<EngineRun> runs;  // those that have ended
  u32 aborted = 0;              // those that were not let to

  Time task_time = 10 * kMicrosecond;
  bool ends_networks = false;  // that have begun, although its queues are disabled

  // What may go wrong. A network hangs until the core is reset.
  std::function<bool(const EngineRun& run)> hangs;
  void tell(Event type, u32 network, u32 task);
  void tell_debug(u32 type, u32 network, u32 task, u32 previous_queue = 0);

  void reset_core();        // the network that runs is lost
  void set_power(bool on);  // without it the core has no registers; the task manager keeps its own
  bool has_power() const { return has_power_; }

 private:
  static constexpr u32 kQueues = 8, kSlots = 2, kMostEvents = 64;
  struct Network {
    EngineRun run;
    u32 next, next_size;  // descriptor
    u32 tasks = 0;        // begun
    DescriptorHeader task{};
    std::array<EngineTransfer, EngineTransfer::kMost> transfers{};
  };
  struct DebugEvent {
    u32 word;
    u64 time;
  };

  void enqueue(u32 queue);
  void abort(u32 queue);
  void go_on();
  u32 most_urgent() const;
  bool begin_task(Network& network);  // false: it has an address without a base
  void load_registers(Network& network, std::span<const u32> words);
  bool transfer(Network& network);
  void end_task();
  void end_network(u32 queue);
  u64 read_event();
  u64 read_debug_event(u64 offset);
  void set_status(u32 status);
  u32 pending(u32 queue) const;

  Surroundings& chip_;
  Storage core_;
  bool has_power_ = true;
  std::deque<Network> queues_[kQueues];
  Time taken_over_[kQueues] = {};  // until then the last list counts as pending
  u32 current_ = kQueues;          // whose task runs, or ran last
  bool runs_ = false, aborts_ = false;
  std::deque<u32> events_;
  std::deque<DebugEvent> debug_events_;
  u32 status_ = 0;
  Alarm task_ends_{chip_, [this] { end_task(); }};
};

}  // namespace soc
