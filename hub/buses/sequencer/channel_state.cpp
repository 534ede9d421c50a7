#include "hub/buses/sequencer/channel_state.h"

#include <algorithm>

#include "hub/framework/log.h"
#include "hub/framework/time.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/page.h"

void ChannelBuffer::release() {
  if (supplied_.empty()) free(words_.data());
  words_ = {};
}

void ChannelBuffer::set_memory(std::span<std::byte> memory) {
  release();
  supplied_ = memory;
}

std::span<u32> ChannelBuffer::reserve(u64 bytes) {
  constexpr u64 kLimit = 65'536;
  constexpr int kFillPattern = 0xCC;
  release();
  const u64 line = _ksq_cache_largest_line_size(), size = round_up(bytes, line);
  if (size >= kLimit) HMX_assert_fail(size);
  void* const memory = supplied_.empty() ? aligned_alloc(line, size) : supplied_.data();
  if (!memory || (!supplied_.empty() && supplied_.size() < size)) HMX_assert_fail(size);
  std::memset(memory, kFillPattern, size);
  KSQ_cache_clean(memory, size);
  words_ = {static_cast<u32*>(memory), bytes / sizeof(u32)};
  return words_;
}

std::size_t FailureCounts::index_of(KSQ_status status) {
  return static_cast<std::size_t>(std::ranges::find(kCountedStatuses, status) - std::begin(kCountedStatuses));
}

void FailureCounts::count(KSQ_status status) {
  const auto increment = [](u8& count) { count = static_cast<u8>(std::min(count + 1, 255)); };
  increment(all_);
  increment(counts_[index_of(status)]);
}

void SCMChannelState::recordError(KSQ_status status, HMXSequence sequence) {
  if (!KSQ_ST_IS_ERROR(status)) return;
  failures.count(status);
  Snapshot& snapshot = snapshots[next_snapshot];
  const Bytes begin = std::as_bytes(sequence);
  std::ranges::copy(begin.first(std::min(begin.size(), snapshot.sequence.size())), snapshot.sequence.begin());
  snapshot.time = HMX_get_time();
  next_snapshot ^= 1;
}
