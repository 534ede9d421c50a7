// What a front-end chip's registers are to hold. Changes are collected here, from any thread, and go to the chip in
// bursts.
#pragma once
#include <span>

#include "kernel/scheduler/lock.h"

struct ChipRegister {
  u8 page, address;
  u16 initial;

  constexpr u32 place() const { return u32{page} << 8 | address; }
};

// Some bits of a register, or of one in every of several equal blocks of registers.
struct ChipField {
  u8 page, address;
  u8 first, width;    // bits
  u8 block_size = 0;  // registers
};

class ChipRegisters {
 public:
  // The map is in the order of pages and addresses. `values` and `changed` have a place for each of its registers.
  constexpr ChipRegisters(std::span<const ChipRegister> map, std::span<u16> values, std::span<bool> changed)
      : map_(map), values_(values), changed_(changed) {}

  // They count as changes, unless the chip has them by itself.
  void load_defaults(bool are_changes = true);
  void touch_all();

  u16 get(const ChipField& field, u32 block = 0) const;
  void set(const ChipField& field, u32 value, u32 block = 0);
  void note(const ChipField& field, u32 value);  // what the chip itself says; it is not sent back

  bool has_changes() const { return has_changes_; }
  u32 version() const { return version_; }  // another one after each change

  // Commands that bring the chip up to date. Empty: there is nothing to do, or it does not fit.
  std::span<const u16> write_changes(std::span<u16> list);

 private:
  u32 index(const ChipField& field, u32 block) const;
  void put(u32 at, const ChipField& field, u32 value);

  _ksq_lock lock_;  // guards the values and what has changed
  const std::span<const ChipRegister> map_;
  const std::span<u16> values_;
  const std::span<bool> changed_;
  mutable u16 known_[16] = {};  // places in the map
  bool has_changes_ = false;
  u32 version_ = 0;
};
