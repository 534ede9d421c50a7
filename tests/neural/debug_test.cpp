// needs: images/neuralfw
// The debug agent, through which the host inspects the firmware.
#include <gtest/gtest.h>

#include <set>
#include <sstream>

#include "host/neural/debugger.h"
#include "host/neural/machine.h"

using namespace neural_debug;

namespace {
struct NeuralDebug : testing::Test {
  NeuralDebug() {
    machine.session.boot();
    machine.session.run_for(soc::kMillisecond);  // until the start-up messages have been sent
  }
  // Returns what the action has added to the firmware's log.
  template <typename Action>
  std::string logged(Action action) {
    const std::size_t before = machine.host.texts.size();
    action();
    machine.session.run_for(soc::kMillisecond);
    return machine.host.texts.substr(before);
  }
  host::NeuralMachine machine;
  host::NeuralDebugger debugger{machine.session, machine.host};
};

TEST_F(NeuralDebug, ListsTheFrameworksObjects) {
  const struct {
    Query look;
    const char* line;
  } texts[] = {{kConfiguration, "\n  MMU Page Size: 16384 bytes\n"},
               {kTaskTimes, "\nQTX  "},
               {kAllTaskTimes, "\nDEBUG AGENT  "},
               {kTasks, " | cobrinChMan06\n"},
               {kTasks, " | QtxEngine\n"},
               {kTasks, " 0x001000 | TASKTERMINATOR\n"},
               {kInterrupts, "\n    [00][04] count = 0 - registered callbacks = 1\n"},
               {kInterrupts, "\n    [03][16] count = "},
               {kBufferPools, "\n  Mailboxes: Total: 128, Available = "},
               {kBufferPools, "\n  Signals: Total: 1536, Available = 1522\n"},
               {kSharedMemory, "len=0x018000[98304]"}};
  for (const auto& each : texts) {
    const std::string text = debugger.text(each.look);
    EXPECT_TRUE(text.starts_with("\n- cobrin ---")) << text;
    EXPECT_TRUE(text.ends_with("---\n\n")) << text;
    EXPECT_NE(text.find(each.line), std::string::npos) << text;
  }
  EXPECT_NE(debugger.text(kObjectList, 0).find("\n  [001] |+ "), std::string::npos);
}

// The debugger reports how much time each task has used since the last query.
TEST_F(NeuralDebug, ChargesTimeToTheTaskThatUsedIt) {
  const auto used = [&](const std::string& text, const char* name) {  // returns the used time in microseconds
    const std::size_t line = text.find(std::string("\n") + name + ' ');
    if (line == std::string::npos) return 0;
    std::istringstream rest(text.substr(line + 31));
    float percent;
    int time = 0;
    rest >> percent >> time;
    return time;
  };
  debugger.text(kTaskTimes);
  machine.session.run_for(100 * soc::kMillisecond);
  const std::string text = debugger.text(kTaskTimes);
  // The system thread waits for interrupts while no other thread can run. This counts as sleep.
  EXPECT_GE(used(text, "IDLE"), 99'900) << text;
  EXPECT_LE(used(text, "System Thread"), 10) << text;
  EXPECT_NE(text.find("\nduty : 1 %\n"), std::string::npos) << text;
  EXPECT_EQ(used(text, "power"), 0) << text;
  EXPECT_EQ(text.find("cobrinChMan02"), text.rfind("cobrinChMan02"));

  machine.chip.core.schedule_after(soc::kSecond, [this] { machine.wake(); });
  machine.host.send_command(CVRB_CMD_SUSPEND);
  const std::string later = debugger.text(kTaskTimes);
  EXPECT_GE(used(later, "IDLE"), 990'000) << later;
  EXPECT_EQ(used(later, "FIQ"), 0);
}

// Every object must be reachable from the root or the environment, and must describe itself.
TEST_F(NeuralDebug, TraversesTheObjectTree) {
  std::set<std::string> names;
  const std::function<void(const host::NeuralDebugger::Object&)> walk = [&](const auto& object) {
    names.insert(object.name);
    EXPECT_TRUE(debugger.info(object.handle).starts_with("OBJECT: " + object.name)) << object.name;
    for (u32 i = 0; i < object.children; ++i) walk(debugger.child(object.handle, i).value());
    EXPECT_EQ(debugger.child(object.handle, object.children)->handle, 0u);
  };
  walk(debugger.root());
  walk(debugger.environment());
  for (const char* name :
       {"QTX", "Y59ConfigDrv", "SharedMemoryManager", "DEBUG AGENT", "GPTimer0", "cobrinChMan00"})
    EXPECT_TRUE(names.contains(name)) << name;
}

TEST_F(NeuralDebug, ReportsThePhysicalAddressOfRegisters) {
  const std::string text = debugger.info(debugger.find("GPIO")->handle);
  EXPECT_NE(text.find("  base address = 0x229840050\n"), std::string::npos) << text;
}

TEST_F(NeuralDebug, ChangesLogLevels) {
  const auto environment = debugger.environment();
  const u64 gpio = debugger.find("GPIO")->handle;
  EXPECT_EQ(debugger.set_level(gpio, 1000), 20u);
  EXPECT_EQ(debugger.find("GPIO")->level, 255u);
  EXPECT_EQ(debugger.set_level(environment.handle, 5, true), 20u);
  for (const char* name : {"GPIO", "FSMMan", "cobrin"}) EXPECT_EQ(debugger.find(name)->level, 5u);
  EXPECT_EQ(debugger.find("QTX")->level, 20u);
}

TEST_F(NeuralDebug, RefusesUnknownNames) {
  EXPECT_FALSE(debugger.find("QT"));
  EXPECT_FALSE(debugger.find(""));
  EXPECT_FALSE(debugger.find(std::string(32, 'x')));
  debugger.is_verbose = true;
  EXPECT_EQ(logged([&] { debugger.find(std::string(32, 'x')); }),
            "DEBUG AGENT: CMD = 5 - String name too long [> 31]\n");
  EXPECT_EQ(logged([&] { debugger.find("QT"); }), "DEBUG AGENT: CMD = 5 - No object with such name : QT\n");
}

// The host could send any value as a handle.
TEST_F(NeuralDebug, RefusesInvalidHandles) {
  const u64 good = debugger.environment().handle;
  for (const u64 handle :
       {u64{1}, u64{0x4000}, good + 8, good - 1, u64{0x3FFF'FFF8}, ~u64{0}, u64{1} << 40}) {
    for (const u16 look : {kChildObjectCount, kChildObject, kObjectList, kObjectInfo, kObjectInfoRecursive,
                           kLogLevel, kSetLogLevel, kSetLogLevelRecursively, kStateMachineLogLevel,
                           kSetStateMachineLogLevel, kStateMachineLog, kRunDebugFunction}) {
      DebugFunctionCall record{{}, 0, handle, {}};
      EXPECT_EQ(debugger.send_command(look, record), kNotFound) << look;
    }
  }
  DebugFunctionCall record{{}, 0, good, {1, 2, 3, 4}};
  EXPECT_EQ(debugger.send_command(kRunDebugFunction, record), kSuccess);
}

TEST_F(NeuralDebug, DescribesTheStateMachines) {
  StateMachineCount count{};
  EXPECT_EQ(debugger.send_command(kStateMachineCount, count), kSuccess);
  ASSERT_GT(count.count, 0u);
  IndexedStateMachine last{{}, count.count - 1, 0, {}}, none{{}, count.count, 0, {}};
  EXPECT_EQ(debugger.send_command(kStateMachineByIndex, none), kNotFound);
  EXPECT_EQ(debugger.send_command(kStateMachineByIndex, last), kSuccess);
  EXPECT_STREQ(last.name, "QTXFSM");
  NamedStateMachine named{{}, "QTXFSM", 0, 0}, nameless{};
  EXPECT_EQ(debugger.send_command(kStateMachineByName, named), kSuccess);
  EXPECT_EQ(named.handle, last.handle);
  EXPECT_EQ(debugger.send_command(kStateMachineByName, nameless), kNotFound);
  LogLevelRecord level{{}, 0, last.handle, 300};
  EXPECT_EQ(debugger.send_command(kSetStateMachineLogLevel, level), kSuccess);
  EXPECT_EQ(level.level, 10u);
  EXPECT_EQ(debugger.send_command(kStateMachineLogLevel, level), kSuccess);
  EXPECT_EQ(level.level, 255u);
}

// Text is truncated if it does not fit into the buffer. Without a buffer, it is written to the log, but only if the
// host has requested logging.
TEST_F(NeuralDebug, TruncatesTextThatDoesNotFitIntoTheHostsBuffer) {
  const host::Buffer buffer = machine.session.memory.allocate(64);
  const auto request_text = [&](u32 room, u64 length, bool is_verbose = false) {
    std::ranges::fill(buffer.bytes, std::byte{'#'});
    buffer.at<TextRecord>() = {{0, kBufferPools, 9, is_verbose}, room};
    return logged([&] { machine.host.send_debug_request({buffer.address, length, 0}); });
  };
  const auto text = [&] { return std::string(&buffer.at<char>(TextRecord::kTextOffset), 24); };
  EXPECT_EQ(request_text(20, 64), "");
  EXPECT_EQ(text(), std::string("\n- cobrin ---------\0####", 24));
  EXPECT_EQ(request_text(1000, 26), "");  // the request claims more room than its buffer has
  EXPECT_EQ(text(), std::string("\n- cobrin\0##############", 24));
  EXPECT_EQ(request_text(0, 64), "");
  EXPECT_EQ(text(), std::string(24, '#'));
  EXPECT_NE(request_text(0, 64, true).find("  Queues: Total: 1024"), std::string::npos);
}

TEST_F(NeuralDebug, AnswersEvenUnknownAndMalformedRequests) {
  const struct {
    u16 look;
    Status status;
  } cases[] = {
      {20, kSuccess}, {23, kSuccess}, {kUnitTests, kSuccess}, {29, kUnknownQuery}, {0xFFFF, kUnknownQuery}};
  for (const auto& each : cases) {
    UnitTestResults record{{}, 7, 7, 7, 7};
    EXPECT_EQ(debugger.send_command(each.look, record), each.status) << each.look;
    EXPECT_EQ(record.passes, each.look == kUnitTests ? 0u : 7u);
  }
  for (const Message& wrong : std::initializer_list<Message>{{0x4000, 64, 5}, {0, 0, 6}, {~u64{3}, 64, 7}}) {
    const Message answer = machine.host.send_debug_request(wrong);
    EXPECT_EQ(answer.address, wrong.address);
    EXPECT_EQ(answer.argument, wrong.argument);
  }
}
}  // namespace
