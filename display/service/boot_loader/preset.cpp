#include "display/service/boot_loader/preset.h"

#include <bit>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <memory>

namespace {
struct StoredPreset {
  u32 version;
  u8 unused[512];
  u32 flags, more_flags;
  u8 unused2[12];
  DisplayPreset::Mode mode;
  u8 unused3[48];
  std::array<u8, 64> first[6], second[8];
  u8 unused6[4];
  u8 has_value;
  u8 unused4[3];
  float value;
  u8 unused5[4];
  u32 check;
};
static_assert(offsetof(StoredPreset, flags) == 516 && offsetof(StoredPreset, mode) == 536);
static_assert(offsetof(StoredPreset, first) == 612 && offsetof(StoredPreset, second) == 996);
static_assert(offsetof(StoredPreset, has_value) == 1512 && sizeof(StoredPreset) == 1528);

enum PresetFlag : u32 {
  kHasMode = 1 << 0,
  kHasType49Blocks = 1 << 2,
  kHasType50Blocks = 1 << 3,
  kHasValue = 1 << 4
};

bool is_used(const std::array<u8, 64>& record) {
  u32 version;
  std::memcpy(&version, record.data(), sizeof version);
  return version == 1;
}

u32 compute_checksum(const StoredPreset& stored) {
  constexpr std::size_t kStart = offsetof(StoredPreset, flags), kEnd = offsetof(StoredPreset, check);
  u32 check = 0;
  for (std::size_t at = kStart; at < kEnd; at += sizeof(u32)) {
    u32 word;
    std::memcpy(&word, reinterpret_cast<const u8*>(&stored) + at, sizeof word);
    check = word ^ std::rotr(check, 15);
  }
  return check;
}
}  // namespace

std::optional<DisplayPreset> DisplayPreset::read(std::span<const u8> data) {
  const auto place = std::make_unique<StoredPreset>();  // too large for the stack
  StoredPreset& stored = *place;
  if (data.size() < sizeof stored) return std::nullopt;
  std::memcpy(&stored, data.data(), sizeof stored);
  if (stored.version != 1 || !(stored.flags | stored.more_flags) || stored.check != compute_checksum(stored))
    return std::nullopt;
  DisplayPreset preset;
  if (stored.flags & kHasMode) preset.mode = stored.mode;
  if (stored.flags & kHasValue && stored.has_value) preset.value = stored.value;
  if (stored.flags & kHasType50Blocks)
    for (u64 i = 0; i < std::size(stored.second); ++i)
      if (is_used(stored.second[i])) preset.blocks.push_back({50, {0, i, 7, 0}, stored.second[i]});
  if (stored.flags & kHasType49Blocks)
    for (u64 i = 0; i < std::size(stored.first); ++i)
      if (is_used(stored.first[i])) preset.blocks.push_back({49, {0, i, 0}, stored.first[i]});
  return preset;
}
