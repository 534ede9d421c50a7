// The root of the firmware's run time: everything else stands on what it brings up, in the order of its members.
#pragma once
#include <array>

#include "neural/framework/host/channels.h"
#include "neural/framework/host/host_handshake.h"
#include "neural/framework/host/host_logger.h"
#include "neural/framework/memory/lent_memory.h"
#include "neural/framework/objects/state_machine.h"
#include "neural/framework/tasks/task_pool.h"

class CPlatformEnvironment : public CObject {
 public:
  static inline CPlatformEnvironment* instance = nullptr;

  CPlatformEnvironment();  // returns when the host has given its go

  int BootArg(u32 number, u32* value) const;  // 0, or -1: the host has not given so many
  int ChipMinorRev() const;                   // -1: unknown
  void Info(Outputter out) const override;
  void Configuration(Outputter out) const;
  [[noreturn]] void Idle();

 private:
  static constexpr u32 kBootArguments = 64, kTasks = 128;
  void add_extra_heap();

  struct Kernel {
    Kernel();
  } kernel_;
  CLoggerInterProcessor logger_;

 public:
  KernelObjects objects;

 private:
  struct TreeLock {
    TreeLock();
    const Pooled<CResourcePool> mutex;
  } tree_lock_;
  CTaskPool tasks_;
  CPlatformGPIOManager scratch_;
  std::array<u32, kBootArguments> arguments_{};
  const HostSettings host_;
  ChannelRow* const table_;

 public:
  Channels channels;
  CSharedMemory shared_memory;
  CFSM state_machines;
};
