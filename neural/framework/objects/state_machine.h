// State machines defined by tables, which list the possible events of each state, their actions and the next states.
//
//   constexpr sCFSMElem kDoor[] = {
//       fsm::table(),
//       fsm::state(kOpen),
//       fsm::transition<&Door::slam>(kPush, kShut),
//       fsm::state(kShut),
//       fsm::transition(kPull, kOpen),
//       fsm::end()};
//   CFSM::PostCallback(CFSM::instance->Create(kDoor, "door", &door, kOpen, 4), kPush);
//
// A machine must only be used by one thread.
#pragma once
#include <memory>

#include "common/list.h"
#include "neural/framework/objects/object.h"
#include "neural/framework/tasks/mutex.h"

struct sCFSMElem {
  enum Type : u32 { kTable, kState, kTransition, kEnd };
  // Both types of callbacks return 0 for success. `repeat` counts direct transitions from the state to itself.
  using StateCallback = int (*)(void* context, u32 repeat);
  using Action = int (*)(void* context);

  Type type;
  u32 id = 0;  // number of the state or event
  const char* name = nullptr;
  StateCallback enter = nullptr, exit = nullptr;  // called when a state is entered and left
  u32 next = 0;                                   // number of a transition's next state
  const char* next_name = nullptr;
  Action action = nullptr;
};

namespace fsm {
template <typename Owner>
Owner owner_of(int (Owner::*)());

constexpr sCFSMElem table(const char* name = nullptr) { return {.type = sCFSMElem::kTable, .name = name}; }
constexpr sCFSMElem state(u32 id, const char* name = nullptr, sCFSMElem::StateCallback enter = nullptr,
                          sCFSMElem::StateCallback exit = nullptr) {
  return {.type = sCFSMElem::kState, .id = id, .name = name, .enter = enter, .exit = exit};
}
constexpr sCFSMElem transition(u32 event, u32 next, sCFSMElem::Action action = nullptr) {
  return {.type = sCFSMElem::kTransition, .id = event, .next = next, .action = action};
}
template <auto action>  // `action` is a member function of the context
constexpr sCFSMElem transition(u32 event, u32 next) {
  using Owner = decltype(owner_of(action));
  return transition(event, next, [](void* context) { return (static_cast<Owner*>(context)->*action)(); });
}
constexpr sCFSMElem end() { return {.type = sCFSMElem::kEnd}; }
}  // namespace fsm

enum FSMStatus : int {
  kTransitionDone = 0,
  kNoTransition = 1,
  kExitFailed = 2,
  kActionFailed = 3,
  kEnterFailed = 4,
};

class CFSM : public CObject {
 public:
  using Completion = void (*)(void* context, int status);
  class Machine;

  static inline CFSM* instance = nullptr;

  CFSM(const char* name, CObject* parent);
  ~CFSM() override;

  // Returns null if the table is invalid, and logs the reason.
  Machine* Create(const sCFSMElem* table, const char* name, void* context, u32 initial_state,
                  u64 queue_length, u64 unused = 0, int debug_level = kErrorLevel);
  void Delete(Machine* machine);
  // Events posted by the machine's own callbacks are processed after the current one. Returns -1 if the queue is full
  // and the event is lost.
  static int PostCallback(Machine* machine, u32 event, Completion completion = nullptr);

  static int DebugLevelGet(const Machine* machine);
  static int DebugLevelSet(Machine* machine, int level);
  static int Log(const Machine*, PrintFunction) { return 0; }
  static const char* NameGet(const Machine* machine);

  int TotGet() const;
  Machine* FSMByIndexGet(int n) const;  // index 0 is the newest machine
  // Finds a machine by its table's name, or by its own name if the table has none.
  Machine* FSMByNameGet(const char* name) const;
  static bool IsFSM(const void* address);  // the address may be invalid
  void Info(PrintFunction out) const override;

 private:
  bool is_valid(const sCFSMElem* table) const;
  bool is_valid(const sCFSMElem* table, const sCFSMElem& state) const;

  template <typename Condition>
  Machine* find(Condition condition) const;  // returns the newest match, or null

  List<Machine, CFSM> machines_;  // in order of creation
  mutable _zqm_mutex lock_;
};
