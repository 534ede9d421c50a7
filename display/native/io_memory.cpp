#include "display/native/io_memory.h"

#include <map>
#include <vector>

#include "display/memory/io_memory.h"

namespace {
std::map<u32, std::vector<u8>> buffers;
}

GXVStatus iomem_alloc(IoMemory& memory, u32 size, bool, bool) {
  constexpr u32 kFirst = 0x4000'0000, kPage = 0x4000;
  const u32 address =
      buffers.empty()
          ? kFirst
          : (buffers.rbegin()->first + static_cast<u32>(buffers.rbegin()->second.size()) + kPage) / kPage *
                kPage;
  memory = IoMemory(buffers[address] = std::vector<u8>(size), address);
  return GXV_OK;
}

void IoMemory::iomem_free() {
  if (!bytes_.empty()) buffers.erase(static_cast<u32>(device_address_));
  bytes_ = {};
  device_address_ = 0;
}

std::span<u8> native_io_memory(u32 device_address) { return buffers.at(device_address); }

// Unit tests link only this file of the memory library, so the destructors are defined here.
KSQMemoryMap::~KSQMemoryMap() {}
GXV::MemoryDescriptor::~MemoryDescriptor() {}
