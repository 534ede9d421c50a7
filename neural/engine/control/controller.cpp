#include "neural/engine/control/controller.h"

#include <algorithm>

#include "neural/engine/hardware/identification.h"

namespace {
constexpr u32 kPriority = 53, kStackSize = 16 << 10;

enum State : u32 { kOff, kReady, kStarted };
}  // namespace

constexpr sCFSMElem CQTXController::kMachine[] = {
    fsm::table(),
    fsm::state(kOff),
    fsm::transition(kPowerOn, kReady),
    fsm::state(kReady),
    fsm::transition(kReset, kReady),
    fsm::transition(kStop, kReady),
    fsm::transition(kStart, kStarted),
    fsm::transition(kPowerOff, kOff),
    fsm::state(kStarted),
    fsm::transition(kStart, kStarted),
    fsm::transition(kStop, kStarted),
    fsm::transition(kPowerOff, kOff),
    fsm::end(),
};

CQTXController::CQTXController(CPlatformEnvironment& environment)
    : CObject("QTX", nullptr),
      commands_(environment.channels[kCommandChannel]),
      workloop_(name(), kPriority, kStackSize),
      answering_(workloop_, *this),
      machine_(environment.state_machines.Create(kMachine, NameAppend("FSM"), this, kOff, 32)),
      power_(CPowerControlService::Create(ChipIDGet(), ChipRevGet(), this)),
      files_("DebugUtil", nullptr, environment.shared_memory),
      debug_events_(environment.shared_memory),
      programs_(environment) {
  constexpr u32 kTraceArgument = 48, kTraceRecords = 1024;
  if (u32 wanted; environment.BootArg(kTraceArgument, &wanted) == 0 && wanted & 1)
    trace_buffer_.emplace("QTXTraceBuffer", nullptr, environment.shared_memory, kTraceRecords);
  post(kPowerOn);
  commands_.notify(answering_.request, &answering_);
  answering_.request(&answering_);  // the host may have been faster
}

void CQTXController::process_commands() {
  while (const auto message = commands_.receive()) {
    commands_.send({message->address, process(*message), 0});
    if (const auto* const call = std::exchange(call_, nullptr)) programs_.RunProc(*call);
    if (std::exchange(checks_files_, false)) files_.CDebugUtilityRPCTest();
  }
}

u64 CQTXController::process(const Message& message) {
  const HostMemory buffer(message.address, std::max(message.length, message.argument));
  if (buffer.size() < sizeof(CommandHeader)) return 0;
  auto header = buffer.read<CommandHeader>();
  const Command& command = find_command(header.id);

  Print("[%s] CMD = %#04x [%s]\n", name(), header.id, command.name);
  header.acknowledgement = answer(command, buffer, message);
  buffer.write(header);
  Print("[%s]  CMD = %#04x [%s] ack %d\n", name(), header.id, command.name, header.acknowledgement);
  return command.is_exact ? command.size : message.argument;
}

Acknowledgement CQTXController::answer(const Command& command, const HostMemory& buffer,
                                       const Message& message) {
  if (!command.answer) return kDone;
  if (message.length < command.size || message.argument < command.size) return kFailed;
  if (command.is_exact && message.length != command.size) return kFailed;
  const u64 size = command.size - sizeof(CommandHeader);
  buffer.read(sizeof(CommandHeader), record_, size);
  const Acknowledgement result = command.answer(*this, record_);
  buffer.write(sizeof(CommandHeader), record_, size);
  return result;
}

void CQTXController::Print(const char* format, ...) const {
  if (!prints_) return;
  std::va_list arguments;
  va_start(arguments, format);
  CLogger::VPrint(format, arguments);
  va_end(arguments);
}
