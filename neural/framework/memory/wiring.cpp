#include "neural/framework/memory/wiring.h"

#include "kernel/memory/mmu.h"
#include "neural/framework/objects/logger.h"

namespace {
bool is_initialised = false;
u64 window = 0;  // high bits of the image's physical address; the host's addresses lack them

u64 high_address_bits(u64 image) {
  if (image >> 40 & 1) return 0x1F0'0000'0000;
  return image >> 35 & 1 ? 0xF'0000'0000 : 0;
}

bool is_page_aligned(const void* address) {
  return address && reinterpret_cast<u64>(address) % kPageSize == 0;
}
bool is_valid(const void* address, std::size_t length, const _sMemInfo* info) {
  return info && info->cache_mode <= _sMemInfo::kCached && is_page_aligned(address) && length &&
         length % kPageSize == 0;
}

// Replaces status codes that the callers do not expect.
KSQ_status replace_unexpected_status(KSQ_status status) {
  constexpr auto kFailed = static_cast<KSQ_status>(0x8002'0012);
  const bool is_known = status == KSQ_ST_OK || status == KSQ_ST_INVALID || status == KSQ_ST_BAD_STATE;
  return is_known ? status : kFailed;
}

Descriptor to_descriptor(u32 attributes) { return {*_ksq_mmu_attrs_to_descriptor(attributes)}; }
constexpr u32 kHeapMappingFlag = 1 << 24;

// Descriptors by type and cache mode. They are precomputed, since nearly every message of the host causes a mapping.
const Descriptor leaves[][2] = {{},
                                {to_descriptor(kUncachedMappingFlags), to_descriptor(kDataMappingFlags)},
                                {to_descriptor(kUncachedMappingFlags | kHeapMappingFlag),
                                 to_descriptor(kDataMappingFlags | kHeapMappingFlag)}};
}  // namespace

void _zqmMMUInit(bool) {
  window =
      high_address_bits(KSQ_mmu_virt_to_phys(virtual_page(reinterpret_cast<const void*>(high_address_bits))));
  is_initialised = true;
}

KSQ_status _zqmMMUWire(const void* virtualAddr, const void* physicalAddr, std::size_t length,
                       const _sMemInfo* info) {
  if (!is_valid(virtualAddr, length, info) || !is_page_aligned(physicalAddr)) return KSQ_ST_INVALID;
  if (info->type == _sMemInfo::kNothing && is_initialised)
    ZQM_LOG("ERR: ", "Wiring is currently disabled for mem type %d\n", info->type);
  if (info->type != _sMemInfo::kHostMemory && info->type != _sMemInfo::kHeap) return KSQ_ST_INVALID;
  return replace_unexpected_status(_ksq_mmu_map_descriptor(
      physical_page(reinterpret_cast<u64>(physicalAddr) | window), virtual_page(virtualAddr),
      KSQ_mmu_pages_for_size(length), leaves[info->type][info->cache_mode]));
}

KSQ_status _zqmMMUUnwire(const void* virtualAddr, std::size_t length, const _sMemInfo* info) {
  if (!is_valid(virtualAddr, length, info)) return KSQ_ST_INVALID;
  if (info->type != _sMemInfo::kHostMemory) {
    if (is_initialised) ZQM_LOG("ERR: ", "UnWiring is currently disabled for mem type %d\n", info->type);
    return KSQ_ST_INVALID;
  }
  return replace_unexpected_status(KSQ_mmu_unmap(virtual_page(virtualAddr), KSQ_mmu_pages_for_size(length)));
}

void* _zqmMMUGetHeapVirtualAddress(void** base, std::size_t* length) {
  if (!base || !length) return nullptr;
  const u64 address = reinterpret_cast<u64>(*base), start = round_up(address, kPageSize),
            end = (address + *length) / kPageSize * kPageSize;
  if (start >= end) return nullptr;
  *length = end - start;
  *base = reinterpret_cast<void*>(start);
  return *base;
}
