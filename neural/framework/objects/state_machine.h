// State machines that are tables: what may happen in each state, what is done then, and which state follows.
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
// A machine belongs to one thread.
#pragma once
#include <memory>

#include "common/list.h"
#include "neural/framework/objects/object.h"
#include "neural/framework/tasks/mutex.h"

struct sCFSMElem {
  enum Type : u32 { kTable, kState, kTransition, kEnd };
  using Passage = int (*)(void* context, u32 repeat);  // how often the state has followed itself
  using Action = int (*)(void* context);               // these two fail with anything but 0

  Type type;
  u32 id = 0;  // of the state or the event
  const char* name = nullptr;
  Passage enter = nullptr, exit = nullptr;  // of states
  u32 next = 0;                             // of transitions
  const char* next_name = nullptr;
  Action action = nullptr;
};

namespace fsm {
template <typename Owner>
Owner owner_of(int (Owner::*)());

constexpr sCFSMElem table(const char* name = nullptr) { return {.type = sCFSMElem::kTable, .name = name}; }
constexpr sCFSMElem state(u32 id, const char* name = nullptr, sCFSMElem::Passage enter = nullptr,
                          sCFSMElem::Passage exit = nullptr) {
  return {.type = sCFSMElem::kState, .id = id, .name = name, .enter = enter, .exit = exit};
}
constexpr sCFSMElem transition(u32 event, u32 next, sCFSMElem::Action action = nullptr) {
  return {.type = sCFSMElem::kTransition, .id = event, .next = next, .action = action};
}
template <auto action>  // a member of the context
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

  // Null: something is wrong with the table, and a message says what.
  Machine* Create(const sCFSMElem* table, const char* name, void* context, u32 initial_state,
                  u64 queue_length, u64 unused = 0, int debug_level = kErrors);
  void Delete(Machine* machine);
  // An event that comes from one of the machine's own callbacks is processed after the current one. -1: it is lost, the
  // queue is full.
  static int PostCallback(Machine* machine, u32 event, Completion completion = nullptr);

  static int DebugLevelGet(const Machine* machine);
  static int DebugLevelSet(Machine* machine, int level);
  static int Log(const Machine*, Outputter) { return 0; }
  static const char* NameGet(const Machine* machine);

  int TotGet() const;
  Machine* FSMByIndexGet(int n) const;  // the newest first
  Machine* FSMByNameGet(const char* name) const;
  static bool IsFSM(const void* address);  // any address
  void Info(Outputter out) const override;

 private:
  bool is_sound(const sCFSMElem* table) const;
  bool is_sound(const sCFSMElem* table, const sCFSMElem& state) const;

  template <typename Condition>
  Machine* find(Condition holds) const;  // the newest one, or null

  List<Machine, CFSM> machines_;  // the newest last
  mutable _zqm_mutex lock_;
};
