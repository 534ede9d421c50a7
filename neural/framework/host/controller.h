// Base class for objects that answer the host's commands. Its task handles the host's commands, internal commands from
// other tasks, and signals, one after the other.
//
//   class Keeper : public CController {
//    public:
//     explicit Keeper(Channels& channels) : CController("keeper", nullptr, 20, false, channels[kCommandChannel]) {
//       Spawn(1024);
//     }
//     ~Keeper() override { End(); }  // first, since the task still uses the object
//    private:
//     int CmdProcessor(const Message& command, const HostMemory& buffer, u64& reply) override;
//   };
#pragma once
#include "neural/framework/host/channels.h"
#include "neural/framework/memory/host_memory.h"
#include "neural/framework/tasks/signalled_task.h"

class CController : public CObject, SignalledTask {
 public:
  // `waits_for_internal_command`: the first internal command is handled before any command of the host. Without
  // `output`, no commands can be sent to the host.
  CController(const char* name, CObject* parent, int priority, bool waits_for_internal_command,
              Channel& commands, Channel* output = nullptr);
  ~CController() override;

  // Sends an internal command to the controller's task, and waits until it was handled. Must be called by another task.
  // The code kStopCode ends the controller's task.
  static constexpr u32 kStopCode = 0xDEAD'DEAD;
  void CmdInternal(u32 code);
  void Info(PrintFunction out) const override;

 protected:
  // Starts the controller's task. `stack_size` is in units of 16 bytes. The task also waits for `semaphores`, which
  // still belong to the caller.
  void Spawn(u64 stack_size, std::span<_ksq_semaphore* const> semaphores = {});
  void End();

  int Post(u64 address, u64 length);  // sends a reply

  // Sends a command to the host and waits for its return. `argument` receives the returned length.
  virtual int PostCmdSynchronous(u64 address, u64 length, u64& argument);

  // The following functions are called by the controller's task.
  virtual const char* CmdStringGet(u32) const { return nullptr; }
  virtual void CmdInternalProcessor(u32) {}
  // Handles a command. `buffer` contains the command and has room for the reply; it is null if the command's address
  // and length are not within the host's memory. `reply` is initially the size of this room, and receives the length of
  // the reply. If the function sets `reply` to 0 or does not return 0, it must send the reply later with `Post`.
  virtual int CmdProcessor(const Message&, const HostMemory& /*buffer*/, u64& /*reply*/) { return 0; }
  virtual void CmdProcessed() {}  // called when the buffer is no longer used
  virtual int SignalProcessor(_ksq_semaphore*) { return 0; }

 private:
  static constexpr u32 kOwnSemaphores = 3, kMaxSemaphores = 8;
  void on_signal(_ksq_semaphore* semaphore) override;
  void CmdProcess();

  const int priority_;
  bool waits_for_internal_command_;
  Channel& commands_;
  Channel* const output_;
  const PoolObject<CSemaphorePool> internal_, internal_done_, commanded_, answered_;
  u32 internal_code_ = 0;
  u64 processed_commands_ = 0, processed_signals_ = 0;
};
