#include "soc/core/data_cache.h"

#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "common/fields.h"

namespace soc {
namespace {

constexpr u64 kPageSize = SharedMemory::kPageSize;
constexpr u64 kPageAttributes = 0x7FF;  // normal memory, readable and writable, with the access flag set

// Lines that the start-up code fills with zeros must count as dirty until the core cleans them, although the simulated
// memory already contained zeros. The cache therefore records this pattern as their previous content. No firmware
// writes it.
constexpr auto kZeroedLineMarker = [] {
  std::array<std::byte, DataCache::kLineSize> line;
  u32 word = 1;
  for (std::byte& byte : line) {
    word = word * 747'796'405 + 1;
    byte = std::byte(word >> 24);
  }
  return line;
}();
constexpr std::array<std::byte, DataCache::kLineSize> kZeroLine{};

union Control {
  u64 word = 0;
  Bit64<0> mmu;
  Bit64<2> cache;
};

union TranslationControl {  // has fields for the lower and for the upper half of the address space
  u64 word = 0;
  Field64<0, 5> unused_lower_bits;
  Field64<14, 15> lower_page_size;  // 2: 16 KB
  Field64<16, 21> unused_upper_bits;
  Field64<30, 31> upper_page_size;  // 1: 16 KB
};

union Descriptor {
  u64 word = 0;
  Bit64<0> is_valid;
  Bit64<1> is_table;          // the entry refers to a table or, at the last level, to a page
  Field64<2, 4> memory_type;  // index of the page's attributes in MAIR_EL1
  Bit64<7> is_read_only;
};

constexpr u64 system_instruction(u64 op1, u64 crn, u64 crm, u64 op2) {
  return encode_system_instruction(1, op1, crn, crm, op2);
}

bool is_cacheable(u64 attributes) {
  const u64 outer = attributes >> 4 & 15, inner = attributes & 15;
  return outer != 0 && inner != 4;  // neither device memory nor uncached
}

}  // namespace

u64 DataCache::seed_from_environment() {
  const char* const value = std::getenv("DATA_CACHE");
  return value ? std::strtoull(value, nullptr, 0) : 0;
}

DataCache::DataCache(const Memory& memory, const SharedMemory& shared, SecureMonitorPage& monitor, u64 seed)
    : memory_(memory), shared_(shared), monitor_(monitor), random_(seed) {
  void* const base =
      mmap(nullptr, kCacheOffset, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (base == MAP_FAILED) throw std::runtime_error("no memory for a cache");
  clean_copy_ = static_cast<std::byte*>(base);
}

DataCache::~DataCache() { munmap(clean_copy_, kCacheOffset); }

// Translates an address with the firmware's own page tables, like the core.
std::optional<DataCache::Mapping> DataCache::translate(u64 address) {
  const Control control{monitor_.system_control};
  if (!control.mmu) return Mapping{address, false, true};
  const bool upper = address >> 55 & 1;
  const TranslationControl translation{monitor_.translation_control};
  const bool has_large_pages = upper ? translation.upper_page_size == 1 : translation.lower_page_size == 2;
  const u64 shift = has_large_pages ? 14 : 12, stride = shift - 3;
  const u64 bits = 64 - (upper ? +translation.unused_upper_bits : +translation.unused_lower_bits);
  constexpr u64 kAddress = 0x0000'FFFF'FFFF'F000;
  u64 table = (upper ? monitor_.upper_table : monitor_.lower_table) & kAddress;
  const u64 within = address & ((u64{1} << bits) - 1);
  for (u64 levels = (bits - shift + stride - 1) / stride; levels--;) {
    const u64 at = shift + stride * levels, place = table + (within >> at & ((u64{1} << stride) - 1)) * 8;
    const auto bytes = bytes_seen_by_core(place, 8);
    Descriptor descriptor;
    if (!bytes.empty()) std::memcpy(&descriptor.word, bytes.data(), 8);
    if (!descriptor.is_valid) return std::nullopt;
    if (levels && descriptor.is_table) {
      table = descriptor.word & kAddress & -(u64{1} << shift);
      continue;
    }
    const u64 mask = (u64{1} << at) - 1;
    const u64 physical = (descriptor.word & kAddress & ~mask) | (address & mask);
    const u64 attributes = monitor_.memory_attributes >> 8 * descriptor.memory_type;
    return Mapping{physical, control.cache && is_cacheable(attributes), !descriptor.is_read_only};
  }
  return std::nullopt;
}

void DataCache::prepare_for_zero_fill(std::span<const std::byte> bytes) {
  const u64 start = static_cast<u64>(bytes.data() - shared_.at(0));
  next_zero_fill_.emplace_back(start, start + bytes.size());
}

void DataCache::handle_unmapped_access() {
  constexpr u64 kTableWalk = 1 << 7;
  const u64 address = monitor_.address & -kPageSize;
  const u64 offset = memory_.offset(address);
  Page& page = pages_[offset];
  page.entry = memory_.page_table_entry(address);
  page.address = address;
  if (monitor_.value & kTableWalk) {
    const Control control{monitor_.system_control};
    page.holds_tables = true;
    map(offset, control.mmu && control.cache, 0);
    return;
  }
  const auto mapping = translate(monitor_.virtual_address);
  map(offset, mapping && mapping->is_cacheable, monitor_.virtual_address);
}

void DataCache::map(u64 offset, bool is_cacheable, u64 virtual_address) {
  Page& page = pages_[offset];
  if (!is_cacheable && page.is_cached && virtual_address && Control{monitor_.system_control}.mmu)
    bypass_page(offset);
  if (page.is_mixed) is_cacheable = false;
  if (is_cacheable) {
    load_page(offset, !page.is_cached);
    if (!page.is_cached) cached_.push_back(offset);
    page.is_cached = true;
  }
  page.backing = is_cacheable ? PageBacking::cached : PageBacking::shared;
  *page.entry = (kEmulatorMemoryAddress + offset + (is_cacheable ? kCacheOffset : 0)) | kPageAttributes;
  if (virtual_address) mapped_at_.emplace(key(virtual_address), MappedAddress{offset, virtual_address});
}

// Handles a page that the firmware maps both cached and uncached. The model cannot tell cached from uncached accesses
// to the same page, so the page bypasses the cache from now on.
void DataCache::bypass_page(u64 offset) {
  Page& page = pages_[offset];
  bool was_dirty = false;
  for (u64 at = offset; at < offset + kPageSize; at += kLineSize) {
    was_dirty |= is_line_dirty(at);
    maintain_line(Operation::clean, at);
  }
  if (was_dirty) on_conflict("the core passes its cache by with lines that it has not cleaned", page.address);
  page.is_cached = false;
  page.is_mixed = true;
  std::erase(cached_, offset);
}

// Copies the shared memory to the page's lines, since devices and other cores may have changed it while the page was
// unmapped. Dirty lines keep the core's own changes.
void DataCache::load_page(u64 page, bool is_new) {
  const auto is_filled = [this](u64 at) {
    return std::ranges::any_of(zero_fill_, [at](auto area) { return at >= area.first && at < area.second; });
  };
  for (u64 at = page; at < page + kPageSize; at += kLineSize) {
    if (!is_new && is_line_dirty(at)) continue;
    if (std::memcmp(cached_bytes(at), shared_bytes(at), kLineSize) != 0)
      std::memcpy(cached_bytes(at), shared_bytes(at), kLineSize);
    std::memcpy(bytes_at_last_clean(at), shared_bytes(at), kLineSize);
    if (is_new && is_filled(at)) std::memcpy(bytes_at_last_clean(at), kZeroedLineMarker.data(), kLineSize);
  }
}

void DataCache::unmap(Page& page) {
  if (page.backing == PageBacking::none) return;
  page.backing = PageBacking::none;
  *page.entry = 0;
  monitor_.translation_is_stale = 1;
}

void DataCache::unmap_all_pages(bool includes_tables) {
  for (auto& [offset, page] : pages_)
    if (includes_tables || !page.holds_tables) unmap(page);
  mapped_at_.clear();
  monitor_.translation_is_stale = 1;
}

void DataCache::reset(bool keeps_lines) {
  unmap_all_pages(true);
  if (keeps_lines) return;
  pages_.clear();
  cached_.clear();
  zero_fill_ = std::exchange(next_zero_fill_, {});
}

bool DataCache::is_line_dirty(u64 offset) const {
  return std::memcmp(cached_bytes(offset), bytes_at_last_clean(offset), kLineSize) != 0;
}

void DataCache::maintain_line(Operation operation, u64 offset) {
  if (operation != Operation::invalidate && is_line_dirty(offset)) {
    const bool was_zero = std::memcmp(bytes_at_last_clean(offset), kZeroedLineMarker.data(), kLineSize) == 0;
    if (std::memcmp(shared_bytes(offset), was_zero ? kZeroLine.data() : bytes_at_last_clean(offset),
                    kLineSize) != 0)
      on_conflict("the core's line replaces what others wrote",
                  pages_[offset & -kPageSize].address + offset % kPageSize);
    std::memcpy(shared_bytes(offset), cached_bytes(offset), kLineSize);
    std::memcpy(bytes_at_last_clean(offset), cached_bytes(offset), kLineSize);
  }
  if (operation != Operation::clean) {
    std::memcpy(cached_bytes(offset), shared_bytes(offset), kLineSize);
    std::memcpy(bytes_at_last_clean(offset), shared_bytes(offset), kLineSize);
  }
}

void DataCache::maintain_all_lines(Operation operation) {
  for (const u64 page : cached_)
    for (u64 at = page; at < page + kPageSize; at += kLineSize) maintain_line(operation, at);
}

void DataCache::execute_maintenance() {
  constexpr u64 kRegister = 3 << 20, kTranslation = 8 << 10, kGroup = 15 << 10;
  const u64 what = monitor_.address;
  if ((what & kRegister) == kRegister) {  // instructions that affect all translations
    unmap_all_pages(true);
    return;
  }
  if ((what & kGroup) == kTranslation) {
    // Bit 17 is set in the instructions that name an address: vae1, vaae1, vale1 and vaale1. The others, aside1 and
    // vmalle1, affect all addresses.
    const u64 by_address = what >> 17 & 1;
    monitor_.translation_is_stale = 1;
    if (!by_address) {
      unmap_all_pages(false);
      return;
    }
    // The instruction names a single page. But if a translation entry maps a whole 2 MB block, the instruction affects
    // all pages of the block.
    auto [at, end] = mapped_at_.equal_range(key(monitor_.value << 12));
    while (at != end) {
      Page& page = pages_[at->second.offset];
      const auto mapping = translate(at->second.virtual_address);
      const bool is_same = mapping && mapping->address / kPageSize == page.address / kPageSize &&
                           mapping->is_cacheable == (page.backing == PageBacking::cached);
      if (is_same) {
        ++at;
        continue;
      }
      if (!page.holds_tables) unmap(page);
      at = mapped_at_.erase(at);
    }
    return;
  }
  Operation operation;
  switch (what) {
    case system_instruction(0, 7, 6, 2): maintain_all_lines(Operation::invalidate); return;  // dc isw
    case system_instruction(0, 7, 10, 2): maintain_all_lines(Operation::clean); return;      // dc csw
    case system_instruction(0, 7, 14, 2):
      maintain_all_lines(Operation::clean_and_invalidate);
      return;                                                                       // dc cisw
    case system_instruction(0, 7, 6, 1): operation = Operation::invalidate; break;  // ivac
    case system_instruction(3, 7, 10, 1): operation = Operation::clean; break;      // cvac
    case system_instruction(3, 7, 14, 1):
      operation = Operation::clean_and_invalidate;
      break;  // civac
    // Instruction cache maintenance has no effect: the core fetches code from the same memory that it writes.
    default: return;
  }
  const auto mapping = translate(monitor_.value);
  if (!mapping) return;
  if (operation == Operation::invalidate && !mapping->is_writable)
    on_conflict("the core would not invalidate what it may only read", mapping->address);
  const u64 offset = memory_.offset(mapping->address);
  if (!offset) return;
  const auto page = pages_.find(offset & -kPageSize);
  if (page != pages_.end() && page->second.is_cached) maintain_line(operation, offset & -kLineSize);
}

void DataCache::clean_random_lines() {
  if (random_ <= 1 || cached_.empty()) return;
  const auto next = [this] {
    random_ = random_ * 6364136223846793005 + 1442695040888963407;
    return random_ >> 33;
  };
  if (next() % 8) return;
  const u64 page = cached_[next() % cached_.size()];
  for (u64 at = page; at < page + kPageSize; at += kLineSize)
    if (next() % 2) maintain_line(Operation::clean, at);
}

std::span<std::byte> DataCache::bytes_seen_by_core(u64 address, u64 size) const {
  const auto bytes = memory_.find(address, size);
  if (bytes.empty()) return {};
  const u64 offset = memory_.offset(address);
  const auto page = pages_.find(offset & -kPageSize);
  const bool is_cached =
      page != pages_.end() && page->second.is_cached && page->second.backing != PageBacking::shared;
  return is_cached ? std::span(cached_bytes(offset), size) : bytes;
}

bool DataCache::is_dirty(u64 address, u64 size) const {
  const u64 start = memory_.offset(address);
  for (u64 at = start, end; at < start + size; at = end) {
    end = std::min(start + size, (at & -kPageSize) + kPageSize);
    const auto page = pages_.find(at & -kPageSize);
    if (page != pages_.end() && page->second.is_cached &&
        std::memcmp(cached_bytes(at), bytes_at_last_clean(at), end - at) != 0)
      return true;
  }
  return false;
}

}  // namespace soc
