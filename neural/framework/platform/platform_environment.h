// The root of the firmware's runtime environment. Its members are created in the order in which the firmware starts up.
#pragma once
#include <array>
#include <optional>

#include "kernel/memory/malloc.h"
#include "neural/framework/host/channels.h"
#include "neural/framework/host/host_handshake.h"
#include "neural/framework/host/host_logger.h"
#include "neural/framework/memory/heap.h"
#include "neural/framework/memory/host_allocations.h"
#include "neural/framework/memory/host_memory.h"
#include "neural/framework/objects/state_machine.h"
#include "neural/framework/platform/ip_synchro.h"
#include "neural/framework/platform/platform_isr_manager.h"
#include "neural/framework/platform/timer_manager.h"
#include "neural/framework/reports/debug_agent.h"
#include "neural/framework/tasks/task_pool.h"

class CPlatformEnvironment : public CObject {
 public:
  static inline CPlatformEnvironment* instance = nullptr;

  struct Options {
    bool has_wiring = true;  // maps the host's memory only while it is used
    u32 handshake_flag = 0;  // sent to the host in the register kScratchHandshakeFlag
    bool has_mmu_log = true;
  };
  explicit CPlatformEnvironment(const Options& options);  // returns after the host has started the firmware
  CPlatformEnvironment() : CPlatformEnvironment(Options()) {}

  // Functions that find a channel by name; null and 0: unknown name. They can be replaced to redirect channels.
  using ManagerLookup = CChannelManager* (*)(const char* name);
  using ChannelIndexLookup = u64 (*)(const char* name);
  void ChannelMatching(ManagerLookup manager, ChannelIndexLookup index);
  CChannelManager* ChannelManagerGet(const char* name) const { return find_manager_(name); }
  u64 ChannelIndexGet(const char* name) const { return find_index_(name); }
  int BootArg(u32 number, u32* value) const;  // returns 0, or -1 if the host has not provided this argument
  int ChipMinorRev() const;                   // -1: unknown

  // Sizes of the kernel's heap and of the framework's heap.
  static u64 InitialHeapSize() { return KSQ_heap_size(); }
  static u64 InitialHeapUsed() { return KSQ_heap_size() - KSQ_heap_free(); }
  static u64 CurrExtraHeapSize() { return _zqmHeapSize(); }
  static u64 CurrExtraHeapUsed() { return _zqmHeapSize() - _zqmHeapfree(); }

  // Describe the build (build_information.h). Return the text's length; texts that do not fit are omitted.
  static u64 LinkTime(char* text, u64 size);
  static u64 ToolChainName(char* text, u64 size);
  static u64 ToolChainVersion(char* text, u64 size);
  static u64 Release(char* text, u64 size);

  // Results of tests on the chip; this firmware has none.
  struct UnitTestStatus {
    u32 is_complete, passes, fails, milliseconds;
  };
  static UnitTestStatus UnitTestStatusGet() { return {}; }

  void Info(PrintFunction out) const override;
  void Configuration(PrintFunction out, bool is_delimited) const;

  [[noreturn]] void Idle();
  // Suspend() and Shutdown() prepare the core for being powered off, and then notify the host with the handshake word.
  // Suspend() returns after the host has started the core again.
  void Suspend();
  [[noreturn]] void Shutdown();
  // Called with phase 0 before the core sleeps, and with phase 1 after it has woken up.
  using SuspendHook = void (*)(void* argument, u32 phase);
  void SuspendHookSet(SuspendHook hook, void* argument);

 private:
  static constexpr u32 kMaxBootArguments = 64, kMaxTasks = 128;
  void LocalInfo(PrintFunction out) const;
  void print_boot_arguments(PrintFunction out) const;
  void print_memory_regions(PrintFunction out) const;
  void add_extra_heap();
  [[noreturn]] void power_down();

  struct KernelInitializer {
    KernelInitializer();
  } kernel_;
  CMMU mmu_;
  struct HeapInitializer {  // from here on, operator new uses this heap
    HeapInitializer();
  } heap_;
  CLoggerInterProcessor logger_;
  CPlatformGPIOManager scratch_;

 public:
  KernelObjects objects;

 private:
  struct TreeLock {
    TreeLock();
    const PoolObject<CResourcePool> mutex;
  } tree_lock_;
  CTaskPool tasks_;
  CPlatformIPIManager doorbells_;
  CPlatformISRManager interrupts_;
  CTimerManager clock_, timer_;
  std::array<u32, kMaxBootArguments> arguments_{};
  HostSettings host_{};
  const std::unique_ptr<Channels> link_;

 public:
  Channels& channels = *link_;
  CSharedMemory shared_memory;

 private:
  std::optional<CDebugAgent> debug_agent_;  // created after the handshake
  std::optional<CIPSynchroReal> token_;     // created after the handshake, which uses the token's register

 public:
  CFSM state_machines;

 private:
  ManagerLookup find_manager_ = RealChannelManagerTargetGet;
  ChannelIndexLookup find_index_ = RealChannelIndexTargetGet;
  SuspendHook suspend_hook_ = nullptr;
  void* suspend_argument_ = nullptr;
};
