// Tells the host what became of its calls. It has a few messages at a time and sends each back when it has read it; the
// others wait.
#pragma once
#include "neural/framework/memory/lent_memory.h"
#include "neural/framework/tasks/io_object.h"
#include "neural/protocol/program.h"

class CRPCClient : public CFilter {
 public:
  static inline CRPCClient* instance = nullptr;

  CRPCClient(Channel& channel, CSharedMemory& host);
  ~CRPCClient() override;

  void ProgramEvent(const ::ProgramEvent& event);

 private:
  static constexpr u32 kMessages = 7, kMessageSize = 384, kMostWaiting = 512;
  enum Command : u32 { kProgramEvent = 4 };

  int CmdProcessor(u32 code, u64 length, u64 reply_room, void* data) override;
  int SignalProcessor(_ksq_semaphore* semaphore) override;
  void send_waiting();

  Channel& channel_;
  const LentMemory memory_;
  const Pooled<CSemaphorePool> cmdSemaT2H;
  CPipe pipe_;
  _ksq_queue waiting_;
  u32 free_ = (1 << kMessages) - 1;  // a bit for each message that the host does not have
  u32 sequence_ = 0;
};
