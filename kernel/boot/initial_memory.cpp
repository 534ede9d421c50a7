#include <algorithm>
#include <cstring>

#include "kernel/boot/hooks.h"
#include "kernel/core/translation.h"
#include "kernel/image/link.h"
#include "kernel/image/patches.h"
#include "kernel/memory/tlb.h"

namespace {
// Applies the action to the range without the parts that the start-up code is using: its stack and its page tables,
// which are adjacent.
template <typename Action>
void for_each_unused_memory_range(u64 start, u64 end, Action action) {
  const u64 first_end = std::min(end, link_symbol_value(__ksq_in_use_start));
  const u64 second_start = std::max(start, link_symbol_value(__ksq_in_use_end));
  if (start < first_end) action(start, first_end);
  if (second_start < end) action(second_start, end);
}

// Maps a physical page at the image's first page, which the linker leaves free for this.
const u8* map_physical_page(u64 descriptor) {
  constexpr u64 kReachOfTable = u64{1} << (KSQ_PAGE_SHIFT + KSQ_INDEX_BITS);
  const u64 window = link_symbol_value(__ksq_image_start) / kReachOfTable * kReachOfTable;
  *reinterpret_cast<volatile u64*>(__ksq_armv8_bootstrap_page) = descriptor;
  invalidate_translation(window);
  finish_translation_changes();
  return reinterpret_cast<const u8*>(window);
}

void copy_from_physical(u64 to, u64 end, u64 physical) {
  while (to < end) {
    const u64 offset = physical % kPageSize;
    const u64 size = std::min(end - to, kPageSize - offset);
    const u8* const page = map_physical_page((physical - offset) | KSQ_CONSTANT_PAGE);
    std::memcpy(reinterpret_cast<void*>(to), page + offset, size);
    to += size;
    physical += size;
  }
  map_physical_page(0);
}
}  // namespace

// Clears the image's zero-fill memory. The loader may specify a range that differs from the image's zero-fill section.
[[gnu::weak]] u32 KSQ_platform_clear_zerofill() {
  u64 start = __ksq_patch__zerofill_start.read();
  u64 end = start + __ksq_patch__zerofill_length.read();
  if (!start) {
    start = link_symbol_value(__ksq_zerofill_start);
    end = link_symbol_value(__ksq_zerofill_end);
  }
  for_each_unused_memory_range(
      start, end, [](u64 from, u64 to) { std::memset(reinterpret_cast<void*>(from), 0, to - from); });
  return 1;
}

// Copies the initial content of the data segment to the segment's address if the loader has moved the segment. If the
// loader does not specify where this content is, it is still behind the read-only segment.
[[gnu::weak]] void arm_copy_init_data() {
  if (!__ksq_patch__dseg_relocate.read()) return;
  const u64 data = link_symbol_value(__ksq_data_start);
  const u64 source = __ksq_patch__dseg_virt_source.read();
  const u64 behind_text = translate(link_symbol_value(__ksq_text_end) - kPageSize) + kPageSize;
  for_each_unused_memory_range(data, data + __ksq_patch__dseg_copy_length.read(), [=](u64 from, u64 to) {
    if (source)
      std::memcpy(reinterpret_cast<void*>(from), reinterpret_cast<const void*>(source + from - data),
                  to - from);
    else
      copy_from_physical(from, to, behind_text + from - data);
  });
}
