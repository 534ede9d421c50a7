// A data cache for the simulated core. Without it, missing cache maintenance has no effect. With it, the core works on
// its own copies of lines, while devices, the host and other coprocessors see memory as it was last cleaned. A page
// stays in the cache from the first access on, and nothing is evicted automatically: changes by the core only become
// visible when they are cleaned, and changes by others only when the lines are invalidated. Pages without a cacheable
// mapping are shared by all.
//
// How it works: the page tables of the emulator map each page of the firmware either to the shared memory or to the
// core's own copy. The first access to a page, and each change of the firmware's own translation, updates them.
//
// Limitations:
// - A page that is mapped both cached and uncached is treated as uncached from then on. If it has dirty lines at that
//   time, a conflict is reported, even if the firmware uses the two mappings for different lines.
// - Storing a value that the memory already contains does not make a line dirty.
// - The host's classes read outdated memory without a warning.
// - Instructions for cache and translation maintenance take up to three nanoseconds too long, so times differ slightly.
#pragma once
#include <functional>
#include <optional>
#include <unordered_map>
#include <vector>

#include "soc/core/memory.h"

namespace soc {

class DataCache {
 public:
  static constexpr u64 kLineSize = 64;
  // Returns the value of the environment variable DATA_CACHE. 0 or not set: no cache. 1: a cache. Any other number: a
  // cache that also writes back dirty lines at random times, with this number as the seed.
  static u64 seed_from_environment();

  DataCache(const Memory& memory, const SharedMemory& shared, SecureMonitorPage& monitor, u64 seed);
  ~DataCache();
  DataCache(const DataCache&) = delete;

  // Announces memory that the start-up code will fill with zeros. The simulated memory already contains zeros, so these
  // stores would not make its lines dirty (see the limitations above). The announced lines therefore count as dirty
  // until the core cleans them.
  void prepare_for_zero_fill(std::span<const std::byte> bytes);

  void handle_unmapped_access();  // called when the core accesses an unmapped page
  void execute_maintenance();     // executes an instruction for cache or translation maintenance
  void reset(bool keeps_lines);   // called when the core starts at its entry point, without translation
  void clean_random_lines();      // writes back some dirty lines at random, unless the seed is 1

  // Returns the memory that the core currently sees.
  std::span<std::byte> bytes_seen_by_core(u64 address, u64 size) const;
  // Returns whether the core has changes that it has not cleaned, so that others would read outdated memory.
  bool is_dirty(u64 address, u64 size) const;

  // Called for probable mistakes: two sides have written to the same line, a device reads a dirty line, or a real core
  // would raise a fault.
  std::function<void(const char* what, u64 address)> on_conflict;

 private:
  // Returns the number of the 2 MB block that contains the address. Ignores the upper 8 bits, because the operands of
  // maintenance instructions do not contain them.
  static u64 key(u64 address) { return address << 8 >> 29; }

  enum class Operation { clean, invalidate, clean_and_invalidate };
  // The memory that the core sees in a page: none (until the next access), the shared memory, or the core's cached
  // copy.
  enum class PageBacking : u8 { none, shared, cached };
  struct Page {
    u64* entry = nullptr;  // the page's entry in the emulated core's page tables
    u64 address = 0;
    PageBacking backing = PageBacking::none;
    bool is_cached = false, holds_tables = false;
    bool is_mixed = false;  // mapped both cached and uncached, so it bypasses the cache
  };

  struct MappedAddress {
    u64 offset, virtual_address;
  };
  struct Mapping {
    u64 address;
    bool is_cacheable, is_writable;
  };
  std::optional<Mapping> translate(u64 address);
  void map(u64 page, bool is_cacheable, u64 virtual_address);
  void bypass_page(u64 page);
  void unmap(Page& page);
  void unmap_all_pages(bool includes_tables);
  void load_page(u64 page, bool is_new);
  void maintain_line(Operation operation, u64 offset);
  void maintain_all_lines(Operation operation);
  bool is_line_dirty(u64 offset) const;

  std::byte* shared_bytes(u64 offset) const { return shared_.at(offset); }
  std::byte* cached_bytes(u64 offset) const { return shared_.at(offset + kCacheOffset); }
  // The line's content when shared_bytes() and cached_bytes() were last equal. The line is dirty if cached_bytes()
  // differs from it.
  std::byte* bytes_at_last_clean(u64 offset) const { return clean_copy_ + offset; }

  static constexpr u64 kCacheOffset = u64{3} << 30;

  const Memory& memory_;
  const SharedMemory& shared_;
  SecureMonitorPage& monitor_;
  std::byte* clean_copy_;
  u64 random_;
  std::unordered_map<u64, Page> pages_;  // by offset in the emulator's memory
  std::unordered_multimap<u64, MappedAddress> mapped_at_;
  std::vector<u64> cached_;
  // Memory that start-up code fills with zeros, as ranges of offsets: for the next start and for the current one.
  std::vector<std::pair<u64, u64>> next_zero_fill_, zero_fill_;
};

}  // namespace soc
