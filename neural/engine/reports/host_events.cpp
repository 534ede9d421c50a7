#include "neural/engine/reports/host_events.h"

#include <bit>
#include <cstring>

#include "neural/framework/host/logger.h"

namespace {
constexpr u32 kTag = 0x52504343;  // "RPCC"
}

CRPCClient::CRPCClient(Channel& channel, CSharedMemory& host, KSQ_workloop& workloop)
    : CObject("RPCDaemon", nullptr),
      channel_(channel),
      memory_(host, kMessages * kMessageSize, kTag),
      answers_(workloop, *this) {
  KSQ_require(KSQ_queue_init(&waiting_, kMostWaiting, sizeof(::ProgramEvent)));
  channel_.notify(answers_.request, &answers_);
}

void CRPCClient::ProgramEvent(const ::ProgramEvent& event) {
  if (KSQ_queue_try_add(&waiting_, &event) != KSQ_ST_OK) CLogger::Print("out of command cache!\n");
  send_waiting();
}

void CRPCClient::send_waiting() {
  const LockGuard guard(lock_);
  while (const auto returned = channel_.receive()) {
    const u64 index = (returned->address - memory_.address()) / kMessageSize;
    if (index < kMessages) free_ |= 1u << index;
  }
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
