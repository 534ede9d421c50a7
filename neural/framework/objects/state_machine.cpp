#include "neural/framework/objects/state_machine.h"

#include <cstring>

#include "neural/framework/objects/fifo.h"
#include "neural/framework/objects/logger.h"

namespace {
const char* text(const char* name) { return name ? name : ""; }

// Returns the next state's element, or the end of the table.
const sCFSMElem* next_state(const sCFSMElem* element) {
  do ++element;
  while (element->type == sCFSMElem::kTransition);
  return element;
}
// Returns the first state with this id that follows `element`.
const sCFSMElem* find_state(const sCFSMElem* element, u32 id) {
  while ((++element)->type != sCFSMElem::kEnd)
    if (element->type == sCFSMElem::kState && element->id == id) return element;
  return nullptr;
}
const sCFSMElem* find_transition(const sCFSMElem* state, u32 event) {
  for (const sCFSMElem* i = state + 1; i->type == sCFSMElem::kTransition; ++i)
    if (i->id == event) return i;
  return nullptr;
}
}  // namespace

class CFSM::Machine : public CDebugBase, public Link<CFSM> {
 public:
  Machine(const sCFSMElem* table, const char* name, void* context, const sCFSMElem* state, u32 capacity)
      : table(table), state(state), context_(context), capacity_(capacity), events_(new Event[capacity]) {
    this->name.add("%s", name);
  }

  int post(u32 event, Completion completion) {
    int result = -1;
    if (count_ < capacity_) {
      events_[(first_ + count_++) % capacity_] = {event, completion};
      result = 0;
    }
    if (!std::exchange(is_running_, true)) {
      run();
      is_running_ = false;
    }
    return result;
  }

  // Returns the table's name, or the machine's own name if the table has none.
  const char* type_name() const { return table->name ? table->name : static_cast<const char*>(name); }

  FormattedText<33> name;
  const sCFSMElem* const table;
  const sCFSMElem* state;

 private:
  struct Event {
    u32 id;
    Completion completion;
  };

  void run() {
    while (count_) {
      const Event event = events_[first_];
      const int status = process(event.id);
      if (event.completion) event.completion(context_, status);
      first_ = (first_ + 1) % capacity_;
      --count_;
    }
  }

  int process(u32 event) {
    const sCFSMElem* const transition = find_transition(state, event);
    if (!transition) {
      repeat_ = 0;
      return kNoTransition;
    }
    const sCFSMElem* const next = find_state(table, transition->next);
    repeat_ = next == state ? repeat_ + 1 : 0;
    const int status = perform_transition(*transition, *next);
    if (status == kTransitionDone) state = next;
    return status;
  }

  int perform_transition(const sCFSMElem& transition, const sCFSMElem& next) {
    if (state->exit && state->exit(context_, repeat_)) return report_failure(kExitFailed, transition, next);
    if (transition.action && transition.action(context_))
      return report_failure(kActionFailed, transition, next);
    if (next.enter && next.enter(context_, repeat_)) return report_failure(kEnterFailed, transition, next);
    return kTransitionDone;
  }

  int report_failure(FSMStatus status, const sCFSMElem& transition, const sCFSMElem& next) const {
    const char* format = "%s: STATUS ENTERING FAILED (%d, %s): [%d, %s]->[%d, %s]";
    if (status == kExitFailed) format = "%s: STATUS EXITING FAILED (%d, %s): [%d, %s]->[%d, %s]";
    if (status == kActionFailed) format = "%s: ACTION FAILED (%d, %s): [%d, %s]->[%d, %s]";
    ZQM_ERROR(*this, format, static_cast<const char*>(name), static_cast<int>(transition.id),
              text(transition.name), static_cast<int>(state->id), text(state->name),
              static_cast<int>(next.id), text(next.name));
    return status;
  }

  void* const context_;
  const u32 capacity_;
  const std::unique_ptr<Event[]> events_;
  u32 first_ = 0, count_ = 0;
  u32 repeat_ = 0;
  bool is_running_ = false;
};

CFSM::CFSM(const char* name, CObject* parent) : CObject(name, parent) { instance = this; }
CFSM::~CFSM() {
  for (Machine& machine : machines_) Delete(&machine);
  instance = nullptr;
}

CFSM::Machine* CFSM::Create(const sCFSMElem* table, const char* name, void* context, u32 initial_state,
                            u64 queue_length, u64, int debug_level) {
  if (!table || table->type != sCFSMElem::kTable || !is_valid(table)) return nullptr;
  const sCFSMElem* const state = find_state(table, initial_state);
  if (!state) return nullptr;
  auto* const machine =
      new Machine(table, name, context, state, static_cast<u32>(MGB2(static_cast<int>(queue_length))));
  machine->DebugLevelSet(debug_level);
  const CScopedLock guard(&lock_);
  machines_.append(machine);
  return machine;
}

bool CFSM::is_valid(const sCFSMElem* table) const {
  const sCFSMElem* state = table + 1;
  for (; state->type == sCFSMElem::kState; state = next_state(state))
    if (!is_valid(table, *state)) return false;
  if (state->type == sCFSMElem::kEnd) return true;
  ZQM_ERROR(*this, "Invalid entry type [%d].", static_cast<int>(state->type));
  return false;
}

bool CFSM::is_valid(const sCFSMElem* table, const sCFSMElem& state) const {
  const int id = static_cast<int>(state.id);
  if (find_state(&state, state.id)) {
    ZQM_ERROR(*this, "The  [%d, %s] is duplicated.", id, text(state.name));
    return false;
  }
  for (const sCFSMElem* i = &state + 1; i->type == sCFSMElem::kTransition; ++i) {
    const int next = static_cast<int>(i->next);
    for (const sCFSMElem* j = i + 1; j->type == sCFSMElem::kTransition; ++j) {
      if (i->id != j->id || i->next != j->next) continue;
      ZQM_ERROR(*this, "The  [%d, %s] -> [%d, %s] transition is duplicated.", id, text(state.name), next,
                text(i->next_name));
      return false;
    }
    if (!find_state(table, i->next)) {
      ZQM_ERROR(*this, "The transition's destination [%d, %s] -> [%d, %s] is invalid.", id, text(state.name),
                next, text(i->next_name));
      return false;
    }
  }
  return true;
}

template <typename Condition>
CFSM::Machine* CFSM::find(Condition condition) const {
  Machine* machine = machines_.last_or_null();
  while (machine && !condition(*machine)) machine = machines_.before(machine);
  return machine;
}

void CFSM::Delete(Machine* machine) {
  const CScopedLock guard(&lock_);
  if (!find([machine](const Machine& each) { return &each == machine; })) return;
  machines_.remove(machine);
  delete machine;
}

int CFSM::PostCallback(Machine* machine, u32 event, Completion completion) {
  return machine->post(event, completion);
}

int CFSM::DebugLevelGet(const Machine* machine) { return machine->debug_level(); }
int CFSM::DebugLevelSet(Machine* machine, int level) { return machine->DebugLevelSet(level); }
const char* CFSM::NameGet(const Machine* machine) { return machine->name; }

int CFSM::TotGet() const {
  int count = 0;
  for ([[maybe_unused]] const Machine& each : machines_) ++count;
  return count;
}
CFSM::Machine* CFSM::FSMByIndexGet(int n) const {
  return find([n](const Machine&) mutable { return n-- == 0; });
}
CFSM::Machine* CFSM::FSMByNameGet(const char* name) const {
  return find([name](const Machine& machine) { return std::strcmp(machine.type_name(), name) == 0; });
}
bool CFSM::IsFSM(const void* address) {
  return instance && instance->find([address](const Machine& machine) { return &machine == address; });
}

void CFSM::Info(PrintFunction out) const {
  CObject::Info(out);
  int index = 0;
  find([&](const Machine& each) {
    out("  [%03d] %p - %s - state: %s\n", index++, static_cast<const void*>(&each), each.type_name(),
        text(each.state->name));
    return false;
  });
}
