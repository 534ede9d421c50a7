// Loads and unloads programs, and creates and terminates processes.
#include "neural/engine/programs/program_manager.h"

#include <algorithm>

#include "kernel/memory/page.h"
#include "kernel/threads/wait.h"
#include "neural/engine/programs/checks/checker.h"
#include "neural/engine/programs/checks/refusal.h"
#include "neural/engine/programs/program_trace.h"
#include "neural/engine/reports/program_files.h"
#include "neural/engine/software/graph_engine.h"
#include "neural/protocol/commands.h"
#include "neural/protocol/statistics.h"

namespace {
constexpr u64 kDescriptorAlignment = 1024;  // alignment of the first task descriptors, in bytes
constexpr u32 kAllCallsMask = (1 << CQtxProgramManager::kMaxCallsPerProcess) - 1;
// `dbgEventCfg` selects how a call's debug events are printed at its end. With this value, only the start and the end
// of the network are printed, so only its first and last task need to report events.
constexpr u32 kNetworkSummaryListingMode = 5;
constexpr u32 kProgramTaskId = 0x5072676D, kWorkQueueDepth = 20,
              kWorkPriority = 100;        // kProgramTaskId is "Prgm"
constexpr u32 kLoadProgramMessageId = 0;  // number of the only message that the manager's task receives
static_assert(CQtxProgramManager::kMaxProcesses * CQtxProgramManager::kMaxCallsPerProcess ==
              CRPCClient::kMaxCalls);
}  // namespace

CQtxProgramManager::CQtxProgramManager(CPlatformEnvironment& environment)
    : CObject("Prgm", nullptr),
      CWorkTask(kProgramTaskId, kWorkQueueDepth, kWorkPriority),
      host_(environment.shared_memory),
      client_("this", nullptr, kMaxProcesses, CQtxEngineExeLoop::kPriorityCount, QtxCallBack),
      events_(environment.channels[kEventChannel], host_) {
  ZQM_ASSERT_TEXT(!mInstance, "__null == mInstance");
  mInstance = this;
  trace(ProgramTraceEvent::kManagerCreated);
}
CQtxProgramManager::~CQtxProgramManager() {
  end();
  trace(ProgramTraceEvent::kManagerDestroyed);
  mInstance = nullptr;
}

void CQtxProgramManager::loadProgram() {
  _sMessage message{};
  message.content[0] = kLoadProgramMessageId;
  sendMsg(message);
}
void CQtxProgramManager::msgHandler(_sMessage& message, u64) {
  if (message.content[0] == kLoadProgramMessageId) NEURAL_TRACE(*this, "Received a Load Program request");
}

const CQtxProgramManager::ProgramEntry* CQtxProgramManager::GetProgInfo(u32 program) const {
  if (program >= kMaxPrograms) {
    LOG_REFUSAL("progId < maxProg");
    return nullptr;
  }
  if (!programs_[program].is_used) {
    LOG_REFUSAL("progList[progId].used == 1");
    return nullptr;
  }
  return &programs_[program];
}

CQtxProgramManager::Process* CQtxProgramManager::GetProcInfo(u32 process, u32 program) const {
  if (process >= kMaxProcesses) {
    LOG_REFUSAL("procId < maxProc");
    return nullptr;
  }
  Process* const found = processes_[process].get();
  if (!found) {
    LOG_REFUSAL("processList[procId].used == 1");
    return nullptr;
  }
  if (found->program == program) return found;
  ZQM_LOG("ERR: ", "processList[%d].progId %d vs. %d", process, found->program, program);
  ZQM_MESSAGE("Rsvd Inconsistent programId in QTX request.");
  return nullptr;
}

// Fills in the new program without holding the lock, so that calls of other programs can end meanwhile. No other thread
// uses the new program yet.
u32 CQtxProgramManager::AddProgram(const ProgramLoadCommand& record) {
  if (!verifyProgramSection(record)) return kNoId;
  trace(ProgramTraceEvent::kLoadBegin, record.program);
  if (saves_calls_) SaveProgram(record);
  u64 id;
  {
    const CScopedLock guard(mutex);
    id = program_ids_.Get();
  }
  if (id == CIndexPool::invalidIndex) return kNoId;
  ProgramEntry& entry = programs_[id];
  const bool is_set = set_program(entry.program, record);
  if (!is_set) entry.program.UnSetProgram();
  {
    const CScopedLock guard(mutex);
    entry.is_used = is_set;
    if (!is_set) program_ids_.Return(id);
  }
  if (!is_set) return kNoId;
  trace(ProgramTraceEvent::kLoadEnd);
  information_.printCommandInfo(CVRB_CMD_LOAD_PROGRAM, &record);
  information_.reportProcedure(kProgramAdded);
  return static_cast<u32>(id);
}

bool CQtxProgramManager::set_program(CQtxProgram& program, const ProgramLoadCommand& record) const {
  program.enableFullEvent(dbgEventCfg && dbgEventCfg != kNetworkSummaryListingMode);
  program.enableTDReadOnly(is_read_only_, checks_read_only_);
  return program.SetProgram(record, checkTaskIds) && (!verifyOnLoad || verifyProgram(program.sections()));
}

bool CQtxProgramManager::DeleteProgram(u32 program) {
  trace(ProgramTraceEvent::kUnloadBegin, program);
  {
    const CScopedLock guard(mutex);
    if (!GetProgInfo(program)) return false;
  }
  ProgramEntry& entry = programs_[program];
  information_.printInfo(entry.program.sections().record);
  {
    const CScopedLock guard(mutex);
    if (entry.processes) {
      ZQM_MESSAGE("nbr of proc=%d\n", entry.processes);
      return false;
    }
    entry.is_used = false;
    entry.program.UnSetProgram();
    program_ids_.Return(program);
  }
  trace(ProgramTraceEvent::kUnloadEnd, program, 0);
  information_.reportProcedure(kProgramDeleted);
  return true;
}

CQtxProgramManager::Process::Process(u32 program, CSharedMemory& host, u32 operations,
                                     u32 descriptor_capacity)
    : program(program),
      operation_count(operations),
      descriptor_capacity(descriptor_capacity),
      descriptors(host, u64{kMaxCallsPerProcess} * operations * descriptor_capacity + kDescriptorAlignment,
                  "PROC") {}

u64 CQtxProgramManager::Process::descriptor(u32 request, u32 operation) const {
  return round_up(descriptors.address(), kDescriptorAlignment) +
         u64{descriptor_capacity} * (request * operation_count + operation);
}

void CQtxProgramManager::Process::copy_descriptors(const CQtxProgram& from) const {
  const MemoryView& text = from.sections().text;
  for (u32 i = 0; i < operation_count; ++i) {
    const auto [offset, size] = from.first_descriptor(i);
    for (u32 request = 0; request < kMaxCallsPerProcess; ++request)
      text.read(offset, reinterpret_cast<void*>(descriptor(request, i)), size);
  }
}

namespace {
// Returns how much memory each copy of an operation's first task descriptor gets: enough for the longest of them.
// Returns 0 if an operation's first descriptor is invalid.
u32 max_descriptor_size(const CQtxProgram& program) {
  u64 longest = 0;
  for (u32 i = 0; i < program.operation_count(); ++i) {
    const u32 size = program.first_descriptor(i).size;
    if (size == CQtxProgram::kUnknownValue) {
      LOG_REFUSAL("tdIndex < pTdProp->tot");
      return 0;
    }
    longest = std::max<u64>(longest, size);
  }
  if (!longest || longest > program.sections().text.size()) {
    LOG_REFUSAL("tdSize");
    return 0;
  }
  return static_cast<u32>(round_up(longest, kDescriptorAlignment));
}
}  // namespace

// Requests the process's memory from the host without holding the lock, so that calls of other processes can end while
// this thread waits for the host.
u32 CQtxProgramManager::CreateProcess(u32 program) {
  trace(ProgramTraceEvent::kCreateProcessBegin, program);
  const u32 id = allocate_process(program);
  if (id == kNoId) return kNoId;
  const CQtxProgram& content = programs_[program].program;
  const u32 size = max_descriptor_size(content);
  std::unique_ptr<Process> process(size ? new Process(program, host_, content.operation_count(), size)
                                        : nullptr);
  if (!process || !process->descriptors.address()) {
    release_process(id, program);
    return kNoId;
  }
  process->copy_descriptors(content);
  {
    const CScopedLock guard(mutex);
    processes_[id] = std::move(process);
  }
  trace(ProgramTraceEvent::kCreateProcessEnd, program);
  information_.reportProcedure(kProcessCreated);
  return id;
}

u32 CQtxProgramManager::allocate_process(u32 program) {
  const CScopedLock guard(mutex);
  if (!GetProgInfo(program)) return kNoId;
  const u64 id = process_ids_.Get();
  if (id == CIndexPool::invalidIndex) {
    LOG_REFUSAL("Create Process failed to allocate from pool");
    return kNoId;
  }
  ++programs_[program].processes;
  return static_cast<u32>(id);
}

void CQtxProgramManager::release_process(u32 process, u32 program) {
  // Destroyed after the lock was released, since returning the process's memory to the host takes time.
  std::unique_ptr<Process> ended;
  const CScopedLock guard(mutex);
  ended = std::move(processes_[process]);
  --programs_[program].processes;
  process_ids_.Return(process);
}

bool CQtxProgramManager::TerminateProcess(u32 program, u32 number) {
  trace(ProgramTraceEvent::kTerminateProcessBegin, program, number);
  Process* process;
  {
    const CScopedLock guard(mutex);
    process = GetProgInfo(program) ? GetProcInfo(number, program) : nullptr;
    if (!process) return false;
    if (process->is_terminating) return REFUSED("pProc->state == eProcessState_running");
    process->is_terminating = true;
  }
  // Time in microseconds until the abort is repeated. Requests in a hanging network end only after a repeated abort.
  constexpr u32 kTimeout = 2000;
  while (process->free_calls != kAllCallsMask) {
    if (bypasses_graph_engine_ || !CQtxGraphEngine::instance)
      client_.RequestAbort(number);
    else
      CQtxGraphEngine::sendGraphEngineAbort(program, number, getProcedureCallType(program, 0));
    wait_until(process, kTimeout, [process] { return process->free_calls == kAllCallsMask; });
  }
  release_process(number, program);
  trace(ProgramTraceEvent::kTerminateProcessEnd, program, number);
  information_.reportProcedure(kProcessTerminated);
  return true;
}

u32 CQtxProgramManager::getProcedureCallType(u32 program, u32 procedure) const {
  const CScopedLock guard(mutex);
  const ProgramEntry* const entry = GetProgInfo(program);
  return entry ? entry->program.getProcedureCallType(procedure) : kNoId;
}

u32 CQtxProgramManager::statsBufferSizeGet(u32 program, u32 events) const {
  const CScopedLock guard(mutex);
  if (program >= kMaxPrograms) {
    ZQM_MESSAGE("The program ID is out of range: progId=%d", program);
    return 0;
  }
  if (!programs_[program].is_used) {
    ZQM_MESSAGE("The program ID passed from driver is not used: progId=%d", program);
    return 0;
  }
  if (events == kNoId) events = programs_[program].program.getTotalDbgEvent();
  if (events == CQtxProgram::kUnknownValue) {
    ZQM_MESSAGE("totDbgEvent is invalid\n");
    return 0;
  }
  const u64 whole_size = kMinStatisticsSize + u64{events} * sizeof(DebugEventRecord);
  const u32 size = static_cast<u32>(whole_size);
  if (size != whole_size) return 0;
  NEURAL_TRACE(*this, "statsBufferSizeGet(): sizeof: %d, %d, %d, %d. cnt=%d, totSize=%d", 32, 8, 12, 20,
               events, size);
  NEURAL_TRACE(*this, "stats buffer size: %d", size);
  return size;
}

void CQtxProgramManager::propertyWrite(u32 property, u32 value) {
  const CScopedLock guard(mutex);
  switch (property) {
    case kProgramLogLevel: DebugLevelSet(static_cast<int>(value)); return;
    case kDebugEventFormat: dbgEventCfg = value; return;
    case kPrintTaskSwitches: return engine_.setTaskSwitchEventDisp(value != 0);
    case kSavesCalls: saves_calls_ = value & 1; return;
    case kReadOnlyPrograms: is_read_only_ = value & 1; return;
    case kPrintPrograms: return information_.print(value);
    case kVerifyPrograms: verifyOnLoad = value; return;
    case kSaveStatistics: saves_statistics_ = value & 1; return;
    case kAuxiliaryTraceValue: auxValue = value; return;
    case kChecksReadOnlySections: checks_read_only_ = value & 1; return;
    case kCheckTaskIds: checkTaskIds = value; return;
    case kBypassGraphEngine: bypasses_graph_engine_ = value & 1; return;
    case kAbortMode: return engine_.setAbortMode(static_cast<u8>(value));
    case kResetMode: return engine_.setResetMode(static_cast<u8>(value));
    case kPrintTaskSwitchesAlias: return engine_.setTaskSwitchEventDisp(static_cast<u8>(value));
    default: ZQM_ERROR(*this, "Unknown property");
  }
}
