#include "soc/storage.h"

#include <cstring>
#include <stdexcept>

namespace soc {
namespace {

void check(u64 offset, int width) {
  if (offset % static_cast<u64>(width)) throw std::runtime_error("unaligned access to a register");
}

}  // namespace

RegisterStorage::RegisterStorage() = default;
RegisterStorage::~RegisterStorage() = default;

void RegisterStorage::clear() { pages_.clear(); }

void RegisterStorage::write(u64 offset, int width, u64 value) {
  if (logs) writes.push_back({offset, width, value});
  set(offset, value, width);
}

u64 RegisterStorage::get(u64 offset, int width) const {
  check(offset, width);
  u64 value = 0;
  const auto page = pages_.find(offset / kPageSize);
  if (page != pages_.end())
    std::memcpy(&value, &page->second[offset % kPageSize], static_cast<size_t>(width));
  return value;
}

void RegisterStorage::set(u64 offset, u64 value, int width) {
  check(offset, width);
  std::memcpy(&pages_[offset / kPageSize][offset % kPageSize], &value, static_cast<size_t>(width));
}

}  // namespace soc
