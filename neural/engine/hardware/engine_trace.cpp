// Trace messages about requests on their way through the queues.
#include "neural/engine/hardware/y59_execution_loop.h"
#include "neural/framework/reports/trace_buffer.h"

const char* CQtxEngineExeLoopY59::isHWReady(const _sEngineRequest& request) const {
  const u32 queue = request.hwPriority;
  const Job& job = jobs_[request.userId][request.jobId];
  if (isAllIdle) return "[isHWReady] ready!";
  if (!ready_[queue].is_empty()) return "[isHWReady] priority queue is full!";
  if (!job.waiting.is_empty()) return "[isHWReady] job queue is full!";
  if (running_[queue][0] && running_[queue][1]) return "[isHWReady] no free slot!";
  return job.accepts_request(request) ? "[isHWReady] ready!" : "[isHWReady] schedule info is not available!";
}

void CQtxEngineExeLoopY59::trace_queued_work() const {
  bool is_idle = true;
  for (u32 queue = 0; queue < kPriorityCount; ++queue) {
    long waiting = 0;
    for (const _sEngineRequest* i = ready_[queue].first_or_null(); i; i = ready_[queue].after(i)) ++waiting;
    const auto& [first, second] = running_[queue];
    const u32 pending = pVrbDrv.getTQCount(queue);
    if (waiting) NEURAL_TRACE(*this, "check the cache q: idx=%2d, pending_job_cnt=%ld", queue, waiting);
    if (first || second)
      NEURAL_TRACE(*this, "check HW slot: queue_idx=%2d, slot_status: [0]=%d, [1]=%d", queue,
                   first != nullptr, second != nullptr);
    if (pending)
      NEURAL_TRACE(*this, "check HW pending TD count: queue_idx=%2d, pendingTDCount=%d", queue, pending);
    is_idle = is_idle && !waiting && !first && !second && !pending;
  }
  if (is_idle) NEURAL_TRACE(*this, "isQtxIdle return true");
}
