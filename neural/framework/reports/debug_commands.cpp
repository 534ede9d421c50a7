// The debug agent's commands.
#include <algorithm>
#include <cstring>

#include "neural/framework/platform/platform_environment.h"
#include "neural/framework/reports/debug_agent.h"

using namespace neural_debug;

namespace {
CPlatformEnvironment& environment() { return *CPlatformEnvironment::instance; }
// Prints a text between two horizontal lines.
template <typename Tell>
void tell_framed(Outputter out, Tell tell) {
  CObject::StringDelimiter(out, environment().name());
  tell(out);
  CObject::StringDelimiter(out, nullptr);
}

void tell_configuration(Outputter out) { environment().Configuration(out, true); }
template <bool all>
void tell_task_times(Outputter out) {
  CTaskPool::instance->RTOSStats(all, out, environment().name(), true);
}
void tell_tasks(Outputter out) { CTaskPool::instance->List(out, environment().name(), true); }
void tell_interrupts(Outputter out) { CISRManager::instance->Stats(out, environment().name(), true); }
void tell_shared_memory(Outputter out) {
  tell_framed(out, [](Outputter to) { CMMU::instance->MmuLog(to); });
}

void tell_pools(Outputter out) {
  const KernelObjects& objects = environment().objects;
  const auto tell = [=](const char* format, const auto& pool) {
    out(format, std::size_t{pool.size()}, static_cast<int>(pool.Available()));
  };
  tell_framed(out, [&](Outputter) {
    tell("  Queues: Total: %zd, Available = %d\n", objects.queues);
    tell("  Mailboxes: Total: %zd, Available = %d\n", objects.mailboxes);
    tell("  Signals: Total: %zd, Available = %d\n", objects.signals);
    tell("  Mutexes: Total: %zd, Available = %d\n", objects.mutexes);
    tell("  Semaphores: Total: %zd, Available = %d\n", objects.semaphores);
    objects.semaphores.Status(out, nullptr, false);
  });
}

void list_all(const CObject& object, Outputter out) {
  int number = 0;
  tell_framed(out, [&](Outputter to) { CDebugAgent::ObjectListInternal(object, number, 0, to); });
}
void tell_info(const CObject& object, Outputter out) { object.Info(out); }
void tell_all_info(const CObject& object, Outputter out) { object.InfoRecursive(out); }
}  // namespace

void CDebugAgent::ObjectListInternal(const CObject& object, int& number, int depth, Outputter out) {
  constexpr int kDeepest = 9;
  constexpr const char* kIndentation = "|||||||||";
  out("  [%03d] %s+ %p - %s\n", number++, kIndentation + kDeepest - std::min(depth, kDeepest),
      static_cast<const void*>(&object), object.name());
  for (int i = 0; const CObject* const child = object.Child(i); ++i)
    ObjectListInternal(*child, number, depth + 1, out);
}

template <void (*tell)(Outputter out), bool only_if_verbose>
Status CDebugAgent::tell_text(TextRecord& record) {
  if (record.room || !only_if_verbose || record.header.verbose)
    tell(open_text(TextRecord::kText, record.room));
  return kSeen;
}

template <void (*tell)(const CObject& object, Outputter out), bool has_root>
Status CDebugAgent::tell_object(ObjectText& record) {
  const CObject* const object = find_object(record.header, record.handle, has_root);
  if (!object) return kNotThere;
  tell(*object, open_text(ObjectText::kText, record.room));
  return kSeen;
}

Status CDebugAgent::tell_unit_tests(UnitTests& record) {
  const auto status = CPlatformEnvironment::UnitTestStatusGet();
  record.is_complete = status.is_complete;
  record.passes = status.passes;
  record.fails = status.fails;
  record.milliseconds = status.milliseconds;
  if (!record.header.verbose) return kSeen;
  tell_framed(CLogger::Print, [&](Outputter out) {
    out("Unit Test Status:\n");
    out(" Complete: %s\n", status.is_complete ? "Yes" : "No");
    out(" Passes: %4d\n", static_cast<int>(status.passes));
    out(" Fails:  %4d\n", static_cast<int>(status.fails));
    out(" Time Elapsed (ms): %d\n", static_cast<int>(status.milliseconds));
  });
  return kSeen;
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
    command<&CDebugAgent::tell_text<tell_configuration, false>>(),
    command<&CDebugAgent::tell_text<tell_task_times<false>, false>>(),
    command<&CDebugAgent::tell_text<tell_task_times<true>, false>>(),
    command<&CDebugAgent::tell_text<tell_tasks, false>>(),
    command<&CDebugAgent::tell_root>(),
    command<&CDebugAgent::find_by_name>(),
    command<&CDebugAgent::count_children>(),
    command<&CDebugAgent::tell_child>(),
    command<&CDebugAgent::tell_object<list_all, true>>(),
    command<&CDebugAgent::tell_object<tell_info, false>>(),
    command<&CDebugAgent::tell_object<tell_all_info, true>>(),
    command<&CDebugAgent::tell_level>(),
    command<&CDebugAgent::set_level>(),
    command<&CDebugAgent::set_levels>(),
    command<&CDebugAgent::count_machines>(),
    command<&CDebugAgent::tell_machine_at>(),
    command<&CDebugAgent::find_machine_by_name>(),
    command<&CDebugAgent::tell_machine_level>(),
    command<&CDebugAgent::set_machine_level>(),
    command<&CDebugAgent::tell_machine>(),
    {},
    command<&CDebugAgent::tell_text<tell_interrupts, true>>(),
    command<&CDebugAgent::tell_text<tell_pools, true>>(),
    {},
    {},
    command<&CDebugAgent::tell_text<tell_shared_memory, true>>(),
    command<&CDebugAgent::tell_unit_tests>(),
    command<&CDebugAgent::tell_environment>(),
    command<&CDebugAgent::call_special_function>(),
};
