#include "neural/engine/reports/host_events.h"

#include <bit>
#include <cstring>

#include "kernel/assert.h"

namespace {
constexpr u32 kTag = 0x52504343;  // "RPCC"
constexpr int kPriority = 20, kPipeDepth = 100;
constexpr u64 kStackSize = 4096;
}  // namespace

CRPCClient::CRPCClient(Channel& channel, CSharedMemory& host)
    : CFilter("RPCDaemon", nullptr, kPriority, 1, 0, 0),
      channel_(channel),
      memory_(host, kMessages * kMessageSize, kTag),
      pipe_("CRPCClientPipe", this, kPipeDepth) {
  ZQM_ASSERT_TEXT(!instance, "__null == instance");
  KSQ_require(KSQ_queue_init(&waiting_, kMostWaiting, sizeof(::ProgramEvent)));
  Spawn(kStackSize, {cmdSemaT2H});
  Setup();
  Start();
  BindInput(0, &pipe_);
  channel_.notify(cmdSemaT2H);
  instance = this;
}
CRPCClient::~CRPCClient() {
  instance = nullptr;
  channel_.notify(nullptr);
  End();
}

void CRPCClient::ProgramEvent(const ::ProgramEvent& event) {
  const zqmMsg message = zqmMsg::command(kProgramEvent, event);
  pipe_.Post(&message, -1);
}

int CRPCClient::CmdProcessor(u32 code, u64, u64, void* data) {
  ZQM_ASSERT(code == kProgramEvent);
  if (KSQ_queue_try_add(&waiting_, data) != KSQ_ST_OK) ZQM_MESSAGE("out of command cache!\n");
  send_waiting();
  return 0;
}

int CRPCClient::SignalProcessor(_ksq_semaphore*) {
  while (const auto returned = channel_.receive()) {
    const u64 index = (returned->address - memory_.address()) / kMessageSize;
    if (index < kMessages) free_ |= 1u << index;
  }
  send_waiting();
  return 0;
}

void CRPCClient::send_waiting() {
  ::ProgramEvent event;
  while (free_ && channel_.has_room() && KSQ_queue_try_remove(&waiting_, &event) == KSQ_ST_OK) {
    const u32 index = static_cast<u32>(std::countr_zero(free_));
    free_ &= free_ - 1;
    event.token = sequence_++ << 16 | index;
    event.id = CVRB_CMD_PROGRAM_EVENT;
    const u64 place = memory_.address() + index * kMessageSize;
    std::memcpy(reinterpret_cast<void*>(place), &event, sizeof event);
    channel_.send({place, sizeof event, sizeof event});
  }
}
