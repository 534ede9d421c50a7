#include "kernel/memory/vm_layout.h"

#include "kernel/assert.h"
#include "kernel/image/link.h"
#include "kernel/memory/mmu.h"

[[gnu::weak]] constinit std::span<const KSQ_vm_range> _ksq_vm_configuration;

std::array<RegionPages, 6> divide_address_space(u64 image_end, PageRange own, PageRange other) {
  constexpr auto pages = [](u64 megabytes) { return (megabytes << 20) / kPageSize; };
  const u64 behind_guard_page = image_end + 1;
  const u64 room = other.count() ? other.count() : own.end - behind_guard_page;
  const bool is_large = room > pages(3072);
  struct {
    u32 region;
    u64 count;
  } wanted[] = {{KSQ_VM_HOST_SHARED, pages(144)},
                {KSQ_VM_HEAP, pages(32)},
                {KSQ_VM_SPARE, pages(16)},
                {KSQ_VM_DEVICES, pages(is_large ? 1024 : 512)},
                {KSQ_VM_STATIC_5, is_large ? pages(768) : 0}};
  u64 total = 0;
  for (auto& [region, count] : wanted) {
    if (total + count > room) count = 0;
    total += count;
  }

  u64 start = other.count() ? other.start : (own.end - total) / pages(2) * pages(2);
  std::array<RegionPages, 6> places{{{KSQ_VM_GENERAL, {behind_guard_page, other.count() ? own.end : start}}}};
  RegionPages* range = &places[1];
  for (const auto& [region, count] : wanted) {
    *range = {region, {start, start + count}};
    start += count;
    ++range;
  }
  return places;
}

namespace {
PageRange pages_of(const AddressSpace& space) {
  const u64 start = static_cast<u64>(space.base);
  return {start, start + space.pages};
}

void set_up_region(const RegionPages& range, bool in_use = false) {
  if (range.pages.count() == 0) return;
  const KSQ_status status =
      _ksq_vm_setup_region(range.region, VirtualPage{range.pages.start}, range.pages.count(), in_use);
  if (status == KSQ_ST_EXISTS) KSQ_abort("bd vm");
  KSQ_CHECK(status == KSQ_ST_OK, "KSQ_ST_OK == status");
}

void set_up_default_regions(u64 image_end) {
  const PageRange lower = pages_of(_ksq_lower_space), upper = pages_of(_ksq_upper_space);
  const bool image_is_low = lower.start < image_end && image_end <= lower.end;
  for (const RegionPages& range :
       divide_address_space(image_end, image_is_low ? lower : upper, image_is_low ? upper : lower))
    set_up_region(range);
}
}  // namespace

void _ksq_vm_init() {
  const auto page = [](const char* symbol) { return link_symbol_value(symbol) / kPageSize; };
  const u64 image_end = page(__ksq_data_end);
  set_up_region({KSQ_VM_CODE, {page(__ksq_image_start), page(__ksq_text_end)}}, true);
  set_up_region({KSQ_VM_DATA, {page(__ksq_data_start), image_end}}, true);
  if (_ksq_vm_configuration.empty()) set_up_default_regions(image_end);
  for (const auto& [region, start, end] : _ksq_vm_configuration)
    set_up_region({region, {start / kPageSize, end / kPageSize}});
}
