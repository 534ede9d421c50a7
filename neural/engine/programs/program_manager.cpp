#include "neural/engine/programs/program_manager.h"

#include <algorithm>
#include <bit>

#include "kernel/threads/wait.h"
#include "neural/engine/reports/debug_events.h"
#include "neural/protocol/statistics.h"

namespace {
constexpr u32 kTag = 0x50524F43;        // "PROC"
constexpr u32 kDescriptorSpace = 1024;  // for one
constexpr u32 kLeastUrgent = 7;
constexpr u32 kAllCalls = (1 << CQtxProgramManager::kCallsPerProcess) - 1;

u64 descriptor_offset(const Program& program, u32 request, u32 operation) {
  return u64{kDescriptorSpace} * (request * program.operation_count() + operation);
}
}  // namespace

CQtxProgramManager::CQtxProgramManager(CPlatformEnvironment& environment)
    : CObject("Prgm", nullptr),
      host_(environment.shared_memory),
      client_("this", nullptr, kProcesses, CQtxEngineExeLoop::kPriorities, QtxCallBack),
      events_(environment.channels[kEventChannel], host_) {
  mInstance = this;
}

u32 CQtxProgramManager::AddProgram(const ProgramLoad& record) {
  const CScopedLock guard(mutex);
  const u64 id = program_ids_.Get();
  if (id == CIndexPool::invalidIndex) return kNoId;
  auto* const program = new Program;
  if (!program->load(record)) {
    delete program;
    program_ids_.Return(id);
    return kNoId;
  }
  programs_[id] = program;
  return static_cast<u32>(id);
}

bool CQtxProgramManager::DeleteProgram(u32 program) {
  const CScopedLock guard(mutex);
  if (program >= kPrograms || !programs_[program]) return false;
  if (std::ranges::any_of(processes_,
                          [&](const Process* process) { return process && process->program == program; }))
    return false;
  delete programs_[program];
  programs_[program] = nullptr;
  program_ids_.Return(program);
  return true;
}

CQtxProgramManager::Process::Process(u32 program, CSharedMemory& host, u64 size)
    : program(program), descriptors(host, size, kTag) {}

u32 CQtxProgramManager::CreateProcess(u32 number) {
  const CScopedLock guard(mutex);
  if (number >= kPrograms || !programs_[number]) return kNoId;
  const Program& program = *programs_[number];
  const u64 id = process_ids_.Get();
  if (id == CIndexPool::invalidIndex) return kNoId;
  const u64 size = descriptor_offset(program, kCallsPerProcess, 0);
  auto* const process = new Process(number, host_, size + kDescriptorSpace);
  if (!process->descriptors.address()) {
    delete process;
    process_ids_.Return(id);
    return kNoId;
  }
  for (u32 i = 0; i < program.operation_count(); ++i) {
    const auto& operation = program.operation(i);
    const HostMemory first(program.text() + operation.first, operation.first_size);
    for (u32 request = 0; request < kCallsPerProcess; ++request)
      first.read(
          0, reinterpret_cast<void*>(process->descriptors.address() + descriptor_offset(program, request, i)),
          operation.first_size);
  }
  processes_[id] = process;
  return static_cast<u32>(id);
}

CQtxProgramManager::Process* CQtxProgramManager::find_process(u32 program, u32 process) const {
  if (process >= kProcesses || !processes_[process]) return nullptr;
  return processes_[process]->program == program ? processes_[process] : nullptr;
}

bool CQtxProgramManager::TerminateProcess(u32 program, u32 number) {
  Process* const process = find_process(program, number);
  if (!process) return false;
  constexpr u32 kPatience = 2000;  // microseconds; a network that hangs ends only when it is asked again
  do client_.RequestAbort(number);
  while (!wait_until(process, kPatience, [process] { return process->free_calls == kAllCalls; }));
  const CScopedLock guard(mutex);  // who has freed the last one still holds it
  delete process;
  processes_[number] = nullptr;
  process_ids_.Return(number);
  return true;
}

_sEngineRequest* CQtxProgramManager::build(const ProcedureCall& call) {
  const CScopedLock guard(mutex);
  Process* const process = find_process(call.program, call.process);
  if (!process) return nullptr;
  if (!process->free_calls) {
    CLogger::Print("No resource for new Procedure call.");
    return nullptr;
  }
  const u32 slot = static_cast<u32>(std::countr_zero(process->free_calls));
  _sEngineRequest& request = process->requests[slot];
  request = {};
  const Program& program = *programs_[call.program];
  const auto* const operation = program.prepare(call, request.hwSetInfo.bar);
  if (!operation) return nullptr;
  const u64 offset = descriptor_offset(program, slot, static_cast<u32>(operation - &program.operation(0)));
  request.id = slot;
  request.hwSetInfo.tdAddress = process->descriptors.address() + offset;
  request.hwSetInfo.tdSize = operation->first_size;
  request.hwSetInfo.totTdNbr = operation->descriptor_count;
  request.userWord = call.uuid;
  request.progId = call.program;
  request.procId = call.process;
  request.procedureId = call.procedure;
  request.hwPriority = kLeastUrgent - call.priority;
  request.dbgEventCfg = dbgEventCfg;
  process->free_calls &= ~(1u << slot);
  return &request;
}

bool CQtxProgramManager::add_statistics(_sEngineRequest& request, const ProcedureCall& call) {
  const ProgramBuffer& wanted = call.statistics;
  if (!(wanted.valid & 1) || !wanted.address || !wanted.size) return true;
  auto& memory = processes_[call.process]->statistics[request.id].emplace(wanted.address, wanted.size);
  if (!memory) {
    ZQM_ERROR(*this, "[Fail] Map StatsBuffer (addr:0x%llx, size:0x%llx)", 0ull + wanted.address,
              0ull + wanted.size);
    return true;
  }
  if (memory.size() < kLeastStatistics) {
    ZQM_MESSAGE(
        "stats buffer size is not enough: size=%lld, statsData=%d, statsDescrptor=%d, statsDataDbgEvent=%d\n",
        0ll + static_cast<s64>(memory.size()), 32, 8, 12);
    return false;
  }
  memory.write(CallStatistics{.version = CallStatistics::kVersion,
                              .unused = 0,
                              .program = call.program,
                              .process = call.process,
                              .procedure = call.procedure,
                              .uuid = call.uuid,
                              .priority = call.priority,
                              .one = 1,
                              .events = sizeof(CallStatistics),
                              .events_size = static_cast<u32>(memory.size() - sizeof(CallStatistics))});
  request.statsBuffer = &memory;
  return true;
}

bool CQtxProgramManager::RunProc(const ProcedureCall& call, bool tells_start, bool tells_end) {
  if (_sEngineRequest* const request = build(call)) {
    request->tells_start = tells_start;
    request->tells_end = tells_end;
    if (add_statistics(*request, call) && client_.Request(*request, call.process)) return true;
    end_call(*request);
  }
  events_.ProgramEvent(call.program, call.process, call.procedure, call.uuid, kCallFailed);
  return false;
}

bool CQtxProgramManager::RunProc2(const ProcedureCall& call, _sEngineRequest::CallEnded callback,
                                  void* context, void* argument) {
  if (_sEngineRequest* const request = build(call)) {
    request->call_ended = callback;
    request->call_context = context;
    request->call_argument = argument;
    if (client_.Request(*request, call.process)) return true;
    end_call(*request);
  }
  if (callback)
    callback(call.program, call.process, call.procedure, call.uuid, kCallFailed, context, argument);
  return false;
}

void CQtxProgramManager::end_call(const _sEngineRequest& request) {
  const CScopedLock guard(mutex);
  Process& process = *processes_[request.procId];
  process.statistics[request.id].reset();
  process.free_calls |= 1u << request.id;
  ignore(_ksq_thread_wakeup_all(&process));
}

// The host hears of three kinds of debug events with the call's end.
void CQtxProgramManager::tell_end(const _sEngineRequest& request, eEngineRequestCallBackEvent event) {
  constexpr u32 kFirstType = 10, kKinds = 3;
  const auto* const debug_events = CQtxDebugEventsManager::instance;
  for (u32 kind = 0; kind < kKinds && request.dbgEventIdx != CIndexPool::invalidIndex; ++kind)
    if (debug_events->getDebugEventCount(request.dbgEventIdx, kFirstType + kind))
      events_.DbgEvent(request.progId, request.procId, request.procedureId,
                       debug_events->getDebugEventFirstTID(request.dbgEventIdx, kFirstType + kind),
                       request.userWord, kind);
  events_.ProgramEvent(request.progId, request.procId, request.procedureId, request.userWord, event);
}

void CQtxProgramManager::QtxCallBack(_sEngineRequest& request, eEngineRequestCallBackEvent event,
                                     void* extra) {
  CQtxProgramManager& manager = *mInstance;
  const bool has_ended = event == kRequestDone || event == kRequestAborted;
  if (const auto callback = request.call_ended) {
    const _sEngineRequest call = request;
    if (has_ended) manager.end_call(request);
    if (event != kRequestAborted)
      callback(call.progId, call.procId, call.procedureId, call.userWord, event, call.call_context,
               call.call_argument);
    return;
  }
  switch (event) {
    case kRequestPushed:
      if (request.tells_start)
        manager.events_.ProgramEvent(request.progId, request.procId, request.procedureId, request.userWord,
                                     event);
      return;
    case kRequestDone:
    case kRequestAborted:
      if (request.tells_end) manager.tell_end(request, event);
      return manager.end_call(request);
    case kEngineReset: {
      u16 programs[ResetNotification::kMost];
      std::ranges::transform(
          std::span(static_cast<_sEngineRequest* const*>(extra), std::size(programs)), programs,
          [](const _sEngineRequest* running) { return static_cast<u16>(running ? running->progId : kNoId); });
      return manager.events_.signalResetNotification(true, true, programs);
    }
  }
}

void CQtxProgramManager::propertyWrite(u32 property, u32 value) {
  switch (property) {
    case 4257: dbgEventCfg = value; return;
    case 4609: return engine_.setAbortMode(static_cast<u8>(value));
    case 4610: return engine_.setResetMode(static_cast<u8>(value));
    case 4611: return engine_.setTaskSwitchEventDisp(static_cast<u8>(value));
    default: ZQM_ERROR(*this, "Unknown property");
  }
}
