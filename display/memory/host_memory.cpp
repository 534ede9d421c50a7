#include "display/memory/host_memory.h"

#include <algorithm>
#include <memory>

#include "display/link/link.h"
#include "display/protocol/driver_calls.h"

// Reads the memory in pieces of equal size. The last piece is always shorter (or empty), which shows the host that the
// transfer is complete.
u16 read_host_memory(u8* destination, u64 address, u32 length) {
  const auto piece = std::make_unique<HostMemoryChunk>();  // too large for the stack
  while (true) {
    const u32 size = std::min(length, static_cast<u32>(piece->size()));
    const u16 result = call_host(driver_calls::read_memory, address, size, *piece);
    std::copy_n(piece->begin(), size, destination);
    if (!result || size < piece->size()) return result;
    destination += size;
    address += size;
    length -= size;
  }
}
