#include "gpu/hardware/gpu_memory.h"

#include "gpu/hardware/gpu.h"
#include "gpu/hardware/page_walk.h"
#include "gpu/memory/pages.h"
#include "gpu/memory/physical_memory.h"
#include "gpu/reports/host_ring.h"
#include "kernel/crash.h"

namespace {
using ull = unsigned long long;
constexpr u64 kMappingWindowSize = 8 << 20;

struct Window {
  bool is_used;
  u32 context;
  u64 gpu_address, size;
};
Window windows[kGpuLogSourceCount][2];

u64 address_of(const Window& window) {
  return kGpuMemoryWindowsStart + static_cast<u64>(&window - windows[0]) * kMappingWindowSize;
}

// Waits until the GPU has written its own pending changes to the page tables.
void wait_for_page_table_writes(u32 context) {
  GpuFlush request;
  request.kind = 0xF000;
  request.translation_context = context;
  flush_gpu(request);
}

// Reads entries of the page tables. The first table stays mapped; pages of the others are mapped for each access.
class PageTableReader {
 public:
  explicit PageTableReader(u64 root) : root_(root), first_(root, kFirstLevelTableSize) {
    if (first_.status != KSQ_ST_OK)
      KSQ_abort("Error mapping firmware GART physical address PA_%llX size:%u, status:0x%X", ull{root},
                static_cast<u32>(kFirstLevelTableSize), first_.status);
  }
  u64 operator()(u64 address, u64 size) const {
    if (size == sizeof(u32)) return *first_.as<u32>(address - root_);
    const u64 page = address & -kGpuPageSize;
    const PhysicalMemory memory(page, kGpuPageSize);
    if (memory.status != KSQ_ST_OK)
      KSQ_abort("Unable to register PA_%llX size:%u in order to read u64 at PA_%llX, status:0x%X", ull{page},
                static_cast<u32>(kGpuPageSize), ull{address}, memory.status);
    return *memory.as<u64>(address - page);
  }

 private:
  u64 root_;
  PhysicalMemory first_;
};

// Maps the window's memory up to `size`. Returns false if a part of the range has no physical memory.
bool map_window(Window& window, u64 start, u64 size) {
  if (!size) return true;
  const u64 page = kpqInitData.gpu_page_size, root = kpqShared.page_tables[window.context];
  if (!root) return false;
  wait_for_page_table_writes(window.context);
  const PageTableReader read(root);
  for (; window.size < size; window.size += page) {
    const u64 physical = translate_gpu_page(kpqInitData, root, start + window.size, read);
    if (physical == kNoGpuPage) return false;
    map_pages(address_of(window) + window.size, physical, page, false);
  }
  return true;
}

Window* find_free_window() {
  for (Window& window : windows[current_log_source()])
    if (!window.is_used) return &window;
  return nullptr;
}
}  // namespace

u64 kpqMapGpuRange(u64 gpu_address, u32 context, u64 size) {
  const u64 page = kpqInitData.gpu_page_size;
  const u64 start = gpu_address & -page, offset = gpu_address - start;
  Window* const window = find_free_window();
  if (!window || context >= kGpuTranslationContextCount || size > kMappingWindowSize || page < kGpuPageSize)
    return 0;
  const u64 mapped = size ? (offset + size + page - 1) & -page : 0;  // rounded up to whole pages
  if (mapped > kMappingWindowSize) return 0;
  *window = {true, context, gpu_address, 0};
  if (!map_window(*window, start, mapped)) {
    kpqUnmapGpuRange(gpu_address, context);
    return 0;
  }
  return address_of(*window) + offset;
}

void kpqUnmapGpuRange(u64 gpu_address, u32 context) {
  for (Window& window : windows[current_log_source()]) {
    if (!window.is_used || window.gpu_address != gpu_address || window.context != context) continue;
    if (window.size) unmap_pages(address_of(window), window.size);
    window = {};
    return;
  }
}
