#include "neural/engine/hardware/execution_loop.h"

#include "kernel/exceptions/interrupts.h"
#include "neural/framework/platform/devices.h"

namespace {
constexpr u32 kPriority = 57, kStackSize = 8 << 10;
constexpr u32 kMostPending = 0xFFFF;  // task descriptors in a queue

// Every place in the engine has a network number of its own, from 1 on.
constexpr u32 network_at(u32 queue, u32 slot) { return 1 + queue * kQueueSlots + slot; }
}  // namespace

ExecutionLoop::ExecutionLoop(Listener listener, void* context)
    : CObject("QtxEngine", nullptr),
      workloop(name(), kPriority, kStackSize),
      listener_(listener),
      context_(context),
      engine_(map_registers(neural_engine_registers)),
      events_(workloop, *this) {
  KSQ_interrupt_attach(
      neural_engine_line,
      [](void* events) {
        ignore(KSQ_interrupt_disable(neural_engine_line));
        decltype(events_)::request(events);
      },
      &events_);
  ignore(KSQ_interrupt_enable(neural_engine_line));
}

void ExecutionLoop::submit(Request& request) {
  const GateGuard gate(workloop);
  Job& job = *request.job;
  if (!job.waiting.is_empty() || !job.admits(request)) return job.waiting.append(&request);
  job.queue = request.queue;
  ++job.under_way;
  ready_[request.queue].append(&request);
  refill();
}

void ExecutionLoop::refill() {
  for (u32 queue = kTaskQueues; queue-- > 0;)
    for (u32 slot = 0; slot < kQueueSlots; ++slot) {
      Request* const next = ready_[queue].first_or_null();
      if (!next || running_[queue][slot]) continue;
      if (engine_.pending(queue) + next->descriptor_count > kMostPending) break;
      List<Request, Request>::remove(next);
      push(*next, slot);
    }
}

void ExecutionLoop::push(Request& request, u32 slot) {
  const u32 network = network_at(request.queue, slot);
  auto& header = *reinterpret_cast<DescriptorHeader*>(request.descriptor);
  header.identity.network = network;
  finish_register_accesses();  // the engine reads it next
  running_[request.queue][slot] = &request;
  engine_.enqueue(request, slot, network);
  tell(request, kCallStarted);
}

void ExecutionLoop::handle_events() {
  while (const auto event = engine_.take_event())
    if (event->type == EngineEvent::kFinished) finish(event->network);
  engine_.acknowledge_events();
  ignore(KSQ_interrupt_enable(neural_engine_line));
}

void ExecutionLoop::finish(u32 network) {
  const u32 place = network - 1, queue = place / kQueueSlots, slot = place % kQueueSlots;
  if (place >= kTaskQueues * kQueueSlots || !running_[queue][slot]) return;  // not one of ours
  Request& request = *running_[queue][slot];
  running_[queue][slot] = nullptr;
  engine_.clear(queue, slot);

  Job& job = *request.job;
  --job.under_way;
  tell(request, kCallDone);
  while (Request* const next = job.waiting.first_or_null()) {
    if (!job.admits(*next)) break;
    List<Request, Request>::remove(next);
    job.queue = next->queue;
    ++job.under_way;
    ready_[next->queue].append(next);
  }
  refill();
  ignore(_ksq_workloop_wakeup(&job, 0));
}

void ExecutionLoop::end(Job& job) {
  const GateGuard gate(workloop);
  for (Request& request : job.waiting) {
    List<Request, Request>::remove(&request);
    tell(request, kCallFailed);
  }
  for (Request& request : ready_[job.queue]) {
    if (request.job != &job) continue;
    List<Request, Request>::remove(&request);
    --job.under_way;
    tell(request, kCallFailed);
  }
  while (job.under_way) ignore(_ksq_workloop_sleep(&workloop, &job));
}
