#include "kernel/trace/pulvo_ring.h"

void PulvoRing::start(u32* buffer, u32 words) {
  buffer_ = buffer;
  words_ = words;
  read_ = write_ = count_ = 0;
  needs_sync_ = true;
  wrapped = nullptr;
}

void PulvoRing::append(u32 word) {
  if (!words_) return;
  if (count_ == words_)
    read_ = read_ + 1 == words_ ? 0 : read_ + 1;
  else
    ++count_;
  buffer_[write_] = word;
  if (flush_threshold && count_ % flush_threshold == 0) flush_pending = true;
  if (++write_ < words_) return;
  write_ = 0;
  needs_sync_ = true;
  if (wrapped) wrapped(buffer_, words_);
}

void PulvoRing::append_varint(u64 value) {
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
  append_varint(previous >> PulvoWord::kSyncTimeBits);
  needs_sync_ = false;
}

void PulvoRing::switched(u32 context_left, u64 time, u64 previous) {
  sync_if_needed(previous);
  PulvoWord word{0};
  word.switch_mark = PulvoWord::kSwitch;
  word.context_left = context_left;
  word.switch_time = static_cast<u32>(time);
  append(word.word);
  append_varint(time >> PulvoWord::kSwitchTimeBits);
}

void PulvoRing::masked(bool masked, u64 time, u64 previous) {
  sync_if_needed(previous);
  PulvoWord word{0};
  word.mask_mark = masked ? PulvoWord::kMasked : PulvoWord::kUnmasked;
  word.mask_time = static_cast<u32>(time);
  append(word.word);
  append_varint(time >> PulvoWord::kMaskTimeBits);
}
