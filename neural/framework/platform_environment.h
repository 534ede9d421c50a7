// The root of the firmware's run time: everything else stands on what it brings up, and asks it about the host.
#pragma once
#include <array>

#include "neural/framework/host_handshake.h"
#include "neural/framework/platform_gpio_manager.h"

class CPlatformEnvironment {
 public:
  CPlatformEnvironment();  // returns when the host has given its go
  CPlatformEnvironment(const CPlatformEnvironment&) = delete;

  int BootArg(u32 number, u32* value) const;  // 0, or -1: the host has not given so many
  [[noreturn]] void Idle();

 private:
  static constexpr u32 kBootArguments = 64;

  CPlatformGPIOManager scratch_;
  std::array<u32, kBootArguments> arguments_{};
  HostSettings host_;
};
