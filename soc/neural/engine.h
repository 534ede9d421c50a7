// Model of the neural engine, as its controller sees it. Networks are added to its eight queues. For each network, the
// engine follows a chain of task descriptors in memory. It runs one task at a time, from the queue with the highest
// priority; it changes to another queue only after tasks that allow this. It reports the events that the descriptors
// request and records all memory accesses. A network ends early if it uses an address whose base register is not set.
// `compute` calculates the results of a network.
#pragma once
#include <deque>
#include <functional>
#include <vector>

#include "soc/alarm.h"
#include "soc/neural/task.h"
#include "soc/storage.h"

namespace soc {

struct EngineAccess {
  enum Kind { kFetched, kRead, kWritten } kind;  // kFetched: a descriptor was read
  u64 address;
  u32 size;
};

struct EngineRun {
  u32 queue, slot, network;
  // Address and size of the first descriptor, and the length of the chain.
  u32 descriptor, first_size, descriptor_count;
  std::array<u32, 8> bars;  // the base addresses that the network may use
  Time queued, started, ended;
  std::vector<EngineAccess> accesses;
};

class NeuralEngine : public RegisterStorage {
 public:
  using Event = EngineEvent::Type;
  using enum EngineEvent::Type;

  explicit NeuralEngine(ChipInterface& chip);

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  std::function<void(const EngineRun& run)> compute;
  std::vector<EngineRun> runs;  // networks that have ended
  u32 aborted = 0;              // number of networks that were aborted

  Time task_time = 10 * kMicrosecond;
  bool ends_networks = false;  // whether running networks continue to their end when the queues are disabled

  // Simulated faults. A network that hangs blocks the engine until the core is reset.
  std::function<bool(const EngineRun& run)> hangs;
  void push_event(Event type, u32 network, u32 task);
  void push_debug_event(u32 type, u32 network, u32 task, u32 previous_queue = 0);
  void set_status(u32 status);  // can also raise the interrupt of an event that was already read

  void reset_core();        // aborts the running network
  void set_power(bool on);  // without power, the core loses its registers; those of the task manager remain
  bool has_power() const { return has_power_; }

 private:
  static constexpr u32 kQueueCount = 8, kSlotsPerQueue = 2, kMaxEvents = 64;
  struct Network {
    EngineRun run;
    u32 next, next_size;  // address and size of the next descriptor
    u32 tasks = 0;        // number of tasks started
    DescriptorHeader task{};
    std::array<EngineTransfer, EngineTransfer::kTransferCount> transfers{};
  };
  struct DebugEvent {
    u32 word;
    u64 time;
  };

  void enqueue(u32 queue);
  void abort(u32 queue);
  void run_next_task();
  u32 highest_priority_queue() const;
  // Returns false if the base address of a descriptor or of its data is missing.
  bool begin_task(Network& network);
  void load_registers(Network& network, std::span<const u32> words);
  bool transfer(Network& network);
  void end_task();
  void finish_network_run(u32 queue);
  u64 read_event();
  u64 read_debug_event(u64 offset);
  u32 pending(u32 queue) const;

  ChipInterface& chip_;
  RegisterStorage core_;
  bool has_power_ = true;
  std::deque<Network> queues_[kQueueCount];
  // The time when the engine takes over the network that was enqueued last. Until then, the register at
  // kPendingNetworkOffset contains the size of this network.
  Time accept_time_[kQueueCount] = {};
  u32 current_ = kQueueCount;  // the queue whose task is running or ran last
  bool is_running_ = false, is_aborting_ = false;
  std::deque<u32> events_;
  std::deque<DebugEvent> debug_events_;
  u32 status_ = 0;
  Alarm task_ends_{chip_, [this] { end_task(); }};
};

}  // namespace soc
