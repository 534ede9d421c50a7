#include "neural/engine/hardware/y59_execution_loop.h"

#include "kernel/exceptions/interrupts.h"
#include "neural/framework/platform/devices.h"

namespace {
constexpr u32 kPriority = 57, kStackSize = 8 << 10;
constexpr u32 kMostPending = 0xFFFF;  // task descriptors in a queue

// Every place in the engine has a network number of its own, from 1 on.
constexpr u32 network_at(u32 queue, u32 slot) { return 1 + queue * kQueueSlots + slot; }
}  // namespace

CQtxEngineExeLoopY59::CQtxEngineExeLoopY59()
    : CQtxEngineExeLoop("QtxEngine", nullptr),
      workloop_(name(), kPriority, kStackSize),
      engine_(map_registers(neural_engine_registers)),
      events_(workloop_, *this) {
  KSQ_interrupt_attach(
      neural_engine_line,
      [](void* events) {
        ignore(KSQ_interrupt_disable(neural_engine_line));
        decltype(events_)::request(events);
      },
      &events_);
  ignore(KSQ_interrupt_enable(neural_engine_line));
}

int CQtxEngineExeLoopY59::SendHWRequest(u32 user, _sEngineRequest& request, u32 job) {
  const GateGuard gate(workloop_);
  request.userId = user;
  request.jobId = job;
  Job& own = job_of(request);
  if (!own.waiting.is_empty() || !own.admits(request)) {
    own.waiting.append(&request);
    return 0;
  }
  make_ready(request);
  refill();
  return 0;
}

void CQtxEngineExeLoopY59::make_ready(_sEngineRequest& request) {
  Job& job = job_of(request);
  job.priority = request.hwPriority;
  ++job.count;
  ready_[request.hwPriority].append(&request);
}

void CQtxEngineExeLoopY59::refill() {
  for (u32 queue = kTaskQueues; queue-- > 0;)
    for (u32 slot = 0; slot < kQueueSlots; ++slot) {
      _sEngineRequest* const next = ready_[queue].first_or_null();
      if (!next || running_[queue][slot]) continue;
      if (engine_.pending(queue) + next->hwSetInfo.totTdNbr > kMostPending) break;
      RequestList::remove(next);
      push(*next, slot);
    }
}

void CQtxEngineExeLoopY59::push(_sEngineRequest& request, u32 slot) {
  const u32 queue = request.hwPriority;
  request.nid = network_at(queue, slot);
  reinterpret_cast<DescriptorHeader*>(request.hwSetInfo.tdAddress)->identity.network = request.nid;
  finish_register_accesses();  // the engine reads it next
  running_[queue][slot] = &request;
  engine_.enqueue(request.hwSetInfo, queue, slot, request.nid);
  tell(request, kRequestPushed);
}

void CQtxEngineExeLoopY59::handle_events() {
  while (const auto event = engine_.take_event())
    if (event->type == EngineEvent::kFinished) finish(event->network);
  engine_.acknowledge_events();
  ignore(KSQ_interrupt_enable(neural_engine_line));
  if (isQtxIdle()) ignore(_ksq_workloop_wakeup(&running_, 0));
}

void CQtxEngineExeLoopY59::finish(u32 network) {
  const u32 place = network - 1, queue = place / kQueueSlots, slot = place % kQueueSlots;
  if (place >= kTaskQueues * kQueueSlots || !running_[queue][slot]) return;  // not one of ours
  _sEngineRequest& request = *std::exchange(running_[queue][slot], nullptr);
  engine_.clear(queue, slot);

  Job& job = job_of(request);
  --job.count;
  tell(request, kRequestDone);
  while (_sEngineRequest* const next = job.waiting.first_or_null()) {
    if (!job.admits(*next)) break;
    RequestList::remove(next);
    make_ready(*next);
  }
  refill();
}

void CQtxEngineExeLoopY59::drop(_sEngineRequest& request) {
  RequestList::remove(&request);
  tell(request, kRequestAborted);
}

int CQtxEngineExeLoopY59::SendAbortRequest(u32 user, u32 number) {
  const GateGuard gate(workloop_);
  Job& job = jobs_[user][number];
  for (_sEngineRequest& request : ready_[job.priority]) {
    if (&job_of(request) != &job) continue;
    --job.count;
    drop(request);
  }
  for (_sEngineRequest& request : job.waiting) drop(request);
  return 0;
}

bool CQtxEngineExeLoopY59::isQtxIdle() const {
  for (u32 queue = 0; queue < kTaskQueues; ++queue) {
    if (!ready_[queue].is_empty()) return false;
    for (const _sEngineRequest* const request : running_[queue])
      if (request) return false;
  }
  return true;
}

void CQtxEngineExeLoopY59::WaitAllIdle() {
  const GateGuard gate(workloop_);
  while (!isQtxIdle()) ignore(_ksq_workloop_sleep(&workloop_, &running_));
}
