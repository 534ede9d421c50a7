#include "neural/framework/objects/state_machine.h"

#include <gtest/gtest.h>

#include <string>

#include "kernel/native/processor.h"
#include "neural/framework/objects/logger.h"

namespace {
enum { kOpen, kShut, kBroken };
enum { kPush, kPull, kKick, kKnock };

struct Door {
  int slam() {
    log += "slam ";
    return fails;
  }
  int kick() {
    log += "kick ";
    CFSM::PostCallback(machine, kPull, tell);
    log += "kicked ";
    return 0;
  }
  static int enter(void* door, u32 repeat) {
    static_cast<Door*>(door)->log += "in" + std::to_string(repeat) + " ";
    return 0;
  }
  static int leave(void* door, u32 repeat) {
    static_cast<Door*>(door)->log += "out" + std::to_string(repeat) + " ";
    return 0;
  }
  static void tell(void* door, int status) {
    static_cast<Door*>(door)->log += "=" + std::to_string(status) + " ";
  }

  std::string log;
  int fails = 0;
  CFSM::Machine* machine = nullptr;
};
constexpr sCFSMElem kDoor[] = {fsm::table("door"),
                               fsm::state(kOpen, "open"),
                               fsm::transition<&Door::slam>(kPush, kShut),
                               fsm::state(kShut, "shut", Door::enter, Door::leave),
                               fsm::transition(kPull, kOpen),
                               fsm::transition<&Door::kick>(kKick, kShut),
                               fsm::transition(kKnock, kShut),
                               fsm::end()};

struct StateMachine : testing::Test {
  static void SetUpTestSuite() { native_start_threads(); }
  StateMachine() { door.machine = manager.Create(kDoor, "front", &door, kOpen, 4); }
  std::string after(u32 event) {
    door.log.clear();
    EXPECT_EQ(CFSM::PostCallback(door.machine, event, Door::tell), 0);
    return door.log;
  }
  CFSM manager{"FSMMan", nullptr};
  Door door;
};

TEST_F(StateMachine, FollowsItsTransitions) {
  EXPECT_EQ(after(kPull), "=1 ");
  EXPECT_EQ(after(kPush), "slam in0 =0 ");
  EXPECT_EQ(after(kKnock), "out1 in1 =0 ");
  EXPECT_EQ(after(kKnock), "out2 in2 =0 ");
  EXPECT_EQ(after(kPull), "out0 =0 ");
  door.fails = 1;
  EXPECT_EQ(after(kPush), "slam =3 ");
  // slam() has failed, so the door is still open; 1 is the result of events without a transition.
  EXPECT_EQ(after(kPull), "=1 ");
}

TEST_F(StateMachine, QueuesEventsFromItsOwnCallbacks) {
  after(kPush);
  EXPECT_EQ(after(kKick), "out1 kick kicked in1 =0 out0 =0 ");
}

TEST_F(StateMachine, RefusesInvalidTables) {
  const sCFSMElem twice[] = {fsm::table(), fsm::state(1), fsm::state(1), fsm::end()};
  const sCFSMElem same[] = {fsm::table(), fsm::state(1), fsm::transition(2, 1), fsm::transition(2, 1),
                            fsm::end()};
  const sCFSMElem nowhere[] = {fsm::table(), fsm::state(1), fsm::transition(2, 3), fsm::end()};
  const sCFSMElem no_table[] = {fsm::state(1), fsm::end()};
  const sCFSMElem nested[] = {fsm::table(), fsm::state(1), fsm::table(), fsm::end()};
  for (const sCFSMElem* const table : {twice, same, nowhere, no_table, nested})
    EXPECT_EQ(manager.Create(table, "", nullptr, 1, 4), nullptr);
  const sCFSMElem choice[] = {fsm::table(),          fsm::state(1), fsm::transition(2, 1),
                              fsm::transition(2, 3), fsm::state(3), fsm::end()};
  EXPECT_NE(manager.Create(choice, "", nullptr, 1, 4), nullptr);
  EXPECT_EQ(manager.TotGet(), 2);
  EXPECT_EQ(manager.FSMByIndexGet(1), door.machine);
  EXPECT_EQ(manager.FSMByNameGet("door"), door.machine);
  EXPECT_TRUE(CFSM::IsFSM(door.machine));
  EXPECT_FALSE(CFSM::IsFSM(&door));
}

std::string log_text;
int add_to_log(const char* format, std::va_list arguments) {
  char text[128];
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  log_text += text;
  return length;
}

// The second state with the number 1 makes the table invalid, not the transition to state 3.
TEST_F(StateMachine, LogsTheFirstFaultInATable) {
  const CLogger logger{add_to_log, std::vsnprintf};
  const sCFSMElem table[] = {fsm::table(),          fsm::state(1, "first"),  fsm::state(2),
                             fsm::transition(2, 3), fsm::state(1, "second"), fsm::end()};
  EXPECT_EQ(manager.Create(table, "", nullptr, 1, 4), nullptr);
  EXPECT_NE(log_text.find("The  [1, first] is duplicated.\n"), std::string::npos) << log_text;
}
}  // namespace
