#include "soc/core/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>

namespace soc {

SharedMemory::SharedMemory() : file_(memfd_create("memory", MFD_CLOEXEC)) {
  if (file_ < 0 || ftruncate(file_, kSize) != 0) throw std::runtime_error("no memory for an emulator");
  void* const base = mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_NORESERVE, file_, 0);
  if (base == MAP_FAILED) throw std::runtime_error("no address space for an emulator's memory");
  base_ = static_cast<std::byte*>(base);
}

SharedMemory::~SharedMemory() {
  munmap(base_, kSize);
  close(file_);
}

std::span<std::byte> SharedMemory::next_accessed_range(u64 offset) const {
  const off_t start = lseek(file_, static_cast<off_t>(offset), SEEK_DATA);
  if (start < 0) return {};
  const off_t end = lseek(file_, start, SEEK_HOLE);
  return {base_ + start, base_ + end};
}

// Fills the first 64 MiB of used pages with zeros, and releases the others. Accessing a released page again costs much
// more than clearing it.
void SharedMemory::clear(u64 offset) {
  constexpr u64 kKept = 64 << 20;
  for (u64 kept = 0; kept < kKept;) {
    const std::span<std::byte> touched = next_accessed_range(offset);
    if (touched.empty()) break;
    std::ranges::fill(touched, std::byte{0});
    offset = static_cast<u64>(touched.data() - base_) + touched.size();
    kept += touched.size();
  }
  if (fallocate(file_, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, static_cast<off_t>(offset),
                static_cast<off_t>(kSize - offset)) != 0)
    throw std::runtime_error("an emulator's memory cannot be cleared");
}

}  // namespace soc
