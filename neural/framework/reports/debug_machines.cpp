// Queries about the framework's state machines.
#include <algorithm>

#include "neural/framework/reports/debug_agent.h"

using namespace neural_debug;

CFSM::Machine* CDebugAgent::find_state_machine(const Header& header, u64 handle) const {
  auto* const machine = static_cast<CFSM::Machine*>(pointer(handle));
  if (CFSM::IsFSM(machine)) return machine;
  // Only kStateMachineLog reports an invalid state machine as such. The other commands log the same text as for an
  // invalid object.
  const bool is_for_log = header.command == kStateMachineLog;
  log_request(
      header,
      is_for_log ? "%s: CMD = %x - Wrong FSM handle : %p\n" : "%s: CMD = %x - Wrong component handle : %p\n",
      name(), header.command, static_cast<void*>(machine));
  return nullptr;
}

Status CDebugAgent::count_state_machines(StateMachineCount& record) {
  record.count = static_cast<u32>(CFSM::instance->TotGet());
  log_request(record.header, "FSM TOT = %d\n", static_cast<int>(record.count));
  return kSuccess;
}

Status CDebugAgent::get_state_machine_at(IndexedStateMachine& record) {
  const int index = static_cast<int>(record.index);
  const CFSM::Machine* const machine = CFSM::instance->FSMByIndexGet(index);
  if (!machine) {
    log_request(record.header, "%s:  CMD = %x - Wrong FSM index: %u > %zu\n", name(), record.header.command,
                record.index, static_cast<std::size_t>(CFSM::instance->TotGet()));
    return kNotFound;
  }
  record.handle = reinterpret_cast<u64>(machine);
  copy_name(record.name, CFSM::NameGet(machine));
  log_request(record.header, "%s: FSM BY INDEX - FSM[%03d] %p [%s]\n", name(), index, pointer(record.handle),
              record.name);
  return kSuccess;
}

Status CDebugAgent::find_state_machine_by_name(NamedStateMachine& record) {
  if (!check_name(record.header, record.name)) return kNotFound;
  const CFSM::Machine* const machine = CFSM::instance->FSMByNameGet(record.name);
  if (!machine) {
    log_unknown_name(record.header, record.name);
    return kNotFound;
  }
  record.handle = reinterpret_cast<u64>(machine);
  log_request(record.header, "%s: FSM BY NAME - handle : %p, name %s\n", name(), pointer(record.handle),
              record.name);
  return kSuccess;
}

Status CDebugAgent::get_state_machine_log_level(LogLevelRecord& record) {
  const CFSM::Machine* const machine = find_state_machine(record.header, record.handle);
  if (!machine) return kNotFound;
  const int level = CFSM::DebugLevelGet(machine);
  record.level = static_cast<u32>(level);
  log_request(record.header, "%s: GET FSM DEBUG LEVEL - handle: %p [%s] - level = %d\n", name(),
              pointer(record.handle), CFSM::NameGet(machine), level);
  return kSuccess;
}

Status CDebugAgent::set_state_machine_log_level(LogLevelRecord& record) {
  CFSM::Machine* const machine = find_state_machine(record.header, record.handle);
  if (!machine) return kNotFound;
  const int level = static_cast<int>(std::min(record.level, kMaxLevel)),
            before = CFSM::DebugLevelSet(machine, level);
  record.level = static_cast<u32>(before);
  log_request(record.header, "%s: SET DEBUG LEVEL - FSM: %p [%s] - level = %d [before = %d]\n", name(),
              pointer(record.handle), CFSM::NameGet(machine), level, before);
  return kSuccess;
}

Status CDebugAgent::get_state_machine_text(ObjectText& record) {
  const CFSM::Machine* const machine = find_state_machine(record.header, record.handle);
  if (!machine) return kNotFound;
  CFSM::Log(machine, select_text_output(ObjectText::kTextOffset, record.capacity));
  return kSuccess;
}
