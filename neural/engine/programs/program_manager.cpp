#include "neural/engine/programs/program_manager.h"

#include <algorithm>

namespace {
constexpr u32 kTag = 0x50524F43;        // "PROC"
constexpr u32 kDescriptorSpace = 1024;  // for one
constexpr u32 kLeastUrgent = 7;

u64 descriptor_offset(const Program& program, u32 request, u32 operation) {
  return u64{kDescriptorSpace} * (request * program.operation_count() + operation);
}

ProgramEvent event_of(const ProcedureCall& call, ProgramEventStatus status) {
  return {0, 0, call.uuid, call.program, call.process, call.procedure, status};
}
}  // namespace

CQtxProgramManager::CQtxProgramManager(CPlatformEnvironment& environment)
    : CObject("Prgm", nullptr),
      host_(environment.shared_memory),
      engine_(
          [](void* manager, Request& request, ProgramEventStatus status) {
            static_cast<CQtxProgramManager*>(manager)->hear(request, status);
          },
          this),
      events_(environment.channels[kEventChannel], host_, engine_.workloop) {}

u32 CQtxProgramManager::AddProgram(const ProgramLoad& record) {
  const auto id = program_ids_.take();
  if (!id) return kNoId;
  auto* const program = new Program;
  if (!program->load(record)) {
    delete program;
    program_ids_.give_back(*id);
    return kNoId;
  }
  programs_[*id] = program;
  return *id;
}

bool CQtxProgramManager::DeleteProgram(u32 program) {
  if (program >= kPrograms || !programs_[program]) return false;
  if (std::ranges::any_of(processes_,
                          [&](const Process* process) { return process && process->program == program; }))
    return false;
  delete programs_[program];
  programs_[program] = nullptr;
  program_ids_.give_back(program);
  return true;
}

CQtxProgramManager::Process::Process(u32 program, CSharedMemory& host, u64 size)
    : program(program), descriptors(host, size, kTag) {}

u32 CQtxProgramManager::CreateProcess(u32 number) {
  if (number >= kPrograms || !programs_[number]) return kNoId;
  const Program& program = *programs_[number];
  const auto id = process_ids_.take();
  if (!id) return kNoId;
  const u64 size = descriptor_offset(program, kCallsPerProcess, 0);
  auto* const process = new Process(number, host_, size + kDescriptorSpace);
  if (!process->descriptors.address()) {
    delete process;
    process_ids_.give_back(*id);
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
  processes_[*id] = process;
  return *id;
}

CQtxProgramManager::Process* CQtxProgramManager::find_process(u32 program, u32 process) const {
  if (process >= kProcesses || !processes_[process]) return nullptr;
  return processes_[process]->program == program ? processes_[process] : nullptr;
}

bool CQtxProgramManager::TerminateProcess(u32 program, u32 number) {
  Process* const process = find_process(program, number);
  if (!process) return false;
  engine_.end(process->job);
  delete process;
  processes_[number] = nullptr;
  process_ids_.give_back(number);
  return true;
}

Request* CQtxProgramManager::build(const ProcedureCall& call) {
  Process* const process = find_process(call.program, call.process);
  if (!process) return nullptr;
  const u32 slot =
      static_cast<u32>(std::ranges::find(process->requests, false, &Request::is_used) - process->requests);
  if (slot == kCallsPerProcess) {
    CLogger::Print("No resource for new Procedure call.");
    return nullptr;
  }
  Request& request = process->requests[slot];
  const Program& program = *programs_[call.program];
  std::ranges::fill(request.bars, 0);
  const auto* const operation = program.prepare(call, request.bars);
  if (!operation) return nullptr;
  request.is_used = true;
  request.job = &process->job;
  request.event = event_of(call, kCallStarted);
  request.queue = kLeastUrgent - call.priority;
  request.descriptor = process->descriptors.address() +
                       descriptor_offset(program, slot, static_cast<u32>(operation - &program.operation(0)));
  request.descriptor_size = operation->first_size;
  request.descriptor_count = operation->descriptor_count;
  return &request;
}

void CQtxProgramManager::RunProc(const ProcedureCall& call) {
  if (Request* const request = build(call)) return engine_.submit(*request);
  events_.ProgramEvent(event_of(call, kCallFailed));
}

void CQtxProgramManager::hear(Request& request, ProgramEventStatus status) {
  request.event.status = status;
  events_.ProgramEvent(request.event);
  if (status != kCallStarted) request.is_used = false;
}
