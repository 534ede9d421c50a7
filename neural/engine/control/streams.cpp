#include "neural/engine/control/streams.h"

#include "neural/engine/control/controller.h"
#include "neural/engine/reports/rpc_client.h"
#include "neural/framework/reports/time_code.h"

namespace {
float seconds(u64 ticks) {
  return static_cast<float>(ticks) / static_cast<float>(IspTimestampFrequency()) / 1'000'000;
}
}  // namespace

constexpr sCFSMElem Stream::fsmChannel[] = {
    fsm::table(),

    fsm::state(kIdle),
    fsm::transition<&Stream::ChannelCmd>(kAnyChannelCommand, kIdle),
    fsm::transition<&Stream::ChannelCmdInvalid>(kChannelCmdReady, kIdle),
    fsm::transition(kChannelStop, kIdle),
    fsm::transition<&Stream::ChannelSetup>(kChannelSetup, kSetUp),

    fsm::state(kSetUp),
    fsm::transition<&Stream::ChannelReset>(kChannelReset, kSetUp),
    fsm::transition<&Stream::ChannelCmd>(kAnyChannelCommand, kStopped),
    fsm::transition<&Stream::ChannelCmd>(kChannelCmdReady, kStopped),
    fsm::transition(kChannelStop, kSetUp),
    fsm::transition<&Stream::ChannelStart>(kChannelStart, kRunning),
    fsm::transition<&Stream::ChannelTearDown>(kChannelTearDown, kIdle),

    fsm::state(kStopped),
    fsm::transition<&Stream::ChannelReset>(kChannelReset, kSetUp),
    fsm::transition<&Stream::ChannelCmd>(kAnyChannelCommand, kStopped),
    fsm::transition<&Stream::ChannelCmd>(kChannelCmdReady, kStopped),
    fsm::transition(kChannelStop, kStopped),
    fsm::transition<&Stream::ChannelStart>(kChannelStart, kRunning),
    fsm::transition<&Stream::ChannelTearDown>(kChannelTearDown, kIdle),

    fsm::state(kStandby),
    fsm::transition<&Stream::ChannelStop>(kChannelStop, kStopped),
    fsm::transition<&Stream::ChannelStart>(kChannelStart, kRunning),
    fsm::transition<&Stream::ChannelCmd>(kAnyChannelCommand, kStandby),
    fsm::transition<&Stream::ChannelCmd>(kChannelCmdReady, kStandby),

    fsm::state(kRunning),
    fsm::transition(kChannelStart, kRunning),
    fsm::transition<&Stream::ChannelCmd>(kAnyChannelCommand, kRunning),
    fsm::transition<&Stream::ChannelCmd>(kChannelCmdReady, kRunning),
    fsm::transition<&Stream::ChannelStandby>(kChannelStandby, kStandby),
    fsm::transition<&Stream::ChannelStop>(kChannelStop, kStopped),

    fsm::end(),
};

Stream::Stream(u32 index, CQTXController& controller)
    : index_(index),
      controller_(controller),
      pipe_(controller.NameAppend("NotifCh", static_cast<int>(index)), &controller, 10),
      fsm(CFSM::instance->Create(fsmChannel, controller.NameAppend("FSMCh", static_cast<int>(index)), this,
                                 kIdle, 32)) {
  ZQM_ASSERT_TEXT(fsm, "chDescr[i].fsm != 0");
  pipe_.AttachSemaphore(semaphore_);
  pipe_.AttachFilter(&controller);
}
Stream::~Stream() {
  pipe_.AttachFilter(nullptr);
  pipe_.AttachSemaphore(nullptr);
  CFSM::instance->Delete(fsm);
}

int Stream::ChannelCmd() {
  const CurrentCommand& command = controller_.current();
  const char* const name = controller_.CmdStringGet(command.id);
  const u64 start = IspTimeCodeGet();
  controller_.Print("[%s: %.6f] CH = %zx CMD = %#04x [%s]\n", controller_.name(), double{seconds(start)},
                    std::size_t{index_}, command.id, name);
  const u64 end = IspTimeCodeGet();
  constexpr float kMicroseconds = 1'000'000;
  NEURAL_TRACE(controller_, "[%s: %.6f (delta: %f us)] CMD = %#04x [%s] Executed.", controller_.name(),
               double{seconds(end)}, double{seconds(end - start) * kMicroseconds}, command.id, name);
  return 0;
}

int Stream::ChannelCmdInvalid() {
  const CurrentCommand& command = controller_.current();
  controller_.Print("CH = %zx NOT READY, CMD = %#04x [%s]\n", std::size_t{index_}, command.id,
                    controller_.CmdStringGet(command.id));
  return -1;
}

int Stream::ChannelSetup() {
  CRPCClient::instance->TracePost2Host(kControllerTrace, 0);
  return 0;
}
