// Aborts the requests of a job. Those that the engine already has are either completed soon or removed together with
// their queue.
#include <algorithm>

#include "neural/engine/hardware/engine_trace_points.h"
#include "neural/engine/hardware/y59_execution_loop.h"
#include "neural/engine/reports/debug_events.h"
#include "neural/engine/reports/program_info.h"
#include "neural/framework/reports/trace_buffer.h"

int CQtxEngineExeLoopY59::SendAbortRequest(u32 user, u32 number) {
  trace_point(EngineTrace::kAbortBegin);
  const GateGuard gate(workloop_);
  Job& job = jobs_[user][number];
  for (_sEngineRequest& request : ready_[job.priority]) {
    if (&job_of(request) != &job) continue;
    --job.count;
    drop_request(request);
  }
  for (_sEngineRequest& request : job.waiting) drop_request(request);
  if (job.count) {
    if (modeConfig.abortMode)
      handleAbort_abortRaisePriority(job);
    else
      handleAbort_raisePriority(job);
  }
  end_failed_requests();
  schedule_power_off();
  trace_point(EngineTrace::kAbortEnd);
  return 0;
}

void CQtxEngineExeLoopY59::drop_request(_sEngineRequest& request) {
  RequestList::remove(&request);
  notify_client(request, kRequestAborted);
}

void CQtxEngineExeLoopY59::raise_priority(_sEngineRequest& request) {
  pVrbDrv.RaiseQueuePriorityForFlush(request.hwPriority);
  request.isAborting = true;
}

void CQtxEngineExeLoopY59::handleAbort_raisePriority(const Job& job) {
  const auto is_own = [&](const _sEngineRequest& request) { return &job_of(request) == &job; };
  for (_sEngineRequest* const request : running_[job.priority]) {
    if (!request || !is_own(*request)) continue;
    if (request->isAborting && has_stalled()) return abort_queue(job.priority, is_own);
    raise_priority(*request);
  }
}

// Aborts a job's requests at once if their queue contains no request of another job, or if the engine has stalled.
// Otherwise lets them complete, and raises the priority of their queue, so that this happens soon. All requests of a
// job that are in the engine are in the same queue.
void CQtxEngineExeLoopY59::handleAbort_abortRaisePriority(const Job& job) {
  const auto is_own = [&](const _sEngineRequest& request) { return &job_of(request) == &job; };
  _sEngineRequest *own = nullptr, *neighbour = nullptr;
  for (_sEngineRequest* const request : running_[job.priority])
    if (request) (is_own(*request) ? own : neighbour) = request;
  NEURAL_TRACE(*this, "reqMatched %d foundQueue %d slotMatched %d", job.count, job.priority,
               running_[job.priority][1] == own);
  auto* const information = CQtxProgramInfo::instance;
  if (!neighbour || (own->isAborting && has_stalled())) {
    if (information) information->reportAbort(eProcedureAbort_hard, job.count);
    return abort_queue(job.priority, is_own);
  }
  if (own->isAborting) return;  // the abort is already under way
  if (information) information->reportAbort(eProcedureAbort_soft, 0);
  raise_priority(*own);
}

// Returns whether the engine has already begun the next network of the request's queue.
bool CQtxEngineExeLoopY59::has_left_engine(const _sEngineRequest& request) const {
  u32 network, task;
  pVrbDrv.GetLastCommittedTDInfo(&network, &task);
  const _sEngineRequest* const last = find_request_of_network(network);
  return last && last != &request && last->hwPriority == request.hwPriority;
}

// Ends a request whose network the engine will not report as finished. Traces contain an event for the end of each
// network, so they need one for this network, too.
void CQtxEngineExeLoopY59::finish_aborted(_sEngineRequest& request) {
  EngineEvent end;
  end.type = EngineEvent::kFinished;
  end.network = request.nid;
  trace_event(end, true);
  finish(request, kRequestAborted);
}

// After an error, the engine may have stopped, continue with the network, or have begun the next one. In the last case,
// the queue is not aborted, because this would restart the next network.
void CQtxEngineExeLoopY59::end_failed_requests() {
  const auto has_failed = [](const _sEngineRequest* request) { return request && request->has_failed; };
  while (std::exchange(has_failed_requests_, false))
    for (u32 queue = 0; queue < kPriorityCount; ++queue) {
      for (_sEngineRequest* const request : running_[queue])
        if (has_failed(request) && has_left_engine(*request)) finish_aborted(*request);
      if (std::ranges::any_of(running_[queue], has_failed))
        abort_queue(queue, [=](const _sEngineRequest& request) { return has_failed(&request); });
    }
}

// Adds a request to the engine again after its queue was aborted. Discards the debug events of the aborted run, since
// the statistics only have room for those of one run.
void CQtxEngineExeLoopY59::restart(_sEngineRequest& request, u32 slot) {
  if (request.dbgEventIdx != CIndexPool::invalidIndex) {
    process_debug_events();
    CQtxDebugEventsManager::instance->freeDbgEventPoolIdx(request.dbgEventIdx);
    open_debug_entry(request);
  }
  enqueue(request, slot);
  if (request.isAborting) pVrbDrv.RaiseQueuePriorityForFlush(request.hwPriority);
}

// Removes the requests for which `should_abort` returns true from a queue of the engine, and restarts the queue's other
// requests. If the engine hangs in a network of another queue, that network is aborted as well.
template <typename Filter>
void CQtxEngineExeLoopY59::abort_queue(u32 queue, Filter should_abort) {
  NEURAL_TRACE(*this, "[ABORT] queue %d reqMatched ? %d", queue,
               static_cast<int>(std::ranges::count_if(running_[queue], [&](const _sEngineRequest* request) {
                 return request && should_abort(*request);
               })));
  _sEngineRequest* const lost = stop_engine(queue);
  _sEngineRequest* const taken_out[kQueueSlotCount] = {running_[queue][0], running_[queue][1]};
  process_events();  // some requests may have ended before the abort
  if (lost && lost->hwPriority != queue && !lost->isLastTDCompleted) finish_aborted(*lost);
  for (u32 slot = 0; slot < kQueueSlotCount; ++slot) {
    _sEngineRequest* const request = taken_out[slot];
    if (!request || request != running_[queue][slot]) continue;
    if (should_abort(*request)) {
      NEURAL_TRACE(*this, "ABORT queue %d slot %d (nid %d)", queue, slot, request->nid);
      finish_aborted(*request);
    } else {
      restart(*request, slot);
    }
  }
}

void CQtxEngineExeLoopY59::reset_core() {
  core_.Reset();
  tunables_->ReloadTunables();
}

// Waits until the engine is idle; the running network may complete meanwhile. Returns false if the engine stays at one
// task for too long.
bool CQtxEngineExeLoopY59::wait_until_idle_or_stalled() const {
  u32 network, task;
  pVrbDrv.GetLastCommittedTDInfo(&network, &task);
  while (!pVrbDrv.waitTMIdle(kMaxTaskTime / 1000)) {
    const u32 network_before = network, task_before = task;
    pVrbDrv.GetLastCommittedTDInfo(&network, &task);
    if (network == network_before && task == task_before) return false;
  }
  return true;
}

// Removes the networks of a queue from the engine. Returns the request in which the engine hung, or null.
_sEngineRequest* CQtxEngineExeLoopY59::stop_engine(u32 queue) {
  u32 network, task;
  pVrbDrv.DisableTQs();
  const bool hangs = !wait_until_idle_or_stalled();
  pVrbDrv.GetLastCommittedTDInfo(&network, &task);
  _sEngineRequest* const last = find_request_of_network(network);
  if (hangs) reset_core();
  pVrbDrv.AbortTQ(queue);
  if (last && last->hwPriority == queue && core_.isRewindMode()) reset_core();
  pVrbDrv.EnableTQs();
  return hangs ? last : nullptr;
}
