// The neural engine as its controller sees it: networks are handed to its task queues, and it tells of their ends. It
// runs one at a time, the most urgent first, and what a network does is up to whoever connects `compute`.
#pragma once
#include <deque>
#include <functional>
#include <vector>

#include "soc/core/core.h"
#include "soc/interrupt_controller.h"
#include "soc/storage.h"

namespace soc {

struct EngineRun {
  u32 queue, slot, network;
  u32 descriptor, descriptor_count;  // address and length of its list
  std::array<u32, 8> bars;           // the addresses that it may use
  Time queued, started, ended;
};

class NeuralEngine : public Storage {
 public:
  static constexpr Time kDescriptorTime = 10 * kMicrosecond;

  NeuralEngine(Core& core, InterruptController& interrupts) : core_(core), interrupts_(interrupts) {}

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  std::function<void(const EngineRun& run)> compute;
  std::vector<EngineRun> runs;  // those that have ended

 private:
  static constexpr u32 kQueues = 8, kSlots = 2;

  void enqueue(u32 queue);
  void run_next();
  void finish();
  void update_line();

  Core& core_;
  InterruptController& interrupts_;
  std::deque<EngineRun> waiting_[kQueues];
  std::optional<EngineRun> running_;
  std::deque<u32> events_;
};

}  // namespace soc
