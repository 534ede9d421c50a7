// The engine's task manager: eight queues with room for two networks each, and the events of what they do.
#pragma once
#include <optional>

#include "common/fields.h"
#include "kernel/devices/window.h"
#include "neural/engine/hardware/request.h"

constexpr u32 kTaskQueues = 8, kQueueSlots = 2;

union EngineEvent {
  static constexpr u32 offset = 0x1D018;  // reading takes it
  static constexpr u32 kFinished = 5;     // of its types
  u32 word = 0;
  Field32<0, 15> task;
  Field32<16, 23> network;
  Field32<24, 27> type;
};

class TaskQueues {
 public:
  explicit TaskQueues(Registers engine);

  u32 pending(u32 queue) const;  // task descriptors that wait
  void enqueue(const sQtxEngineRequest& request, u32 queue, u32 slot, u32 network);
  void clear(u32 queue, u32 slot);  // a network that has finished
  std::optional<EngineEvent> take_event();
  void acknowledge_events();

 private:
  const Registers engine_;
};
