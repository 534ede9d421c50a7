#include "host/gpu/buffer.h"

#include <stdexcept>

namespace host {
namespace {
constexpr u32 kChunkSize = 32 << 10, kBlockSize = 128 << 10, kPageBits = 12;
}  // namespace

GpuBuffer::GpuBuffer(SharedMemoryPool& pool, GpuAddressSpace& addresses, u32 id, u32 blocks)
    : id(id),
      record(pool.add<GpuParameterBuffer>()),
      use(pool.add<GpuBufferStatistics>()),
      issued(pool.add<u32>()),
      addresses_(addresses),
      control_(pool.add<GpuMemoryBlockRing>()),
      list_(addresses.add(kMaxBlocks * kPagesPerBlock * sizeof(u32))),
      ring_(addresses.add(kMaxBlocks * sizeof(GpuParameterBufferBlock))) {
  *record.record = {.id = static_cast<s32>(id),
                    .hardware_slot = GpuParameterBuffer::kNone,
                    .page_list = list_.gpu_address,
                    .page_list_size = kMaxBlocks * kPagesPerBlock * sizeof(u32),
                    .blocks = kMaxBlocks,
                    .block_ring = ring_.gpu_address,
                    .block_control = control_,
                    .chunk = kChunkSize,
                    .issued = issued};
  while (blocks--) add_block();
}

void GpuBuffer::add_block() {
  const u32 index = control_->write;
  if (index + 1 == kMaxBlocks)
    throw std::length_error("a parameter buffer cannot have more than " + std::to_string(index) + " blocks");
  const u64 memory = addresses_.add(kBlockSize).gpu_address;
  auto& block = ring_.at<GpuParameterBufferBlock>(index * sizeof(GpuParameterBufferBlock));
  for (u32 i = 0; i < kBlockSize / kChunkSize; ++i)
    block.chunks[i] = static_cast<u32>((memory + i * kChunkSize) >> kPageBits);
  control_->write = index + 1;
}

void GpuBuffer::discard_work() {
  record->rendered = record->filled = *issued.record;
  record->filling = 0;
  record->needs_rebuild = 1;
}

std::span<const u32> GpuBuffer::page_list() const {
  return {reinterpret_cast<const u32*>(list_.bytes.data()), record->pages};
}

}  // namespace host
