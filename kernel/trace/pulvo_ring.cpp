#include "kernel/trace/pulvo_ring.h"

#include <algorithm>
#include <bit>

void PulvoRing::start(u32* buffer, u32 words) {
  state_.buffer = buffer;
  state_.size = words;
  state_.oldest = write_ = state_.count = 0;
  needs_sync_ = true;
  wrapped = nullptr;
}

// In a full ring, the new word replaces the oldest one. Optimised, since each thread switch calls this twice.
[[gnu::always_inline]] inline void PulvoRing::append(u32 word) {
  // Local copies, since the compiler must assume that writing the word changes the members.
  const u32 at = write_, size = state_.size, count = state_.count;
  const u32 next = at + 1 < size ? at + 1 : 0;
  state_.buffer[at] = word;
  write_ = next;
  if (count == size) [[likely]]
    state_.oldest = next;
  else
    state_.count = count + 1;
  if (flush_threshold && state_.count % flush_threshold == 0) [[unlikely]]
    flush_pending = true;
  if (!next) [[unlikely]]
    handle_wrap();
}

void PulvoRing::handle_wrap() {
  needs_sync_ = true;
  if (wrapped) wrapped(state_.buffer, state_.size);
}

void PulvoRing::append_continuation_words(u64 value) {
  for (; value; value >>= PulvoWord::kContinuationBitCount) {
    PulvoWord word{0};
    word.continuation = static_cast<u32>(value);
    append(word.word);
  }
}

void PulvoRing::append_sync_word(u64 previous) {
  PulvoWord word{0};
  word.sync_mark = PulvoWord::kSyncMark;
  word.sync_time = static_cast<u32>(previous);
  append(word.word);
  append_continuation_words(previous >> PulvoWord::kSyncTimeBitCount);
  needs_sync_ = false;
}

void PulvoRing::begin(u32 word, u64 rest, u64 previous) {
  if (needs_sync_) append_sync_word(previous);
  append(word);
  append_continuation_words(rest);
}

// Optimised for the usual case, in which the record is a single word: this path needs no stack frame.
void PulvoRing::add_context_switch(u32 context_left, u64 time, u64 previous) {
  PulvoWord word{0};
  word.switch_mark = PulvoWord::kContextSwitchMark;
  word.context_left = context_left;
  word.switch_time = static_cast<u32>(time);
  const u64 rest = time >> PulvoWord::kSwitchTimeBitCount;
  if (needs_sync_ || rest) [[unlikely]]
    return begin(word.word, rest, previous);
  append(word.word);
}

void PulvoRing::add_interrupt_mask_change(bool masked, u64 time, u64 previous) {
  PulvoWord word{0};
  word.mask_mark = masked ? PulvoWord::kInterruptsMaskedMark : PulvoWord::kInterruptsUnmaskedMark;
  word.mask_time = static_cast<u32>(time);
  begin(word.word, time >> PulvoWord::kMaskingTimeBitCount, previous);
}

void PulvoRing::add_data(std::span<const u8> bytes, u64 time, u64 previous) {
  bytes = bytes.first(std::min<std::size_t>(bytes.size(), PulvoWord::kMaxBytes));
  PulvoWord head{0};
  head.data_mark = PulvoWord::kDataMark;
  head.time_bits = std::bit_width(time);
  head.byte_count = static_cast<u32>(bytes.size());
  begin(head.word, time, previous);
  const auto add = [this](u32 first, u32 second, u32 third) {
    PulvoWord word{0};
    word.bytes = first | second << 8 | third << 16;
    append(word.word);
  };
  for (; bytes.size() >= 3; bytes = bytes.subspan(3)) add(bytes[0], bytes[1], bytes[2]);
  if (bytes.size() == 2) add(bytes[0], bytes[1], 0);
  if (bytes.size() == 1) add(bytes[0], 0, 0);
}

u32 PulvoRing::remove(std::span<u32> words) {
  const u32 taken = std::min<u32>(state_.count, words.size());
  for (u32 i = 0; i < taken; ++i) words[i] = (*this)[i];
  state_.count -= taken;
  if (taken) state_.oldest = (state_.oldest + taken) % state_.size;
  return taken;
}
