/*
 * Hands out whole pages of one physical range by first fit. The map of used blocks, ordered by
 * address, is the only record: the gaps between its entries are the free memory. An allocated
 * block is zeroed and returned as a view of the core's own memory, so a reused block does not show
 * its old content.
 */
#include "host/shared_memory.h"

#include <algorithm>

#include "kernel/protocol/buffer_word.h"

namespace host {

void Buffer::throw_out_of_range(u64 offset, u64 size) const {
  throw std::out_of_range("an access to " + std::to_string(size) + " bytes at offset " +
                          std::to_string(offset) + " is misaligned, or outside of the buffer of " +
                          std::to_string(bytes.size()) + " bytes");
}

SharedMemory::SharedMemory(soc::Core& core, u64 address, u64 size)
    : core_(core), start_(address), end_(address + size) {
  if (core_.memory(address, size).empty()) core_.add_memory(address, size);
}

Buffer SharedMemory::allocate(u64 size) {
  // A size of 0 still takes one page, so that no two blocks share an address.
  const u64 needed = std::max<u64>((size + kPageSize - 1) / kPageSize, 1) * kPageSize;
  u64 free = start_;
  // `free` is the end of the previous block. With pages 0 and 5 in use, a request for 4 pages
  // takes the gap at page 1.
  for (const auto& [address, length] : used_) {
    if (address - free >= needed) break;
    free = address + length;
  }
  if (end_ - free < needed)
    throw std::runtime_error("the host's shared memory has no free block of " + std::to_string(needed) +
                             " bytes");
  used_.emplace(free, needed);
  const Buffer buffer = at(free, needed);
  std::ranges::fill(buffer.bytes, std::byte{0});
  return buffer;
}

std::optional<u64> SharedMemory::allocate_on_request(u64 request, Buffer& buffer) {
  const u64 size = decode_buffer(request).size;
  if (size == 0 || size > kMaxAllocationSize) return std::nullopt;
  // Comes after the size check, so that a refused request leaves the old buffer in place. The new
  // block may reuse its pages.
  release(buffer);
  buffer = allocate(size);
  return encode_buffer({buffer.address, size});
}

void SharedMemory::release(const Buffer& buffer) { used_.erase(buffer.address); }

}  // namespace host
