// A data cache for the simulated core, which otherwise has none and so never misses the maintenance that a real one needs.
// The core works on lines of its own; devices, the host and peers see memory as it was last cleaned. It keeps a page in
// the cache from its first access on and evicts nothing by itself: whatever is not cleaned never arrives, and what others
// write is not seen until it is invalidated. Pages without a cacheable mapping are the same for all.
//
// How it works: the firmware's memory lies page by page in the emulator's, where the core finds either what all see or its
// own copy. The first access to a page asks here which, and a change of the firmware's translation asks anew.
//
// What it does not show:
// - A page that is mapped both through the cache and past it is the same for all from then on.
// - A store of the value that was there already does not make a line dirty.
// - What the host's classes read is as old as it is, but nobody tells them so.
// - Instructions on the cache and the translation take up to three nanoseconds too long, so times differ a little.
#pragma once
#include <functional>
#include <optional>
#include <unordered_map>
#include <vector>

#include "soc/core/memory.h"

namespace soc {

class DataCache {
 public:
  static constexpr u64 kLine = 64;
  // Whether the environment wants one, as DATA_CACHE=1 does. With another number, dirty lines are also written back at
  // moments that follow from it.
  static u64 wanted();

  DataCache(const Memory& memory, const SharedMemory& shared, Doorway& door, u64 seed);
  ~DataCache();
  DataCache(const DataCache&) = delete;

  // Memory that the start-up code is going to fill with zeros: it is dirty then, though it is zero already.
  void adopt_zero_fill(std::span<const std::byte> bytes);

  void enter_page();               // an access found no page
  void operate();                  // an instruction on the cache or the translation
  void restart(bool keeps_lines);  // the core begins at its entry, without translation
  void evict_some();               // now and then, if that is wanted

  std::span<std::byte> own_view(u64 address, u64 size) const;  // where the core finds it now
  // Whoever reads memory that the core has not cleaned gets something old.
  bool is_dirty(u64 address, u64 size) const;

  // What is hardly meant: two wrote to the same line, someone reads what is dirty, or a real core would fault.
  std::function<void(const char* what, u64 address)> on_conflict;

 private:
  static u64 key(u64 address) { return address << 8 >> 29; }  // without what operands lack, in blocks

  enum class Operation { clean, invalidate, both };
  enum class Seen : u8 { nothing, common, own };
  struct Page {
    u64* entry = nullptr;  // in the tables of the emulated core
    u64 address = 0;
    Seen seen = Seen::nothing;
    bool is_cached = false, holds_tables = false;
    bool is_mixed = false;  // some of its lines are used past the cache: one memory for all
  };

  struct Place {
    u64 offset, virtual_address;
  };
  struct Mapping {
    u64 address;
    bool is_cacheable, is_writable;
  };
  std::optional<Mapping> translate(u64 address);
  void map(u64 page, bool is_cacheable, u64 virtual_address);
  void pass_by(u64 page);
  void forget(Page& page);
  void forget_all(bool with_tables);
  void fill(u64 page, bool is_new);
  void operate_on_line(Operation operation, u64 offset);
  void operate_on_all(Operation operation);
  bool is_line_dirty(u64 offset) const;

  std::byte* common(u64 offset) const { return shared_.at(offset); }
  std::byte* own(u64 offset) const { return shared_.at(offset + kOwnOffset); }
  std::byte* last(u64 offset) const { return last_ + offset; }  // as both were when they were equal

  static constexpr u64 kOwnOffset = u64{3} << 30;

  const Memory& memory_;
  const SharedMemory& shared_;
  Doorway& door_;
  std::byte* last_;
  u64 random_;
  std::unordered_map<u64, Page> pages_;  // by their offset in the emulator's memory
  std::unordered_multimap<u64, Place> mapped_at_;
  std::vector<u64> cached_;
  std::vector<std::pair<u64, u64>> next_zero_fill_, zero_fill_;  // where they begin and end
};

}  // namespace soc
