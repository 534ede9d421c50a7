// The debug agent's commands.
#include <algorithm>
#include <cstring>

#include "neural/framework/platform/platform_environment.h"
#include "neural/framework/reports/debug_agent.h"

using namespace neural_debug;

namespace {
CPlatformEnvironment& environment() { return *CPlatformEnvironment::instance; }
// Prints a text between two horizontal lines.
template <typename Print>
void print_between_delimiters(PrintFunction out, Print print) {
  CObject::StringDelimiter(out, environment().name());
  print(out);
  CObject::StringDelimiter(out, nullptr);
}

void print_configuration(PrintFunction out) { environment().Configuration(out, true); }
template <bool all>
void print_task_times(PrintFunction out) {
  CTaskPool::instance->RTOSStats(all, out, environment().name(), true);
}
void print_tasks(PrintFunction out) { CTaskPool::instance->List(out, environment().name(), true); }
void print_interrupts(PrintFunction out) { CISRManager::instance->Stats(out, environment().name(), true); }
void print_shared_memory(PrintFunction out) {
  print_between_delimiters(out, [](PrintFunction to) { CMMU::instance->MmuLog(to); });
}

void print_pools(PrintFunction out) {
  const KernelObjects& objects = environment().objects;
  const auto print = [=](const char* format, const auto& pool) {
    out(format, std::size_t{pool.size()}, static_cast<int>(pool.Available()));
  };
  print_between_delimiters(out, [&](PrintFunction) {
    print("  Queues: Total: %zd, Available = %d\n", objects.queues);
    print("  Mailboxes: Total: %zd, Available = %d\n", objects.mailboxes);
    print("  Signals: Total: %zd, Available = %d\n", objects.signals);
    print("  Mutexes: Total: %zd, Available = %d\n", objects.mutexes);
    print("  Semaphores: Total: %zd, Available = %d\n", objects.semaphores);
    objects.semaphores.Status(out, nullptr, false);
  });
}

void print_object_list(const CObject& object, PrintFunction out) {
  int number = 0;
  print_between_delimiters(out,
                           [&](PrintFunction to) { CDebugAgent::ObjectListInternal(object, number, 0, to); });
}
void print_info(const CObject& object, PrintFunction out) { object.Info(out); }
void print_all_info(const CObject& object, PrintFunction out) { object.InfoRecursive(out); }
}  // namespace

void CDebugAgent::ObjectListInternal(const CObject& object, int& number, int depth, PrintFunction out) {
  constexpr int kDeepest = 9;
  constexpr const char* kIndentation = "|||||||||";
  out("  [%03d] %s+ %p - %s\n", number++, kIndentation + kDeepest - std::min(depth, kDeepest),
      static_cast<const void*>(&object), object.name());
  for (int i = 0; const CObject* const child = object.Child(i); ++i)
    ObjectListInternal(*child, number, depth + 1, out);
}

template <void (*print)(PrintFunction out), bool only_if_verbose>
Status CDebugAgent::get_text(TextRecord& record) {
  if (record.capacity || !only_if_verbose || record.header.verbose)
    print(select_text_output(TextRecord::kTextOffset, record.capacity));
  return kSuccess;
}

template <void (*print)(const CObject& object, PrintFunction out), bool has_root>
Status CDebugAgent::get_object_text(ObjectText& record) {
  const CObject* const object = find_object(record.header, record.handle, has_root);
  if (!object) return kNotFound;
  print(*object, select_text_output(ObjectText::kTextOffset, record.capacity));
  return kSuccess;
}

Status CDebugAgent::get_unit_test_status(UnitTestResults& record) {
  const auto status = CPlatformEnvironment::UnitTestStatusGet();
  record.is_complete = status.is_complete;
  record.passes = status.passes;
  record.fails = status.fails;
  record.milliseconds = status.milliseconds;
  if (!record.header.verbose) return kSuccess;
  print_between_delimiters(CLogger::Print, [&](PrintFunction out) {
    out("Unit Test Status:\n");
    out(" Complete: %s\n", status.is_complete ? "Yes" : "No");
    out(" Passes: %4d\n", static_cast<int>(status.passes));
    out(" Fails:  %4d\n", static_cast<int>(status.fails));
    out(" Time Elapsed (ms): %d\n", static_cast<int>(status.milliseconds));
  });
  return kSuccess;
}

namespace {
template <typename Record>
Record record_of(Status (CDebugAgent::*)(Record&));
}

template <auto answer>
consteval CDebugAgent::Command CDebugAgent::command() {
  using Record = decltype(record_of(answer));
  return {sizeof(Record),
          [](CDebugAgent& agent, void* record) { return (agent.*answer)(*static_cast<Record*>(record)); }};
}

constexpr CDebugAgent::Command CDebugAgent::kCommands[] = {
    command<&CDebugAgent::get_text<print_configuration, false>>(),
    command<&CDebugAgent::get_text<print_task_times<false>, false>>(),
    command<&CDebugAgent::get_text<print_task_times<true>, false>>(),
    command<&CDebugAgent::get_text<print_tasks, false>>(),
    command<&CDebugAgent::get_root>(),
    command<&CDebugAgent::find_by_name>(),
    command<&CDebugAgent::count_children>(),
    command<&CDebugAgent::get_child_object>(),
    command<&CDebugAgent::get_object_text<print_object_list, true>>(),
    command<&CDebugAgent::get_object_text<print_info, false>>(),
    command<&CDebugAgent::get_object_text<print_all_info, true>>(),
    command<&CDebugAgent::get_log_level>(),
    command<&CDebugAgent::set_log_level>(),
    command<&CDebugAgent::set_log_levels>(),
    command<&CDebugAgent::count_state_machines>(),
    command<&CDebugAgent::get_state_machine_at>(),
    command<&CDebugAgent::find_state_machine_by_name>(),
    command<&CDebugAgent::get_state_machine_log_level>(),
    command<&CDebugAgent::set_state_machine_log_level>(),
    command<&CDebugAgent::get_state_machine_text>(),
    {},
    command<&CDebugAgent::get_text<print_interrupts, true>>(),
    command<&CDebugAgent::get_text<print_pools, true>>(),
    {},
    {},
    command<&CDebugAgent::get_text<print_shared_memory, true>>(),
    command<&CDebugAgent::get_unit_test_status>(),
    command<&CDebugAgent::get_environment>(),
    command<&CDebugAgent::call_debug_function>(),
};
