// The root of the firmware's run time: everything else stands on what it brings up, in the order of its members.
#pragma once
#include <array>

#include "neural/framework/host/channels.h"
#include "neural/framework/host/host_handshake.h"
#include "neural/framework/memory/lent_memory.h"
#include "neural/framework/host/logger.h"

class CPlatformEnvironment : public CObject {
 public:
  CPlatformEnvironment();  // returns when the host has given its go

  int BootArg(u32 number, u32* value) const;  // 0, or -1: the host has not given so many
  int ChipMinorRev() const;                   // -1: unknown
  void Info(Outputter out) const override;
  void Configuration(Outputter out) const;
  [[noreturn]] void Idle();

 private:
  static constexpr u32 kBootArguments = 64;
  struct Kernel {
    Kernel();
  } kernel_;
  CPlatformGPIOManager scratch_;
  std::array<u32, kBootArguments> arguments_{};
  const HostSettings host_;
  ChannelRow* const table_;

 public:
  Channels channels;
  CSharedMemory shared_memory;

 private:
  std::optional<CLogger> logger_;
};
