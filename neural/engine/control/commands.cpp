// What each command does.
#include <algorithm>
#include <iterator>

#include "kernel/time/timer.h"
#include "neural/engine/control/controller.h"

namespace {
constexpr u32 kStreams = 3;

// Where a program's command begins, and one more where it ends.
enum TraceCode : u32 {
  kTraceLoad = 0,
  kTraceUnload = 2,
  kTraceCreate = 4,
  kTraceTerminate = 6,
  kTraceCall = 8
};
template <typename... Values>
void trace(u32 code, Values... values) {
  constexpr u32 kCommands = 1;
  CRPCClient::instance->TracePost2Host(kCommands, code, static_cast<u32>(values)...);
}

}  // namespace

Acknowledgement CQTXController::post(Event event) {
  state_answer_ = kFailed;
  CFSM::PostCallback(machine_, event, [](void* controller, int status) {
    static_cast<CQTXController*>(controller)->state_answer_ = status == kNoTransition     ? kRefused
                                                              : status == kTransitionDone ? kDone
                                                                                          : kFailed;
  });
  return state_answer_;
}

Acknowledgement CQTXController::start(NoRecord&) { return post(kStart); }
Acknowledgement CQTXController::stop(NoRecord&) { return post(kStop); }
Acknowledgement CQTXController::reset(NoRecord&) { return post(kReset); }

Acknowledgement CQTXController::tell_configuration(Configuration& reply) {
  constexpr u64 kSecond = 1'000'000;
  reply = {static_cast<u32>(_ksq_timer_us_to_ticks(kSecond)), kStreams};
  return kDone;
}

Acknowledgement CQTXController::enable_printing(PrintEnable& record) {
  const bool on = record.on;
  record.on = prints_;
  prints_ = on;
  return kDone;
}

Acknowledgement CQTXController::enable_trace(TraceEnable& record) {
  constexpr u32 kTraceTypes = 0x1602;
  return CRPCClient::instance->PropertyWrite(kTraceTypes, record.types) == 0 ? kDone : kFailed;
}

Acknowledgement CQTXController::tell_resources(ResourceInfo& reply) {
  reply = {
      .programs = 64, .processes = 128, .requests_per_priority = 8, .calls_per_process = 8, .procedures = 32};
  return kDone;
}

Acknowledgement CQTXController::check_version(InterfaceVersion& record) {
  Print("expected version major=0x%x, minor=0x%x\n", record.expected_major, record.expected_minor);
  Print("real version major=0x%x, size=0x%x\n", kProgramInterfaceMajor, kProgramInterfaceMinor);
  if (record.expected_major != kProgramInterfaceMajor) return kFailed;
  if (record.expected_minor != kProgramInterfaceMinor)
    Print("Warning: QTX program interface minor version mismatch between driver (0x%x) and firmware (0x%x)\n",
          record.expected_minor, kProgramInterfaceMinor);
  record.major = kProgramInterfaceMajor;
  record.flags |= kCompatible;
  return kDone;
}

Acknowledgement CQTXController::write_property(PropertyRecord& record) {
  switch (record.property & 0xFF00) {
    case 0x1000:
    case 0x1200: programs_.propertyWrite(record.property, record.value); break;
    case 0x1300: debug_events_.propertyWrite(record.property, record.value); break;
    case 0x1600: CRPCClient::instance->PropertyWrite(record.property, record.value); break;
    default: ZQM_ERROR(*this, "Unknown property");
  }
  return kDone;
}

Acknowledgement CQTXController::check_files(FileCheck& record) {
  Print("RPC Id is 0x%x\n", record.id);
  checks_files_ = true;
  return kDone;
}

Acknowledgement CQTXController::set_power_manager(PowerManagerAddress& record) {
  Print("PMU base is 0x%llx\n", 0ull + record.address);
  power_->SetPMUBaseAddress(record.address);
  CQtxEngineExeLoop::mInstance->powerDownQtx();
  return kDone;
}

Acknowledgement CQTXController::load_program(ProgramLoad& record) {
  trace(kTraceLoad, record.program);
  record.program = programs_.AddProgram(record);
  trace(kTraceLoad + 1, record.program);
  return record.program == kNoId ? kFailed : kDone;
}
Acknowledgement CQTXController::unload_program(ProgramCommand& record) {
  trace(kTraceUnload, record.program);
  const bool is_done = record.program == kNoId || programs_.DeleteProgram(record.program);
  trace(kTraceUnload + 1, record.program);
  return is_done ? kDone : kFailed;
}
Acknowledgement CQTXController::create_process(ProcessCommand& record) {
  trace(kTraceCreate, record.program);
  record.process = programs_.CreateProcess(record.program);
  trace(kTraceCreate + 1, record.program, record.process);
  return record.process == kNoId ? kFailed : kDone;
}
Acknowledgement CQTXController::terminate_process(ProcessCommand& record) {
  trace(kTraceTerminate, record.program, record.process);
  const bool is_done = programs_.TerminateProcess(record.program, record.process);
  trace(kTraceTerminate + 1, record.program, record.process);
  return is_done ? kDone : kFailed;
}
Acknowledgement CQTXController::call_procedure(ProcedureCall& record) {
  constexpr u32 kMostUrgent = 2, kLeastUrgent = 7;
  if (record.priority < kMostUrgent || record.priority > kLeastUrgent) return kFailed;
  trace(kTraceCall, record.program, record.process, record.uuid >> 32, record.uuid);
  call_ = &record;
  trace(kTraceCall + 1, record.program, record.process, record.uuid);
  return kDone;
}

const CQTXController::Command& CQTXController::find_command(u32 id) {
  static constexpr Command kCommands[] = {
      command<&CQTXController::start>(CVRB_CMD_START, "CVRB_CMD_START"),
      command<&CQTXController::stop>(CVRB_CMD_STOP, "CVRB_CMD_STOP"),
      command<&CQTXController::reset>(CVRB_CMD_RESET, "CVRB_CMD_RESET", true),
      command<&CQTXController::tell_configuration>(CVRB_CMD_CONFIG_GET, "CVRB_CMD_CONFIG_GET", true),
      command<&CQTXController::enable_printing>(CVRB_CMD_PRINT_ENABLE, "CVRB_CMD_PRINT_ENABLE", true),
      command<&CQTXController::enable_trace>(CVRB_CMD_TRACE_ENABLE, "CVRB_CMD_TRACE_ENABLE", true),
      command<&CQTXController::check_files>(CVRB_CMD_SET_VRB_RPC_CHECK_CMD, "CVRB_CMD_SET_VRB_RPC_CHECK_CMD"),
      command<&CQTXController::write_property>(CVRB_CMD_CH_PROPERTY_WRITE, "CVRB_CMD_CH_PROPERTY_WRITE"),
      command<&CQTXController::set_power_manager>(CVRB_CMD_SET_VRB_PMU_BASE2, "CVRB_CMD_SET_VRB_PMU_BASE2"),
      command<&CQTXController::tell_resources>(CVRB_CMD_RESOURCE_INFO_GET, "CVRB_CMD_RESOURCE_INFO_GET"),
      command<&CQTXController::load_program>(CVRB_CMD_LOAD_PROGRAM, "CVRB_CMD_LOAD_PROGRAM"),
      command<&CQTXController::unload_program>(CVRB_CMD_UNLOAD_PROGRAM, "CVRB_CMD_UNLOAD_PROGRAM"),
      command<&CQTXController::create_process>(CVRB_CMD_CREATE_PROCESS, "CVRB_CMD_CREATE_PROCESS"),
      command<&CQTXController::terminate_process>(CVRB_CMD_TERMINATE_PROCESS, "CVRB_CMD_TERMINATE_PROCESS"),
      command<&CQTXController::call_procedure>(CVRB_CMD_PROCEDURE_CALL, "CVRB_CMD_PROCEDURE_CALL"),
      command<&CQTXController::check_version>(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK,
                                              "CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK"),
  };
  static constexpr Command kUnknown{0, "UNKNOWN ID"};
  const auto* const known = std::ranges::find(kCommands, id, &Command::id);
  return known == std::end(kCommands) ? kUnknown : *known;
}
