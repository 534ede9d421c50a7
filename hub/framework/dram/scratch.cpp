#include "hub/framework/dram/scratch.h"

#include "hub/framework/patches.h"
#include "kernel/assert.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mmu.h"

extern "C" char __hmx_dram_data_start[], __hmx_dram_scratch_start[], __hmx_dram_scratch_end[];

namespace {
u64 size() { return static_cast<u64>(__hmx_dram_scratch_end - __hmx_dram_scratch_start); }
}  // namespace

DRAMScratch::DRAMScratch() {
  const u64 physical =
      hub_patch_dram_data.read() + static_cast<u64>(__hmx_dram_scratch_start - __hmx_dram_data_start);
  KSQ_require(KSQ_mmu_map(physical_page(physical), virtual_page(__hmx_dram_scratch_start),
                          KSQ_mmu_pages_for_size(size()), kDataMappingFlags));
}

// Writes cached data to the DRAM, because the cache must not contain data of the DRAM when the DRAM is switched off.
DRAMScratch::~DRAMScratch() {
  KSQ_cache_clean(__hmx_dram_scratch_start, size());
  KSQ_require(KSQ_mmu_unmap(virtual_page(__hmx_dram_scratch_start), KSQ_mmu_pages_for_size(size())));
}
