#include "neural/framework/objects/fifo.h"

#include "neural/framework/objects/logger.h"

int CFifo::Put(const void* item) {
  if (count_ == size_) return -1;
  at(first_ + count_++) = item;
  return 0;
}

void* CFifo::Get() {
  if (!count_) return nullptr;
  const void* const item = at(first_);
  first_ = first_ + 1 < size_ ? first_ + 1 : 0;
  --count_;
  return const_cast<void*>(item);
}

void* CFifo::PeekByIndex(u64 index) const {
  return index < count_ ? const_cast<void*>(at(first_ + index)) : nullptr;
}

namespace {
u64 round_up(u64 value, u64 alignment) { return (value + alignment - 1) / alignment * alignment; }
}  // namespace

CPool::CPool(int count, u64 size, u64 alignment)
    : CFifo(static_cast<u64>(count)),
      memory_(new u8[static_cast<u64>(count) * round_up(size, alignment) + alignment - 1]()) {
  u64 item = round_up(reinterpret_cast<u64>(memory_.get()), alignment);
  for (int i = 0; i < count; ++i, item += round_up(size, alignment)) Put(reinterpret_cast<const void*>(item));
}

// Indices are stored plus 1, since a null pointer means that the FIFO is empty.
CIndexPool::CIndexPool(u64 size) : CFifo(size), size_(size) {
  DebugLevelSet(kErrorLevel);
  for (u64 i = 1; i <= size; ++i) Put(reinterpret_cast<const void*>(i));
}

u64 CIndexPool::Get() {
  const u64 next = reinterpret_cast<u64>(CFifo::Get());
  if (next) ++taken_;
  return next - 1;
}

int CIndexPool::Return(u64 index) {
  if (index == invalidIndex) {
    ZQM_ERROR(*this, "Invalid Index");
    return -1;
  }
  if (index >= size_) {
    ZQM_ERROR(*this, "index exceed the entries range : %zu %zu", std::size_t{index}, std::size_t{size_});
    return -1;
  }
  const int result = Put(reinterpret_cast<const void*>(index + 1));
  if (result == 0) --taken_;
  return result;
}
