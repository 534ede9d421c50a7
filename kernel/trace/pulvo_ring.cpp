#include "kernel/trace/pulvo_ring.h"

#include <algorithm>
#include <bit>

void PulvoRing::start(u32* buffer, u32 words) {
  place_.buffer = buffer;
  place_.size = words;
  place_.oldest = write_ = place_.count = 0;
  needs_sync_ = true;
  wrapped = nullptr;
}

void PulvoRing::append(u32 word) {
  if (!place_.size) return;
  if (place_.count == place_.size)
    place_.oldest = place_.oldest + 1 == place_.size ? 0 : place_.oldest + 1;
  else
    ++place_.count;
  place_.buffer[write_] = word;
  if (flush_threshold && place_.count % flush_threshold == 0) flush_pending = true;
  if (++write_ < place_.size) return;
  write_ = 0;
  needs_sync_ = true;
  if (wrapped) wrapped(place_.buffer, place_.size);
}

void PulvoRing::append_rest(u64 value) {
  for (; value; value >>= PulvoWord::kContinuationBits) {
    PulvoWord word{0};
    word.continuation = static_cast<u32>(value);
    append(word.word);
  }
}

void PulvoRing::sync_if_needed(u64 previous) {
  if (!needs_sync_) return;
  PulvoWord word{0};
  word.sync_mark = PulvoWord::kSync;
  word.sync_time = static_cast<u32>(previous);
  append(word.word);
  append_rest(previous >> PulvoWord::kSyncTimeBits);
  needs_sync_ = false;
}

void PulvoRing::switched(u32 context_left, u64 time, u64 previous) {
  sync_if_needed(previous);
  PulvoWord word{0};
  word.switch_mark = PulvoWord::kSwitch;
  word.context_left = context_left;
  word.switch_time = static_cast<u32>(time);
  append(word.word);
  append_rest(time >> PulvoWord::kSwitchTimeBits);
}

void PulvoRing::masked(bool masked, u64 time, u64 previous) {
  sync_if_needed(previous);
  PulvoWord word{0};
  word.mask_mark = masked ? PulvoWord::kMasked : PulvoWord::kUnmasked;
  word.mask_time = static_cast<u32>(time);
  append(word.word);
  append_rest(time >> PulvoWord::kMaskTimeBits);
}

void PulvoRing::data(std::span<const u8> bytes, u64 time, u64 previous) {
  sync_if_needed(previous);
  bytes = bytes.first(std::min<std::size_t>(bytes.size(), PulvoWord::kMostBytes));
  PulvoWord head{0};
  head.data_mark = PulvoWord::kData;
  head.time_bits = std::bit_width(time);
  head.byte_count = static_cast<u32>(bytes.size());
  append(head.word);
  append_rest(time);
  for (; !bytes.empty(); bytes = bytes.subspan(std::min<std::size_t>(bytes.size(), 3))) {
    u32 three = 0;
    for (std::size_t i = 0; i < 3 && i < bytes.size(); ++i) three |= u32{bytes[i]} << 8 * i;
    PulvoWord word{0};
    word.bytes = three;
    append(word.word);
  }
}

u32 PulvoRing::take(std::span<u32> words) {
  const u32 taken = std::min<u32>(place_.count, words.size());
  for (u32 i = 0; i < taken; ++i) words[i] = (*this)[i];
  place_.count -= taken;
  if (taken) place_.oldest = (place_.oldest + taken) % place_.size;
  return taken;
}
