// Tells the host what became of its calls. It has a few messages at a time and sends each back when it has read it; the
// others wait.
#pragma once
#include "neural/framework/objects/duty.h"
#include "neural/framework/memory/lent_memory.h"
#include "neural/protocol/program.h"

class CRPCClient : public CObject {
 public:
  CRPCClient(Channel& channel, CSharedMemory& host, KSQ_workloop& workloop);

  void ProgramEvent(const ::ProgramEvent& event);

 private:
  static constexpr u32 kMessages = 7, kMessageSize = 384, kMostWaiting = 512;

  void send_waiting();

  Channel& channel_;
  const LentMemory memory_;
  _ksq_lock lock_;  // for all that follows
  _ksq_queue waiting_;
  u32 free_ = (1 << kMessages) - 1;  // a bit for each message that the host does not have
  u32 sequence_ = 0;
  Duty<CRPCClient, &CRPCClient::send_waiting> answers_;
};
