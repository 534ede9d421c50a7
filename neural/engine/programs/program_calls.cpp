// Submits calls to the engine and handles their results.
#include <algorithm>
#include <bit>

#include "kernel/threads/wait.h"
#include "neural/engine/programs/program_manager.h"
#include "neural/engine/programs/program_trace.h"
#include "neural/engine/reports/debug_events.h"
#include "neural/engine/reports/program_files.h"
#include "neural/engine/software/graph_engine.h"
#include "neural/protocol/commands.h"
#include "neural/protocol/statistics.h"

bool CQtxProgramManager::RunProc(const ProcedureCall& call, bool notifies_start, bool notifies_end) {
  trace(ProgramTraceEvent::kRunBegin, call.program, call.process, call.uuid >> 32, call.uuid);
  if (saves_calls_ || auxValue != kNoId) clear_outputs(call);
  _sEngineRequest* const request = RunProcInternal(call);
  bool is_running = false;
  if (request) {
    request->notifies_start = notifies_start;
    request->notifies_end = notifies_end;
    if (saves_calls_ || saves_statistics_)
      processes_[call.process]->saved[request->id].reset(new SavedCall(call));
    is_running = add_statistics(*request, call) && submit(*request);
    if (!is_running) end_call(*request);
  }
  if (!is_running) {
    events_.ProgramEvent(call.program, call.process, call.procedure, call.uuid, kCallFailed);
    information_.reportProcedure(kCallHasFailed);
  }
  trace(ProgramTraceEvent::kRunEnd, call.program, call.process, call.uuid >> 32, call.uuid);
  if (is_running) information_.printCommandInfo(CVRB_CMD_PROCEDURE_CALL, &call);
  return is_running;
}

bool CQtxProgramManager::RunProc2(const ProcedureCall& call, _sEngineRequest::CallEventCallback callback,
                                  void* context, void* argument) {
  trace(ProgramTraceEvent::kManagerRunBegin, call.program, call.process, call.uuid >> 32, call.uuid);
  _sEngineRequest* const request = RunProcInternal(call);
  bool is_running = false;
  if (request) {
    request->event_callback = callback;
    request->call_context = context;
    request->call_argument = argument;
    is_running = submit(*request);
    if (!is_running) end_call(*request);
  }
  if (!is_running) {
    if (callback)
      callback(call.program, call.process, call.procedure, call.uuid, kCallFailed, context, argument);
    information_.reportProcedure(kCallHasFailed);
  }
  // If the call is refused, this function ends with kRunEnd although the call has not run: host tools expect this trace
  // point.
  trace(is_running ? ProgramTraceEvent::kManagerRunEnd : ProgramTraceEvent::kRunEnd, call.program,
        call.process, call.uuid >> 32, call.uuid);
  return is_running;
}

bool CQtxProgramManager::wait_for_free_call_slots(u32 program, u32 number, u32 calls,
                                                  u32 microseconds) const {
  const Process* process;
  {
    const CScopedLock guard(mutex);
    process = GetProcInfo(number, program);
  }
  const auto has_free_calls = [=] { return std::popcount(process->free_calls) >= static_cast<int>(calls); };
  return process && wait_until(process, microseconds, has_free_calls);
}

void CQtxProgramManager::clear_outputs(const ProcedureCall& call) const {
  for (u32 i = 0; i < std::min(call.buffer_count, kMaxCallBuffers); ++i)
    if (call.buffers[i].type == kOutputBufferType)
      HostMemory(call.buffers[i].address, call.buffers[i].size).clear();
}

// Maps the buffer for the call's statistics. Returns false if the buffer is too small. If it cannot be mapped, the call
// runs without statistics.
bool CQtxProgramManager::add_statistics(_sEngineRequest& request, const ProcedureCall& call) {
  const ProgramBuffer& wanted = call.statistics;
  if (!is_present(wanted) || !wanted.size) return true;
  auto& memory = processes_[call.process]->statistics[request.id].emplace(wanted.address, wanted.size);
  if (!memory) {
    ZQM_ERROR(*this, "[Fail] Map StatsBuffer (addr:0x%llx, size:0x%llx)", 0ull + wanted.address,
              0ull + wanted.size);
    return true;
  }
  if (memory.size() < kMinStatisticsSize) {
    ZQM_MESSAGE(
        "stats buffer size is not enough: size=%lld, statsData=%d, statsDescrptor=%d, statsDataDbgEvent=%d\n",
        0ll + static_cast<s64>(memory.size()), 32, 8, 12);
    return false;
  }
  const u32 events_size = static_cast<u32>(memory.size() - sizeof(CallStatistics));
  // Keeps what the host has written to the unused field.
  memory.write(CallStatistics{.version = CallStatistics::kVersion,
                              .unused = memory.read<u16>(offsetof(CallStatistics, unused)),
                              .program = call.program,
                              .process = call.process,
                              .procedure = call.procedure,
                              .uuid = call.uuid,
                              .priority = call.priority,
                              .one = 1,
                              .events = sizeof(CallStatistics),
                              .events_size = events_size});
  // Initialises the counts: the host reads them even if the call is aborted before the engine starts it.
  memory.write(DebugEventArea{debug_event_capacity(memory.size()), 0, 0}, sizeof(CallStatistics));
  NEURAL_TRACE(*this, "debug event buffer: offset=%d, size=%d", static_cast<int>(sizeof(CallStatistics)),
               events_size);
  request.statsBuffer = &memory;
  return true;
}

// Must be called without the manager's lock.
bool CQtxProgramManager::submit(_sEngineRequest& request) {
  if (!bypasses_graph_engine_)
    return CQtxGraphEngine::instance && CQtxGraphEngine::sendGraphEngineReq(request) == 0;
  if (request.is_software) {
    ZQM_MESSAGE("bypass mode only works for type0 or type3\n");
    return false;
  }
  return client_.Request(request, request.procId);
}

void CQtxProgramManager::QtxCallBack(_sEngineRequest& request, eEngineRequestCallBackEvent event,
                                     void* extra) {
  CQtxProgramManager& manager = *mInstance;
  const u32 program = request.progId, process = request.procId;
  const u64 uuid = request.userWord;
  // Hosts expect no trace point for the end after they were notified of a reset.
  const bool notifies_reset = event == kEngineReset && !request.event_callback;
  trace(ProgramTraceEvent::kCallbackBegin, program, process, uuid >> 32, uuid);
  manager.handle_event(request, event, extra);
  if (!notifies_reset) trace(ProgramTraceEvent::kCallbackEnd, program, process, uuid >> 32, uuid);
}

// The clients that are notified of a call's end may start the next call at once, so the call's slot is released first.
void CQtxProgramManager::handle_event(_sEngineRequest& request, eEngineRequestCallBackEvent event,
                                      void* extra) {
  const bool has_ended = event == kRequestDone || event == kRequestAborted;
  if (event == kRequestDone) {
    save_call(request);
    information_.reportProcedure(kCallCompleted);
  }
  if (const auto callback = request.event_callback) {
    void *const context = request.call_context, *const argument = request.call_argument;
    const u32 program = request.progId, process = request.procId, procedure = request.procedureId;
    const u64 uuid = request.userWord;
    if (has_ended) end_call(request);
    if (event != kRequestAborted) callback(program, process, procedure, uuid, event, context, argument);
  } else if (event == kEngineReset) {
    notify_reset(static_cast<_sEngineRequest* const*>(extra));
  } else {
    // Unmaps the statistics buffer of an ended call before the host is notified.
    if (has_ended) processes_[request.procId]->statistics[request.id].reset();
    if (has_ended ? request.notifies_end : request.notifies_start) notify_client(request, event);
    if (has_ended) end_call(request);
  }
}

// Reports a call's event to the host. If debug events of the types 10 to 12 have occurred during the call, the first
// one of each type is reported before.
void CQtxProgramManager::notify_client(const _sEngineRequest& request, eEngineRequestCallBackEvent event) {
  constexpr u32 kFirstType = 10, kKinds = 3;
  const auto* const debug_events = CQtxDebugEventsManager::instance;
  const bool has_debug_events = event != kRequestPushed && request.dbgEventIdx != CIndexPool::invalidIndex;
  for (u32 kind = 0; has_debug_events && kind < kKinds; ++kind)
    if (debug_events->getDebugEventCount(request.dbgEventIdx, kFirstType + kind))
      events_.DbgEvent(request.progId, request.procId, request.procedureId,
                       debug_events->getDebugEventFirstTID(request.dbgEventIdx, kFirstType + kind),
                       request.userWord, kind);
  events_.ProgramEvent(request.progId, request.procId, request.procedureId, request.userWord, event);
}

// Notifies the host that the engine was reset, and of the programs of all requests in the engine.
void CQtxProgramManager::notify_reset(_sEngineRequest* const* running) {
  u16 programs[ResetNotification::kMaxPrograms];
  std::transform(running, running + std::size(programs), programs, [](const _sEngineRequest* request) {
    return static_cast<u16>(request ? request->progId : kNoId);
  });
  events_.signalResetNotification(true, true, programs);
}

void CQtxProgramManager::save_call(const _sEngineRequest& request) const {
  const auto& call = processes_[request.procId]->saved[request.id];
  if (!call) return;
  if (saves_calls_) SaveProcedureCall(call->record);
  if (saves_statistics_) SaveStatsBuffer(call->record);
}

void CQtxProgramManager::end_call(const _sEngineRequest& request) {
  const CScopedLock guard(mutex);
  Process& process = *processes_[request.procId];
  process.statistics[request.id].reset();
  process.saved[request.id].reset();
  process.free_calls |= 1u << request.id;
  ignore(_ksq_thread_wakeup_all(&process));
}
