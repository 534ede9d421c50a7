#include "neural/framework/host/controller.h"

#include <gtest/gtest.h>

#include <string>

#include "neural/framework/memory/memory_layout.h"
#include "neural/framework/platform/devices.h"
#include "neural/framework/tasks/native/test_tasks.h"

constinit const RegisterWindow neural_doorbell_registers{0x8000, 0x4004};
constinit const u32 neural_doorbell_line = 0;
const u64 sys_shared_base = 0x50'0000, sys_shared_size = 0x100'0000;

namespace {
struct Bells : CChannelManager {
  explicit Bells(std::span<ChannelEntry> entries) : CChannelManager("bells", nullptr, 1) {
    Init(0, {"commands", kRequestsFromHost, 0, entries});
  }
  ~Bells() override { close(); }
  void SignalManage() override {}
};

struct Keeper : CController {
  Keeper(Channel& commands, std::string& log)
      : CController("keeper", nullptr, TaskTest::kAboveTest, false, commands), log(log) {
    Spawn(1024);
  }
  ~Keeper() override { End(); }
  void CmdInternalProcessor(u32 code) override { log += std::to_string(code) + ' '; }
  std::string& log;
};

struct Controller : TaskTest {
  ChannelEntry entries[2] = {};
  Bells bells{entries};
  std::string log;
};

TEST_F(Controller, EndsItsTaskOnTheStopCode) {
  Keeper keeper(bells.channel(0), log);
  keeper.CmdInternal(3);
  keeper.CmdInternal(CController::kStopCode);
  keeper.CmdInternal(4);  // must return although the task has ended
  EXPECT_EQ(log, "3 ");
}
}  // namespace
