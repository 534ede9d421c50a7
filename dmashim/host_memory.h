// Host memory that the host describes with two messages, one with its address and one with its size. Each can be set
// once; the value 0 is ignored.
#pragma once
#include <span>

#include "common/types.h"

class HostMemory {
 public:
  // `invalidate_cached_lines`: discards stale cache lines after mapping
  enum class Mapping : u8 { keep_cached_lines, invalidate_cached_lines };

  constexpr explicit HostMemory(u32 unit = 1, u32 max_units = ~0u,
                                Mapping mapping = Mapping::invalidate_cached_lines)
      : unit_(unit), max_units_(max_units), mapping_(mapping) {}

  bool set_page(u32 page);         // returns false if the page is already set or the memory cannot be mapped
  bool set_unit_count(u32 count);  // number of units; fails like set_page()

  bool is_mapped() const { return mapped_; }
  u32 count() const { return mapped_ ? count_ : 0; }
  std::span<u8> bytes() const { return {mapped_, u64{count()} * unit_}; }

  // Copies a record, so that the host cannot change it during use. Returns false if the memory is missing or too small.
  template <typename Record>
  bool read(Record& record) const {
    return read(&record, sizeof record);
  }
  bool read(void* record, u64 size) const;

 private:
  bool set(u32& half, u32 value);

  u32 page_ = 0, count_ = 0;
  u32 unit_, max_units_;
  Mapping mapping_;
  u8* mapped_ = nullptr;
};
