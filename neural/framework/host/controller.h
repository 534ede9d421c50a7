// The base of whoever answers the host's commands: a task that waits for them, for commands of other tasks and for
// semaphores of its own, and handles one after the other.
//
//   class Keeper : public CController {
//    public:
//     explicit Keeper(Channels& channels) : CController("keeper", nullptr, 20, false, channels[kCommandChannel]) {
//       Spawn(1024);
//     }
//     ~Keeper() override { End(); }  // first, while the task still finds a keeper
//    private:
//     int CmdProcessor(const Message& command, const HostMemory& buffer, u64& reply) override;
//   };
#pragma once
#include "neural/framework/host/channels.h"
#include "neural/framework/memory/host_memory.h"
#include "neural/framework/tasks/signalled_task.h"

class CController : public CObject, SignalledTask {
 public:
  // Whether the first internal command comes before all of the host's. Without an output channel there are no commands
  // to the host.
  CController(const char* name, CObject* parent, int priority, bool waits_for_internal_command,
              Channel& commands, Channel* output = nullptr);
  ~CController() override;

  // From any other task; returns when it has been handled. The last one ends the controller's task.
  static constexpr u32 kStopCode = 0xDEAD'DEAD;
  void CmdInternal(u32 code);
  void Info(Outputter out) const override;

 protected:
  // The stack has 16 times that many bytes. The semaphores stay the caller's.
  void Spawn(u64 stack_size, std::span<_ksq_semaphore* const> semaphores = {});
  void End();

  int Post(u64 address, u64 length);  // a reply

  // Sends a command to the host and waits until it comes back. The argument becomes the length that it has then.
  virtual int PostCmdSynchronous(u64 address, u64 length, u64& argument);

  // All that follows is called by the task.
  virtual const char* CmdStringGet(u32) const { return nullptr; }
  virtual void CmdInternalProcessor(u32) {}
  // The buffer holds the command, and the reply if there is room; null: the host has no such memory. The reply's length
  // is at first the room for it. With 0, or another result than 0, it is sent later, by `Post`.
  virtual int CmdProcessor(const Message&, const HostMemory&, u64& /*reply*/) { return 0; }
  virtual void CmdProcessed() {}  // we no longer use the buffer
  virtual int SignalProcessor(_ksq_semaphore*) { return 0; }

 private:
  static constexpr u32 kOwnSemaphores = 3, kMostSemaphores = 8;
  void signalled(_ksq_semaphore* semaphore) override;
  void CmdProcess();

  const int priority_;
  bool waits_for_internal_command_;
  Channel& commands_;
  Channel* const output_;
  const Pooled<CSemaphorePool> internal_, internal_done_, commanded_, answered_;
  u32 internal_code_ = 0;
  u64 processed_commands_ = 0, processed_signals_ = 0;
};
