// The intended values of a front-end chip's registers. Any thread may change them; the changes are collected and sent
// to the chip in bursts.
#pragma once
#include <span>

#include "kernel/scheduler/lock.h"

struct FrontEndRegister {
  u8 page, address;
  u16 initial;

  constexpr u32 number() const { return u32{page} << 8 | address; }
};

// A bit field of a register, or of the same register in several equal blocks.
struct RegisterField {
  u8 page, address;
  u8 first, width;    // position and number of the bits
  u8 block_size = 0;  // distance between two blocks, in registers
};

class FrontEndRegisters {
 public:
  // The map is ordered by page and address. `values` and `changed` have one element for each of its registers.
  constexpr FrontEndRegisters(std::span<const FrontEndRegister> map, std::span<u16> values,
                              std::span<bool> changed)
      : map_(map), values_(values), changed_(changed) {}

  // `mark_changed` is false if the chip already has these values.
  void load_defaults(bool mark_changed = true);
  void mark_all_changed();

  u16 get(const RegisterField& field, u32 block = 0) const;
  void set(const RegisterField& field, u32 value, u32 block = 0);
  // Changes only the stored value, which is not sent to the chip.
  void set_without_sending(const RegisterField& field, u32 value);

  std::span<const u16> values() const { return values_; }
  // Sets all registers to values that values() has returned earlier.
  void restore(std::span<const u16> values);

  bool has_changes() const { return has_changes_; }
  u32 version() const { return version_; }  // changes with every modification

  // Returns commands that update the chip. Empty: there are no changes, or they do not fit.
  std::span<const u16> write_update_commands(std::span<u16> list);

 private:
  u32 index(const RegisterField& field, u32 block) const;
  void set_bits(u32 at, const RegisterField& field, u32 value);

  _ksq_lock lock_;  // protects the values and the change flags
  const std::span<const FrontEndRegister> map_;
  const std::span<u16> values_;
  const std::span<bool> changed_;
  mutable u16 cached_positions_[16] = {};  // recently used positions of registers in `map_`
  bool has_changes_ = false;
  u32 version_ = 0;
};
