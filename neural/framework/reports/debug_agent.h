// Answers the host's queries about the framework (neural/protocol/debug.h) on its own task. Derived classes can add
// commands.
#pragma once
#include "neural/framework/host/channel_manager.h"
#include "neural/framework/memory/host_memory.h"
#include "neural/framework/objects/state_machine.h"
#include "neural/protocol/debug.h"

class CDebugAgent : public CObject, SignalledTask {
 public:
  CDebugAgent(const char* name, CObject* parent, int priority, CChannelManager& manager, u64 index);
  ~CDebugAgent() override;

  // Writes text to the record that is being answered. Parameters like printf.
  static int Print(const char* format, ...);
  // Lists the object and all objects below it, numbered from `number`.
  static void ObjectListInternal(const CObject& object, int& number, int depth, PrintFunction out);

 protected:
  void close();  // must be called first in the destructor of derived classes
  virtual neural_debug::Status CustomCmdProcess(const HostMemory&, u64& /*argument*/) {
    return neural_debug::kUnknownQuery;
  }

 private:
  using Header = neural_debug::Header;
  using Status = neural_debug::Status;
  struct Command {
    u16 size = 0;
    // Null: the command has no effect and is only confirmed.
    Status (*answer)(CDebugAgent& agent, void* record) = nullptr;
  };
  template <auto answer>
  static consteval Command command();
  static const Command kCommands[neural_debug::kCommands];

  void on_signal(_ksq_semaphore*) override;
  void handle_request(Message& message);
  Status process(const HostMemory& memory, u64& argument);

  PrintFunction select_text_output(u32 offset, u32 capacity);
  template <void (*print)(PrintFunction out), bool only_if_verbose>
  Status get_text(neural_debug::TextRecord& record);
  template <void (*print)(const CObject& object, PrintFunction out), bool has_root>
  Status get_object_text(neural_debug::ObjectText& record);
  Status get_state_machine_text(neural_debug::ObjectText& record);

  // Writes to the log if the host has requested this.
  [[gnu::format(printf, 2, 3)]] static void log_request(const Header& header, const char* format, ...);

  // Return null and log the reason if there is no such object.
  CObject* find_object(const Header& header, u64 handle, bool has_root = false) const;
  CFSM::Machine* find_state_machine(const Header& header, u64 handle) const;
  bool check_name(const Header& header, const char (&name)[neural_debug::kNameSize]) const;
  void log_unknown_name(const Header& header, const char* name) const;

  static void* pointer(u64 handle) { return reinterpret_cast<void*>(handle); }

  Status get_root(neural_debug::ObjectRecord& record);
  Status get_environment(neural_debug::ObjectRecord& record);
  Status find_by_name(neural_debug::NamedObject& record);
  Status count_children(neural_debug::ChildCount& record);
  Status get_child_object(neural_debug::ChildRecord& record);
  Status get_log_level(neural_debug::LogLevelRecord& record);
  Status set_log_level(neural_debug::LogLevelRecord& record);
  Status set_log_levels(neural_debug::LogLevelRecord& record);
  Status count_state_machines(neural_debug::StateMachineCount& record);
  Status get_state_machine_at(neural_debug::IndexedStateMachine& record);
  Status find_state_machine_by_name(neural_debug::NamedStateMachine& record);
  Status get_state_machine_log_level(neural_debug::LogLevelRecord& record);
  Status set_state_machine_log_level(neural_debug::LogLevelRecord& record);
  Status get_unit_test_status(neural_debug::UnitTestResults& record);
  Status call_debug_function(neural_debug::DebugFunctionCall& record);

  struct PrintDestination {  // destination of `Print`; only used by the agent's task
    const HostMemory* memory = nullptr;
    u32 offset = 0, capacity = 0;
  };
  static PrintDestination text_;

  CChannelManager& manager_;
  const PoolObject<CSemaphorePool> request_signal_;
  Channel* const channel_;
};
