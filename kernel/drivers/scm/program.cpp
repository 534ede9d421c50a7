#include "kernel/drivers/scm/program.h"

#include <algorithm>

#include "kernel/drivers/scm/driver.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/page.h"

namespace {
constexpr u32 kTimestampWords = 2;

template <typename Item>
void copy_items_to_words(std::span<u32> words, const void* items, u32 count) {
  std::copy_n(static_cast<const Item*>(items), count, words.begin());
}

// Allocates whole cache lines, so that no other data shares them.
std::span<u32> allocate(u32 words) {
  const u64 line = _ksq_cache_largest_line_size();
  u32* const buffer = static_cast<u32*>(aligned_alloc(line, round_up(words * sizeof(u32), line)));
  return {buffer, buffer ? words : 0};
}

KSQ_status load_program(Sequencer& scm, u32 channel, const void* items, u32 count, u32 width) {
  scm_channel& state = *scm.table[channel];
  const bool is_fixed = state.sequence_options & KSQ_SCM_FIXED;
  const std::span<u32> buffer =
      is_fixed ? std::span(state.sequence, state.sequence_bytes / sizeof(u32)) : allocate(count);
  if (!buffer.data()) return KSQ_ST_NO_MEMORY;
  KSQ_status status = _ksq_scm_pack_words(buffer, items, count, width);
  if (status == KSQ_ST_OK)
    status =
        _ksq_dev_attach_buffer(&scm, channel, buffer.data(), count, is_fixed ? KSQ_SCM_FIXED : KSQ_SCM_OWNED);
  // A fixed buffer keeps its whole size, even if this program is shorter.
  if (is_fixed)
    state.sequence_bytes = static_cast<u32>(buffer.size_bytes());
  else if (status != KSQ_ST_OK)
    free(buffer.data());
  return status;
}

KSQ_status create_result_ring(Sequencer& scm, u32 channel, u32 results) {
  scm_channel& state = *scm.table[channel];
  if (state.ring_options & KSQ_SCM_FIXED)
    return _ksq_scm_set_result_ring(&scm, channel, state.ring, state.capacity, results, 1, KSQ_SCM_FIXED);
  const std::span<u32> ring = allocate(results + (state.has_timestamps ? kTimestampWords : 0));
  if (!ring.data()) return KSQ_ST_NO_MEMORY;
  KSQ_cache_clean(ring.data(), ring.size_bytes());
  const KSQ_status status = _ksq_scm_set_result_ring(
      &scm, channel, ring.data(), static_cast<u32>(ring.size()), results, 1, KSQ_SCM_OWNED);
  if (status != KSQ_ST_OK) free(ring.data());
  return status;
}
}  // namespace

KSQ_status _ksq_scm_pack_words(std::span<u32> words, const void* items, u32 count, u32 width) {
  if (count > words.size()) return KSQ_ST_TOO_SMALL;
  switch (width) {
    case 8: copy_items_to_words<u8>(words, items, count); break;
    case 16: copy_items_to_words<u16>(words, items, count); break;
    case 32: copy_items_to_words<u32>(words, items, count); break;
    default: return KSQ_ST_INVALID;
  }
  KSQ_cache_clean(words.data(), count * sizeof(u32));
  return KSQ_ST_OK;
}

KSQ_status _ksq_scm_load_sequence(Sequencer* scm, u32 channel, const void* items, u32 count, u32 width,
                                  u32 results, bool stores_results) {
  const scm_channel& state = *scm->table[channel];
  const sequencer::PausedChannel paused(*scm, channel);
  if (items) {
    if (const KSQ_status status = load_program(*scm, channel, items, count, width)) return status;
  } else if (state.sequence_options & KSQ_SCM_OWNED) {
    if (const KSQ_status status = _ksq_scm_set_sequence(scm, channel, 0, 0, 0)) return status;
  }
  if (stores_results) return create_result_ring(*scm, channel, results);
  if (state.ring_options & KSQ_SCM_OWNED) sequencer::release_ring(*scm, channel);
  return KSQ_ST_OK;
}
