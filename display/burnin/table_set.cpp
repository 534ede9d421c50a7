#include "display/burnin/table_set.h"

#include "display/library/log.h"

bool BicData::init(const std::array<u32, 3>& widths, u32 height, u32 sample_bits, MemBlockAllocator* block) {
  for (u32 i = 0; i < channels.size(); ++i) {
    Channel& channel = channels[i];
    const auto allocate = [&](IoMemory& memory, BicTable table) {
      return iomem_alloc(memory, buf_size(widths[i], height, table, sample_bits), block) == GXV_OK;
    };
    if (allocate(channel.data, BicTable::data) && allocate(channel.entries, BicTable::entries)) continue;
    log_error("GXV BicData %s: Failed to allocate pool entry.\n", __func__);
    return false;
  }
  return true;
}

void BicData::reset() {
  for (Channel& channel : channels) {
    channel.data_size = channel.data.size();
    channel.entries_size = channel.entries.size();
  }
  scales = {};
  is_valid = is_initialised = false;
}

BicMaps BicData::maps() const {
  BicMaps maps;
  for (u32 i = 0; i < maps.size(); ++i) maps[i] = {channels[i].entries.as<u32>(), channels[i].data.bytes()};
  return maps;
}

void BicData::invalidate_cache() const {
  for (const Channel& channel : channels) {
    channel.entries.invalidate_cache();
    channel.data.invalidate_cache();
  }
}
void BicData::clean_cache() const {
  for (const Channel& channel : channels) {
    channel.entries.clean_cache();
    channel.data.clean_cache();
  }
}

void BicData::validate(UncompressedRunIntervals limits) {
  const u32 limit = scales[0].is_full_resolution() ? limits.native : limits.coarse;
  is_valid = true;
  for (const Channel& channel : channels) {
    u32 budget = limit;
    for (const u32 word : channel.entries.as<const u32>().first(channel.entries_size / sizeof(u32))) {
      if (!BicMapEntry{word}.lines) {
        budget = limit - 1;
        continue;
      }
      if (budget == 0) {
        is_valid = false;
        return;
      }
      --budget;
    }
  }
}

void BicData::release() {
  if (--reference_count_) return;
  *std::ranges::find(pool_.free_, nullptr) = this;
}

bool BicDataPool::init(const std::array<u32, 3>& widths, u32 height, u32 sample_bits,
                       MemBlockAllocator* block) {
  for (u32 i = 0; i < kMapSetCount; ++i) {
    auto set = std::make_unique<BicData>(*this);
    if (!set->init(widths, height, sample_bits, block)) return false;
    free_[i] = set.get();
    sets_[i] = std::move(set);
  }
  return true;
}

Ref<BicData> BicDataPool::allocate() {
  const auto found = std::ranges::find_if(free_, [](const BicData* set) { return set; });
  if (found == free_.end()) return nullptr;
  BicData* const set = std::exchange(*found, nullptr);
  set->reset();
  return set;
}
