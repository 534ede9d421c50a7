#include "neural/engine/hardware/y59_execution_loop.h"

#include <bit>

#include "kernel/devices/interrupt_lines.h"
#include "neural/engine/hardware/engine_trace_points.h"
#include "neural/engine/hardware/power_control.h"
#include "neural/engine/reports/debug_events.h"
#include "neural/framework/platform/devices.h"
#include "neural/framework/platform/isr_manager.h"
#include "neural/framework/reports/trace_buffer.h"
#include "neural/framework/tasks/task_pool.h"

namespace {
constexpr u32 kTaskPriority = 57, kStackSize = 8 << 10;

// Registers the handler with the interrupt manager, which counts interrupts for the host. Returns false if there are
// too many handlers.
bool attach_interrupt(u32 line, CISRManager::Handler handler, void* context) {
  const u32 number = line & 0xFFFF;
  if (!CISRManager::instance->Register(number, handler, context)) return false;
  CISRManager::instance->Unmask(number);
  return true;
}
}  // namespace

CQtxEngineExeLoopY59::CQtxEngineExeLoopY59()
    : CQtxEngineExeLoop("QtxEngine", nullptr),
      workloop_(name(), kTaskPriority, kStackSize),
      pVrbDrv(map_registers(neural_engine_registers)),
      pVrbTDDrv(pVrbDrv.registers()),
      core_(pVrbDrv.registers(), map_registers(neural_core_registers)),
      events_(pVrbDrv.registers()),
      tunables_(TunableManager::Create(QtxVersionGet(), this)),
      event_task_(workloop_, *this),
      debug_event_task_(workloop_, *this),
      timed_out_(workloop_, *this),
      power_off_task_(workloop_, *this) {
  CTaskPool::instance->Adopt(workloop_.thread);
  pFrameDoneTimer.callback = timed_out_.request;
  pFrameDoneTimer.argument = &timed_out_;
  power_off_timer_.callback = power_off_task_.request;
  power_off_timer_.argument = &power_off_task_;
  ZQM_ASSERT_TEXT(attach_interrupt(neural_engine_line, EventIsr, this), "intHandler");
  ZQM_ASSERT_TEXT(attach_interrupt(neural_debug_line, DbgEventIsr, this), "dbgQintHandler");
}

// The interrupt line stays disabled until its events have been read.
int CQtxEngineExeLoopY59::EventIsr(void* loop) {
  ignore(KSQ_interrupt_disable(neural_engine_line));
  auto& task = static_cast<CQtxEngineExeLoopY59*>(loop)->event_task_;
  task.request(&task);
  return 1;
}
int CQtxEngineExeLoopY59::DbgEventIsr(void* loop) {
  ignore(KSQ_interrupt_disable(neural_debug_line));
  auto& task = static_cast<CQtxEngineExeLoopY59*>(loop)->debug_event_task_;
  task.request(&task);
  return 1;
}

int CQtxEngineExeLoopY59::SendHWRequest(u32 user, _sEngineRequest& request, u32 job) {
  if (request.hwPriority >= kPriorityCount || !CVrbTMDrvY59::can_enqueue(request.hwSetInfo)) return -1;
  trace_point(EngineTrace::kRequestBegin);
  const GateGuard gate(workloop_);
  request.userId = user;
  request.jobId = job;
  request.nid = 0;
  request.dbgEventIdx = CIndexPool::invalidIndex;
  request.isLastTDFetched = request.isLastTDCompleted = request.isAborting = request.has_failed = false;
  NEURAL_TRACE(*this, "ExeLoop Request Received");
  NEURAL_TRACE(*this, "%s", isHWReady(request));
  trace_point(EngineTrace::kRequestReceived, request.hwPriority, user + request.hwPriority * kClientCount);
  Job& own = job_of(request);
  if (!own.waiting.is_empty() || !own.accepts_request(request)) {
    own.waiting.append(&request);
    NEURAL_TRACE(*this, "Cached the Server Request to Job queue");
  } else {
    add_ready_request(request);
    if (isAllIdle) powerUpQtx();
    refill_queues();
    NEURAL_TRACE(*this,
                 request.nid ? "Executed the Server Request" : "Cached the Server Request to Priority queue");
  }
  trace_point(EngineTrace::kRequestEnd);
  return 0;
}

void CQtxEngineExeLoopY59::add_ready_request(_sEngineRequest& request) {
  Job& job = job_of(request);
  job.priority = request.hwPriority;
  ++job.count;
  ready_[request.hwPriority].append(&request);
  has_ready_ |= 1u << request.hwPriority;
}

// Moves ready requests into free slots of the engine's queues, beginning with the most urgent queue.
void CQtxEngineExeLoopY59::refill_queues() {
  for (u32 left = has_ready_; left;) {
    const u32 queue = static_cast<u32>(std::bit_width(left)) - 1;
    left &= ~(1u << queue);
    refill_queues(queue);
    if (ready_[queue].is_empty()) has_ready_ &= ~(1u << queue);
  }
}

void CQtxEngineExeLoopY59::refill_queues(u32 queue) {
  for (u32 slot = 0; slot < kQueueSlotCount; ++slot) {
    if (running_[queue][slot]) continue;
    _sEngineRequest* const next = ready_[queue].first_or_null();
    if (!next) return;
    if (pVrbDrv.getTQCount(queue) + next->hwSetInfo.totTdNbr > kMaxQueuedTasks) {
      NEURAL_TRACE(*this, "[isHWReady] TQ%d TD count is full!", queue);
      return;
    }
    RequestList::remove(next);
    push(*next, slot);
  }
}

void CQtxEngineExeLoopY59::push(_sEngineRequest& request, u32 slot) {
  request.nid = static_cast<u32>(networks_.Get()) + 1;
  by_network_[request.nid] = &request;
  open_debug_entry(request);
  tasks_in_engine_ += request.hwSetInfo.totTdNbr;
  if (needs_debug_interrupts()) ignore(KSQ_interrupt_enable(neural_debug_line));
  enqueue(request, slot);
  notify_client(request, kRequestPushed);
}

void CQtxEngineExeLoopY59::open_debug_entry(_sEngineRequest& request) const {
  if (auto* const manager = CQtxDebugEventsManager::instance)
    request.dbgEventIdx =
        manager->allocDbgEventIdx(request.nid, request.hwSetInfo.totTdNbr, request.statsBuffer);
}

void CQtxEngineExeLoopY59::enqueue(_sEngineRequest& request, u32 slot) {
  const u32 queue = request.hwPriority;
  NEURAL_TRACE(*this, "Priority %d Slot %d", queue, slot);
  pVrbTDDrv.AssignNID(reinterpret_cast<void*>(request.hwSetInfo.tdAddress), request.hwSetInfo.tdSize,
                      request.nid);
  running_[queue][slot] = &request;
  if (networks_.used_count() == 1) record_progress();
  pVrbDrv.enqueueTM(request.hwSetInfo, queue, slot, request.nid);
  if (modeConfig.resetMode == 1) KSQ_timer_call_after(&pFrameDoneTimer, kStallCheckDelay);
}

void CQtxEngineExeLoopY59::handle_events() {
  process_events();
  end_failed_requests();
  ignore(KSQ_interrupt_enable(neural_engine_line));
  schedule_power_off();
}

void CQtxEngineExeLoopY59::handle_debug_events() {
  NEURAL_TRACE(*this, "Debug Queue Interrupt trigger");
  process_debug_events();
  if (needs_debug_interrupts()) ignore(KSQ_interrupt_enable(neural_debug_line));
}

// Debug events contain their time, so it is usually enough to read them when a network ends. They need interrupts of
// their own only if the engine's buffer could overflow before that, or if each task switch is to be displayed.
bool CQtxEngineExeLoopY59::needs_debug_interrupts() const {
  constexpr u32 kMaxKept = 0xFFF;
  return modeConfig.taskSwitchEventDisp || tasks_in_engine_ > kMaxKept / kDebugEventTypeCount;
}
void CQtxEngineExeLoopY59::setTaskSwitchEventDisp(u8 on) {
  modeConfig.taskSwitchEventDisp = on;
  if (on) ignore(KSQ_interrupt_enable(neural_debug_line));
}

void CQtxEngineExeLoopY59::trace_event(EngineEvent event, bool is_aborted) const {
  trace_point(EngineTrace::kHardwareEventHandled);
  NEURAL_TRACE(*this, "[EventInfo] event %d nid %d tid %d irq %d aborted %d", +event.type, +event.network,
               +event.task, events_.status(), is_aborted);
}

void CQtxEngineExeLoopY59::process_events() {
  events_.drain([this](EngineEvent event) {
    trace_event(event, false);
    _sEngineRequest* const request = find_request_of_network(event.network);
    if (!request) {
      ZQM_ERROR(*this, "an event of a network that does not run: %#x", event.word);
      return;
    }
    if (event.type == EngineEvent::kCommitted) request->isLastTDFetched = true;
    if (event.type == EngineEvent::kAddressError) {
      request->has_failed = true;
      has_failed_requests_ = true;
    }
    if (event.type == EngineEvent::kFinished)
      finish(*request, request->has_failed ? kRequestAborted : kRequestDone);
  });
}

void CQtxEngineExeLoopY59::finish(_sEngineRequest& request, eEngineRequestCallBackEvent event) {
  const u32 queue = request.hwPriority, slot = running_[queue][1] == &request;
  NEURAL_TRACE(*this, "    Found Matched Priority %d Slot %d", queue, slot);
  request.isLastTDCompleted = true;
  record_progress();
  pVrbDrv.ClearNID(queue, slot, request.nid);
  process_debug_events();  // the host must get a call's debug events before the call's end
  running_[queue][slot] = nullptr;
  tasks_in_engine_ -= request.hwSetInfo.totTdNbr;
  by_network_[request.nid] = nullptr;
  networks_.Return(request.nid - 1);
  const _sEngineRequest* const other = running_[queue][slot ^ 1];
  if (request.isAborting && !(other && other->isAborting)) pVrbDrv.RestoreQueuePriorityFromFlush(queue);

  Job& job = job_of(request);
  --job.count;
  const u64 debug_entry = request.dbgEventIdx;
  const u32 listing = request.dbgEventCfg;
  notify_client(request, event);
  if (debug_entry != CIndexPool::invalidIndex) {
    CQtxDebugEventsManager::instance->print(debug_entry, listing);
    CQtxDebugEventsManager::instance->freeDbgEventPoolIdx(debug_entry);
  }
  while (_sEngineRequest* const next = job.waiting.first_or_null()) {
    if (!job.accepts_request(*next)) break;
    RequestList::remove(next);
    add_ready_request(*next);
  }
  refill_queues();
}

void CQtxEngineExeLoopY59::process_debug_events() {
  events_.drain_debug_events([this](const EngineDebugEvent& reported) {
    const _sEngineRequest* const request = find_request_of_network(reported.event.network);
    if (!request) return;
    NEURAL_TRACE(*this, "DebugInfo event %d nid %d tid %d irq %d", +reported.event.type,
                 +reported.event.network, +reported.event.task, events_.status());
    if (modeConfig.taskSwitchEventDisp) printTaskSwitchEvent(reported, *request);
    if (request->dbgEventIdx != CIndexPool::invalidIndex)
      CQtxDebugEventsManager::instance->addEntry(request->dbgEventIdx, reported);
  });
}

void CQtxEngineExeLoopY59::printTaskSwitchEvent(const EngineDebugEvent& reported,
                                                const _sEngineRequest& request) const {
  const u32 type = reported.event.type, task = reported.event.task, network = reported.event.network;
  const auto time = static_cast<long long>(reported.time);
  const auto print = [&](const char* format) {
    CLogger::Print(format, task, network, request.progId, request.procId, request.hwPriority, time);
  };
  if (type == EngineEvent::kTaskSwitched && task)
    CLogger::Print(
        "[QTX_TM_EVENT_TASK_SWITCH]: tid=%3d, nid=%3d, prevTQ=%3d, progId=%3d, procId=%3d, currTQ=%d, "
        "timeStamp=%lld\n",
        task, network, +reported.event.previous_queue, request.progId, request.procId, request.hwPriority,
        time);
  if (type == EngineEvent::kStarted && !task)
    print(
        "[QTX_TM_EVENT_START]:       tid=%3d, nid=%3d, progId=%3d, procId=%3d, currTQ=%d, timeStamp=%lld\n");
  if (type == EngineEvent::kFinished && task == request.hwSetInfo.totTdNbr - 1)
    print(
        "[QTX_TM_EVENT_FINISH]:      tid=%3d, nid=%3d, progId=%3d, procId=%3d, currTQ=%d, timeStamp=%lld\n");
}

void CQtxEngineExeLoopY59::handleResetSimple() {
  NEURAL_TRACE(*this, "Timeout Interrupt trigger");
  if (modeConfig.resetMode != 1) return;
  for (auto& queue : running_)
    for (_sEngineRequest* const request : queue)
      if (request) return notify_client(*request, kEngineReset, running_);
}

// Returns whether the engine is idle. It may stay busy for a while after it has reported the end of a network. If it
// makes no progress at all, it counts as idle, so that nothing waits for it forever.
bool CQtxEngineExeLoopY59::isQtxIdle() {
  if (debug_level() & kTraceTextsEnabled) trace_queued_work();
  return !networks_.used_count() && (pVrbDrv.is_idle() || has_stalled());
}

// Called when a network ends, and when a network enters the idle engine.
void CQtxEngineExeLoopY59::record_progress() {
  last_progress_ = _ksq_timebase_now();
  last_task_ = kNoTask;
}
bool CQtxEngineExeLoopY59::has_stalled() {
  const u64 now = _ksq_timebase_now(), timeout = last_task_ == kNoTask ? kStallCheckDelay : kMaxTaskTime;
  if (now - last_progress_ <= _ksq_timer_us_to_ticks(timeout)) return false;
  u32 network, task;
  pVrbDrv.GetLastCommittedTDInfo(&network, &task);
  const u32 committed = network << 16 | task;
  if (std::exchange(last_task_, committed) == committed) return true;
  last_progress_ = now;
  return false;
}

// Powers the engine off after a delay, so that the host is notified first and can send its next call.
void CQtxEngineExeLoopY59::schedule_power_off(u64 microseconds) {
  if (!networks_.used_count()) KSQ_timer_call_after(&power_off_timer_, microseconds);
}

void CQtxEngineExeLoopY59::power_off_if_idle() {
  constexpr u64 kPause = 10'000;
  if (isAllIdle) return;
  powerDownQtx();
  if (isAllIdle)
    ignore(_ksq_workloop_wakeup(&running_, 0));
  else
    schedule_power_off(kPause);
}

void CQtxEngineExeLoopY59::powerUpQtx() {
  const GateGuard gate(workloop_);
  isAllIdle = false;
  auto* const power = CPowerControlService::instance;
  if (power && !power->is_on() && power->PowerUp()) tunables_->ReloadTunables();
}

void CQtxEngineExeLoopY59::powerDownQtx() {
  const GateGuard gate(workloop_);
  if (!isQtxIdle()) return;
  if (!isAllIdle && !pVrbDrv.is_idle()) reset_core();
  isAllIdle = true;
  KSQ_timer_cancel(&pFrameDoneTimer);
  auto* const power = CPowerControlService::instance;
  if (power && power->is_on()) power->PowerDown();
}

bool CQtxEngineExeLoopY59::WaitAllIdle() {
  constexpr u64 kPause = 2000;
  const GateGuard gate(workloop_);
  for (power_off_if_idle(); !isAllIdle; power_off_if_idle()) {
    if (networks_.used_count() && has_stalled()) return false;
    ignore(_ksq_workloop_sleep_timeout(&workloop_, &running_, kPause));
  }
  return true;
}

bool CQtxEngineExeLoopY59::is_making_progress() {
  const GateGuard gate(workloop_);
  return networks_.used_count() && !has_stalled();
}

void CQtxEngineExeLoopY59::Reset() {
  const GateGuard gate(workloop_);
  ignore(KSQ_interrupt_enable(neural_engine_line));
  ignore(KSQ_interrupt_enable(neural_debug_line));
  pVrbDrv.Reset();
  tunables_->Reset();
  const auto* const power = CPowerControlService::instance;
  // If the engine is off, the tunables are written when it is powered on.
  if (!power || power->is_on()) tunables_->ReloadTunables();
}
