// Answers the host's commands, one after the other, on a thread of its own.
#pragma once
#include <type_traits>

#include "neural/engine/hardware/power_control.h"
#include "neural/engine/programs/program_manager.h"
#include "neural/engine/reports/debug_events.h"
#include "neural/engine/reports/debug_utility.h"
#include "neural/engine/reports/trace_buffer.h"
#include "neural/framework/memory/host_memory.h"
#include "neural/framework/objects/state_machine.h"
#include "neural/protocol/commands.h"

class CQTXController : public CObject {
 public:
  explicit CQTXController(CPlatformEnvironment& environment);

 private:
  struct Command {
    u16 id;
    const char* name;
    u32 size = 0;           // with its header
    bool is_exact = false;  // nothing may follow it, nor the reply, which otherwise fills the room
    Acknowledgement (*answer)(CQTXController&, void* record) = nullptr;  // null: it goes back as it came
  };
  template <typename Record>
  static Record record_of(Acknowledgement (CQTXController::*answer)(Record&));
  template <auto answer>
  static consteval Command command(u16 id, const char* name, bool is_exact = false) {
    using Record = decltype(record_of(answer));
    constexpr u32 kRecordSize = std::is_empty_v<Record> ? 0 : sizeof(Record);
    static_assert(kRecordSize <= kLargestRecord);
    return {id, name, sizeof(CommandHeader) + kRecordSize, is_exact,
            [](CQTXController& controller, void* record) {
              return (controller.*answer)(*static_cast<Record*>(record));
            }};
  }
  static const Command& find_command(u32 id);
  static constexpr u32 kLargestRecord = 4096;

  void process_commands();
  u64 process(const Message& message);  // the size of the reply
  Acknowledgement answer(const Command& command, const HostMemory& buffer, const Message& message);
  [[gnu::format(printf, 2, 3)]] void Print(const char* format, ...) const;  // while the host wants it

  enum Event : u32 { kStart, kStop, kReset, kPowerOn, kPowerOff };
  static const sCFSMElem kMachine[];
  Acknowledgement post(Event event);

  // Each gets a copy of its command's record and makes the reply of it.
  Acknowledgement start(NoRecord&);
  Acknowledgement stop(NoRecord&);
  Acknowledgement reset(NoRecord&);
  Acknowledgement tell_configuration(Configuration& reply);
  Acknowledgement enable_printing(PrintEnable& record);
  Acknowledgement enable_trace(TraceEnable& record);
  Acknowledgement tell_resources(ResourceInfo& reply);
  Acknowledgement check_version(InterfaceVersion& record);
  Acknowledgement write_property(PropertyRecord& record);
  Acknowledgement check_files(FileCheck& record);
  Acknowledgement set_power_manager(PowerManagerAddress& record);
  Acknowledgement load_program(ProgramLoad& record);
  Acknowledgement unload_program(ProgramCommand& record);
  Acknowledgement create_process(ProcessCommand& record);
  Acknowledgement terminate_process(ProcessCommand& record);
  Acknowledgement call_procedure(ProcedureCall& record);

  Channel& commands_;
  Workloop workloop_;
  Duty<CQTXController, &CQTXController::process_commands> answering_;
  CFSM::Machine* const machine_;
  Acknowledgement state_answer_ = kDone;  // of the last event
  CPowerControlService* const power_;
  CDebugUtility files_;
  CQtxDebugEventsManager debug_events_;
  CQtxProgramManager programs_;
  std::optional<CTraceBuffer> trace_buffer_;
  const ProcedureCall* call_ = nullptr;  // accepted, but the host must hear that before it hears of the call
  bool checks_files_ = false;            // the same
  bool prints_ = false;
  alignas(8) u8 record_[kLargestRecord];
};
