// Brings requests to the engine, the most urgent first, and hears from it when they are done. The workloop's gate
// serialises whoever calls with the engine's events.
#pragma once
#include "neural/engine/hardware/task_queues.h"
#include "neural/framework/objects/duty.h"
#include "neural/framework/objects/object.h"

class ExecutionLoop : public CObject {
 public:
  // Called inside the gate. After kCallDone and kCallFailed the request is the caller's again.
  using Listener = void (*)(void* context, Request& request, ProgramEventStatus status);

  ExecutionLoop(Listener listener, void* context);

  void submit(Request& request);
  void end(Job& job);  // drops what waits, and returns when nothing of the job is under way

  Workloop workloop;

 private:
  void refill();
  void push(Request& request, u32 slot);
  void handle_events();
  void finish(u32 network);
  void tell(Request& request, ProgramEventStatus status) { listener_(context_, request, status); }

  const Listener listener_;
  void* const context_;
  TaskQueues engine_;
  List<Request, Request> ready_[kTaskQueues];
  Request* running_[kTaskQueues][kQueueSlots] = {};
  Duty<ExecutionLoop, &ExecutionLoop::handle_events> events_;
};
