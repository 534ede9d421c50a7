// Commands about programs, their processes and their calls.
#include <algorithm>

#include "neural/engine/control/command_trace.h"
#include "neural/engine/control/controller.h"
#include "neural/engine/reports/program_info.h"

// In dummy mode, commands about programs are answered without being executed, to test drivers without an engine.
bool CQTXController::is_ignored_command(u32 id) const {
  return dummy_mode_ && id >= CVRB_CMD_LOAD_PROGRAM && id <= CVRB_CMD_PROCEDURE_CALL;
}

void CQTXController::log_sections(const ProgramLoadCommand& record) const {
  const struct {
    const char* name;
    const ProgramBuffer& section;
  } sections[] = {{"generic", record.generic},
                  {"kernel", record.kernel},
                  {"text", record.text},
                  {"operation", record.operations},
                  {"procedure", record.procedures},
                  {"kernelProp", record.kernel_properties},
                  {"textProp", record.descriptors},
                  {"opDbg", record.debug},
                  {"procProp", record.procedure_properties}};
  for (const auto& [name, section] : sections)
    Print("%sSection.buffer=0x%llx, size=%lld\n", name, 0ull + section.address,
          static_cast<long long>(section.size));
}

Acknowledgement CQTXController::load_program(ProgramLoadCommand& record) {
  trace(CommandTrace::kLoadBegin, record.program);
  if (prints_) log_sections(record);
  isProgramLoaded = true;
  record.program = programs_.AddProgram(record);
  trace(CommandTrace::kLoadEnd, record.program);
  if (record.program == kNoId) Print("program Id is invalid, load_program failed\n");
  log_command("[%s]  CMD = %#04x [%s] : ProgramId = %d\n", record.program);
  return record.program == kNoId ? kFailed : kDone;
}

Acknowledgement CQTXController::unload_program(const ProgramCommand& record) {
  trace(CommandTrace::kUnloadBegin, record.program);
  const bool is_done = record.program == kNoId || programs_.DeleteProgram(record.program);
  trace(CommandTrace::kUnloadEnd, record.program);
  return is_done ? kDone : kFailed;
}

Acknowledgement CQTXController::create_process(ProcessCommand& record) {
  trace(CommandTrace::kCreateProcessBegin, record.program);
  record.process = programs_.CreateProcess(record.program);
  if (record.process == kNoId) Print("create_process failed\n");
  trace(CommandTrace::kCreateProcessEnd, record.program, record.process);
  return record.process == kNoId ? kFailed : kDone;
}

Acknowledgement CQTXController::terminate_process(const ProcessCommand& record) {
  trace(CommandTrace::kTerminateProcessBegin, record.program, record.process);
  calls_.flushRequest();
  const bool is_done = programs_.TerminateProcess(record.program, record.process);
  trace(CommandTrace::kTerminateProcessEnd, record.program, record.process);
  return is_done ? kDone : kFailed;
}

Acknowledgement CQTXController::call_procedure(const ProcedureCall& record) {
  constexpr u32 kMostUrgent = 2, kLeastUrgent = 7;
  if (record.priority < kMostUrgent || record.priority > kLeastUrgent)
    return REFUSE_COMMAND("(pCmd->priority >= 2)&&(pCmd->priority <= 7)");
  trace(CommandTrace::kCallBegin, record.program, record.process, record.uuid >> 32, record.uuid);
  if (prints_) {
    log_command("[%s]  CMD = %#04x [%s] : ProgramId = %d ProcessId = %d, Procedure = %d\n", record.program,
                record.process, record.procedure);
    Print("\tBufs = %d Priority = %d uuid = %llx\n", record.buffer_count, record.priority,
          0ull + record.uuid);
    for (u32 i = 0; i < std::min(record.buffer_count, kMaxCallBuffers); ++i)
      Print("buf[%ld]=0x%x, size=0x%x, type=%d\n", long{i}, static_cast<u32>(record.buffers[i].address),
            static_cast<u32>(record.buffers[i].size), record.buffers[i].type);
  }
  after_reply_ = &CQTXController::run_received_call;
  return kDone;
}

// Submits the call after the reply to the host's command, so that the host receives the reply before any event of the
// call. The next command waits until the call manager has a free entry for the call.
void CQTXController::run_received_call() {
  const auto& call = *reinterpret_cast<const ProcedureCall*>(record_);
  calls_.SendCall(call);
  trace(CommandTrace::kCallEnd, call.program, call.process, call.uuid);
}

Acknowledgement CQTXController::check_version(InterfaceVersion& record) {
  log_command("[%s]  CMD = %#04x [%s] :\n");
  Print("expected version major=0x%x, minor=0x%x\n", record.expected_major, record.expected_minor);
  Print("real version major=0x%x, size=0x%x\n", kProgramInterfaceMajorVersion, kProgramInterfaceMinorVersion);
  if (record.expected_major != kProgramInterfaceMajorVersion)
    return REFUSE_COMMAND("pCmd->expected_ver.major == 0x0003");
  if (record.expected_minor != kProgramInterfaceMinorVersion)
    Print("Warning: QTX program interface minor version mismatch between driver (0x%x) and firmware (0x%x)\n",
          record.expected_minor, kProgramInterfaceMinorVersion);
  record.major = kProgramInterfaceMajorVersion;
  record.flags |= kCompatibleVersionFlag;
  return kDone;
}
