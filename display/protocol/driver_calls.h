// The calls of this firmware to the host's display driver, such as driver_calls::swap_done.
#pragma once
#include <cstring>

#include "display/protocol/call.h"
#include "display/protocol/status.h"
#include "display/protocol/swap.h"

struct [[gnu::packed]] HostMemory {
  u64 address, length;
  u32 handle;  // 0: the host has refused the request
};
struct [[gnu::packed]] HostBuffer {
  u64 task;
  HostMemory memory;
};

// A key in the host's registry, or the name of a service.
struct HostRegistryKey : std::array<char, 64> {
  HostRegistryKey(const char* name) : array{} { std::strncpy(data(), name, size() - 1); }
  HostRegistryKey() = default;
};
using HostPropertyData = std::array<u8, 3072>;
using HostMemoryChunk = std::array<u8, 4096>;  // a piece of the host's memory

namespace driver_calls {
#define DRIVER_CALL(selector, operation, ...) inline constexpr Call<selector, __VA_ARGS__> operation;
#include "display/protocol/driver_calls.inc"
#undef DRIVER_CALL
}  // namespace driver_calls
