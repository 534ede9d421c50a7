// Changes and reads translation tables.
#include <algorithm>
#include <span>

#include "kernel/assert.h"
#include "kernel/memory/order.h"
#include "kernel/memory/tables.h"
#include "kernel/memory/tlb.h"
#include "kernel/scheduler/spinlock.h"

AddressSpace _ksq_lower_space, _ksq_upper_space;
PageTableArea _ksq_mmu_tables;

namespace {
constinit _ksq_spinlock mmu_lock;  // protects the tables and the memory for new tables

constexpr u64 pages_per_entry(u32 shift) { return u64{1} << (shift - kPageShift); }

// Returns whether table entries of this size can map memory directly instead of referring to a table of the next level.
// Entries one level above the pages can do so. With 4 KB pages, entries two levels above can do so, too.
constexpr bool supports_leaf_entries(u32 shift) {
  return kPageSize == 4096 || shift <= kPageShift + kTableIndexBits;
}

// The remaining part of a change to a range of pages.
struct MappingChange {
  VirtualPage page;
  u64 count;
  Descriptor leaf;  // contains the first page's physical address, unless the entries keep theirs
  bool keeps_output_address;

  bool covers_whole_entry(u32 shift) const {
    const u64 pages = pages_per_entry(shift);
    const u64 physical = leaf.valid && !keeps_output_address ? leaf.output_address() / kPageSize : 0;
    return supports_leaf_entries(shift) && count >= pages && (static_cast<u64>(page) | physical) % pages == 0;
  }
  void advance(u64 pages) {
    page = page + pages;
    count -= pages;
    if (leaf.valid && !keeps_output_address)
      leaf.set_output_address(leaf.output_address() + pages * kPageSize);
  }
};

// Returns whether the entries differ only in their permissions, which can be changed directly.
bool is_same_memory(Descriptor a, Descriptor b) {
  for (Descriptor* const each : {&a, &b}) {
    each->access = each->accessed = each->software = 0;
    each->never_executable_at_el1 = each->never_executable_at_el0 = 0;
  }
  return a.word == b.word;
}

void replace(u64& entry, Descriptor now, VirtualPage page) {
  const Descriptor old{entry};
  if (old.valid && now.valid && !is_same_memory(old, now))
    return replace_translation(&entry, now.word, address_of(page));
  entry = now.word;
  if (old.valid) invalidate_translation(address_of(page));
}

// Replaces a block entry by an equivalent table of the next lower level.
void split_block_entry(u64& entry, u32 shift, VirtualPage page) {
  Descriptor part{entry};
  u64* const table = _ksq_mmu_alloc_table();
  const u32 finer = shift - kTableIndexBits;
  if (part.valid && finer == kPageShift) part.is_table = 1;
  const u64 step = part.has_output_address() ? u64{1} << finer : 0;
  for (u64& entry_of_part : std::span(table, kEntriesPerTable)) {
    entry_of_part = part.word;
    part.word += step;
  }
  Descriptor link;
  link.valid = link.is_table = link.accessed = 1;
  link.set_output_address(_ksq_mmu_tables.physical(table));
  memory_barrier();  // otherwise, the core could find the old content of this memory in the linked table
  replace(entry, link, page);
}

bool is_table(u64 entry, u32 shift) {
  const Descriptor descriptor{entry};
  return shift > kPageShift && descriptor.valid && descriptor.is_table;
}

void change_entry(u64& entry, u32 shift, MappingChange& change) {
  Descriptor now = change.leaf;
  now.is_table = now.valid && shift == kPageShift;
  if (change.keeps_output_address) now.set_output_address(Descriptor{entry}.output_address());
  replace(entry, now, change.page);
  change.advance(pages_per_entry(shift));
}

// Changes entries of the last level. Optimised, since pages are numerous.
void change_pages(std::span<u64> entries, MappingChange& change) {
  Descriptor now = change.leaf;
  now.is_table = now.valid;
  const bool keeps_output_address = change.keeps_output_address, is_new = now.valid && !keeps_output_address;
  const u64 step = is_new ? kPageSize : 0;
  VirtualPage page = change.page;
  for (u64& entry : entries) {
    const Descriptor old{entry};
    if (keeps_output_address) now.set_output_address(old.output_address());
    if (old.has_output_address() || is_new) replace(entry, now, page);
    now.word += step;
    page = page + 1;
  }
  change.advance(entries.size());
}

// Applies the change to the part of the range that the table covers.
void change_table(u64* table, u64 index, u64 entries, u32 shift, MappingChange& change) {
  if (shift == kPageShift)
    return change_pages(std::span(table + index, std::min(entries - index, change.count)), change);
  for (; index < entries && change.count; ++index) {
    u64& entry = table[index];
    if (!is_table(entry, shift)) {
      if (!Descriptor{entry}.has_output_address() &&
          (!change.leaf.valid || change.keeps_output_address)) {  // nothing to change
        const u64 pages = pages_per_entry(shift);
        change.advance(std::min(change.count, pages - static_cast<u64>(change.page) % pages));
        continue;
      }
      if (change.covers_whole_entry(shift)) {
        change_entry(entry, shift, change);
        continue;
      }
      split_block_entry(entry, shift, change.page);
    }
    const u32 finer = shift - kTableIndexBits;
    const u64 first = static_cast<u64>(change.page) / pages_per_entry(finer) % kEntriesPerTable;
    change_table(_ksq_mmu_tables.table(Descriptor{entry}.output_address()), first, kEntriesPerTable, finer,
                 change);
  }
}

KSQ_status change_mappings(MappingChange change) {
  const SpinlockGuard lock(mmu_lock);
  const AddressSpace* const space = _ksq_mmu_space_for_range(change.page, change.count);
  if (!space) return KSQ_ST_BAD_STATE;
  const u64 pages = pages_per_entry(space->top_shift);
  change_table(space->top_table, space->offset(change.page) / pages, round_up(space->pages, pages) / pages,
               space->top_shift, change);
  finish_translation_changes();
  return KSQ_ST_OK;
}
}  // namespace

KSQ_status KSQ_mmu_map(PhysicalPage physical, VirtualPage page, u64 count, u32 attributes) {
  const auto leaf = _ksq_mmu_attrs_to_descriptor(attributes);
  return leaf ? _ksq_mmu_map_descriptor(physical, page, count, {*leaf}) : KSQ_ST_INVALID;
}

KSQ_status _ksq_mmu_map_descriptor(PhysicalPage physical, VirtualPage page, u64 count, Descriptor leaf) {
  if (leaf.valid) {
    if (physical + count > PhysicalPage{kPhysicalPageCount}) return KSQ_ST_INVALID;
    leaf.set_output_address(address_of(physical));
  }
  return change_mappings({page, count, leaf, false});
}

KSQ_status KSQ_mmu_unmap(VirtualPage page, u64 count) { return change_mappings({page, count, {}, false}); }

KSQ_status _ksq_mmu_protect(VirtualPage page, u64 count, u32 attributes) {
  const auto word = _ksq_mmu_attrs_to_descriptor(attributes);
  if (!word) return KSQ_ST_INVALID;
  Descriptor leaf{*word};
  leaf.accessed = 1;
  return change_mappings({page, count, leaf, true});
}

u64 KSQ_mmu_virt_to_phys(VirtualPage page) {
  const SpinlockGuard lock(mmu_lock);
  return translate(address_of(page));
}

namespace {
// The table entry that maps a page, and its level. Callers must hold mmu_lock.
struct Entry {
  Descriptor descriptor;
  u32 shift;
};
Entry find_entry(const AddressSpace& space, VirtualPage page) {
  u32 shift = space.top_shift;
  const u64* entry = space.top_table + space.offset(page) / pages_per_entry(shift);
  while (is_table(*entry, shift)) {
    shift -= kTableIndexBits;
    entry = _ksq_mmu_tables.table(Descriptor{*entry}.output_address()) +
            static_cast<u64>(page) / pages_per_entry(shift) % kEntriesPerTable;
  }
  return {{*entry}, shift};
}
}  // namespace

u32 _ksq_mmu_get_attributes(VirtualPage page, u64* physical) {
  const SpinlockGuard lock(mmu_lock);
  if (physical) *physical = kNotMapped;
  const AddressSpace* const space = _ksq_mmu_space_for_range(page, 1);
  if (!space) return 0;
  const auto [leaf, shift] = find_entry(*space, page);
  if (!leaf.valid) return 0;
  if (physical) *physical = leaf.output_address() + address_of(page) % (u64{1} << shift);
  const u32 level = shift << 16;
  return _ksq_mmu_descriptor_to_attrs(leaf) | level;
}

bool _ksq_mmu_has_tables(PhysicalPage physical, VirtualPage page, u64 count) {
  constexpr u64 kKept = 6;  // number of tables to keep for the image's own memory and for higher-level tables
  const SpinlockGuard lock(mmu_lock);
  const AddressSpace* const space = _ksq_mmu_space_for_range(page, count);
  if (!space) return false;
  const bool takes_blocks = (static_cast<u64>(page) - static_cast<u64>(physical)) % kEntriesPerTable == 0;
  u64 missing = 0;
  while (count) {
    const u64 reach = std::min(count, kEntriesPerTable - static_cast<u64>(page) % kEntriesPerTable);
    const bool is_block = takes_blocks && reach == kEntriesPerTable;
    if (!is_block && find_entry(*space, page).shift > kPageShift) ++missing;
    page = page + reach;
    count -= reach;
  }
  return !missing || missing + kKept <= _ksq_mmu_tables.pages - _ksq_mmu_tables.next;
}

AddressSpace* _ksq_mmu_space_for_range(VirtualPage page, u64 count) {
  for (AddressSpace* space : {&_ksq_lower_space, &_ksq_upper_space})
    if (space->offset(page) < space->pages && count <= space->pages - space->offset(page)) return space;
  return nullptr;
}

u64* _ksq_mmu_alloc_table() {
  PageTableArea& area = _ksq_mmu_tables;
  if (area.next == area.pages)
    KSQ_abort("MMU out of tables: %zu,%zu,%u", static_cast<std::size_t>(area.pages),
              static_cast<std::size_t>(area.next), 0);
  return area.table(area.base + area.next++ * kPageSize);
}

void _ksq_mmu_init_space(AddressSpace* space, u64 base, u32 size_log2) {
  *space = address_space_of(_ksq_mmu_alloc_table(), base, size_log2);
  std::fill_n(space->top_table, kEntriesPerTable, 0);
}
