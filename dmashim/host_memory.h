// Memory that the host names by two messages, an address and a size. Each is taken once; 0 leaves it open.
#pragma once
#include <span>

#include "common/types.h"

class HostMemory {
 public:
  enum class Mapping : u8 { as_is, cleaned };  // whether stale cache lines are dropped first

  constexpr explicit HostMemory(u32 unit = 1, u32 most_units = ~0u, Mapping mapping = Mapping::cleaned)
      : unit_(unit), most_units_(most_units), mapping_(mapping) {}

  bool set_page(u32 page);    // false: refused, because it is set already or the memory cannot be mapped
  bool set_count(u32 count);  // of units

  bool is_mapped() const { return mapped_; }
  u32 count() const { return mapped_ ? count_ : 0; }
  std::span<u8> bytes() const { return {mapped_, u64{count()} * unit_}; }

  // A copy, so that the host cannot change it while it is used. False: not there, or too small.
  template <typename Record>
  bool read(Record& record) const {
    return read(&record, sizeof record);
  }
  bool read(void* record, u64 size) const;

 private:
  bool set(u32& half, u32 value);

  u32 page_ = 0, count_ = 0;
  u32 unit_, most_units_;
  Mapping mapping_;
  u8* mapped_ = nullptr;
};
