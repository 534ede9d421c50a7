#include "sense/front_ends/front_end_registers.h"

#include <algorithm>
#include <utility>

#include "kernel/crash.h"
#include "sense/front_ends/command_words.h"

namespace {
constexpr u32 mask(const RegisterField& field) { return (1u << field.width) - 1; }
}  // namespace

void FrontEndRegisters::load_defaults(bool mark_changed) {
  const LockGuard guard(lock_);
  std::ranges::transform(map_, values_.begin(), &FrontEndRegister::initial);
  std::ranges::fill(changed_, mark_changed);
  has_changes_ = mark_changed;
  ++version_;
}

void FrontEndRegisters::restore(std::span<const u16> values) {
  const LockGuard guard(lock_);
  for (std::size_t i = 0; i < values.size(); ++i)
    if (std::exchange(values_[i], values[i]) != values[i]) changed_[i] = has_changes_ = true;
  ++version_;
}

void FrontEndRegisters::mark_all_changed() {
  const LockGuard guard(lock_);
  std::ranges::fill(changed_, true);
  has_changes_ = true;
}

// Returns the register's position in the map. Recently used positions are cached.
u32 FrontEndRegisters::index(const RegisterField& field, u32 block) const {
  const u32 number = (u32{field.page} << 8 | field.address) + block * field.block_size;
  u16& cached = cached_positions_[number % std::size(cached_positions_)];
  if (const u32 at = cached; at < map_.size() && map_[at].number() == number) return at;
  const auto found = std::ranges::lower_bound(map_, number, {}, &FrontEndRegister::number);
  if (found == map_.end() || found->number() != number) KSQ_abort("no chip register %#x", number);
  cached = static_cast<u16>(found - map_.begin());
  return cached;
}

u16 FrontEndRegisters::get(const RegisterField& field, u32 block) const {
  return static_cast<u16>(values_[index(field, block)] >> field.first & mask(field));
}

void FrontEndRegisters::set_bits(u32 at, const RegisterField& field, u32 value) {
  const u32 others = values_[at] & ~(mask(field) << field.first);
  values_[at] = static_cast<u16>(others | (value & mask(field)) << field.first);
}

void FrontEndRegisters::set(const RegisterField& field, u32 value, u32 block) {
  const u32 at = index(field, block);
  const LockGuard guard(lock_);
  set_bits(at, field, value);
  changed_[at] = has_changes_ = true;
  ++version_;
}

void FrontEndRegisters::set_without_sending(const RegisterField& field, u32 value) {
  const LockGuard guard(lock_);
  set_bits(index(field, 0), field, value);
}

std::span<const u16> FrontEndRegisters::write_update_commands(std::span<u16> list) {
  const LockGuard guard(lock_);
  if (!has_changes_) return {};
  const bool has_pages = map_.back().page;
  std::size_t used = 0;
  u16* header = nullptr;  // header of the burst to which the next register may be added
  u32 length = 0;
  const FrontEndRegister* last = nullptr;
  for (std::size_t i = 0; i < map_.size(); ++i) {
    if (!changed_[i]) continue;
    const FrontEndRegister& next = map_[i];
    const bool turns_page = has_pages && (!last || next.page != last->page);
    const bool begins_burst = !last || next.number() != last->number() + 1 || length == kMaxBurstLength;
    if (used + turns_page + begins_burst + 1 > list.size()) return {};
    if (turns_page) list[used++] = select_page_command(next.page);
    if (begins_burst) {
      header = &list[used++];
      length = 0;
    }
    list[used++] = values_[i];
    *header = chip_command(kWriteRegisters, next.address - length, length + 1);
    ++length;
    last = &next;
  }
  std::ranges::fill(changed_, false);
  has_changes_ = false;
  return list.first(used);
}
