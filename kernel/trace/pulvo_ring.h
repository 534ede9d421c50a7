// The trace stream: a ring of words that forgets its oldest ones.
#pragma once
#include <span>

#include "kernel/protocol/pulvo_words.h"

// Where it lies, also for whoever looks at the image from outside.
struct PulvoRingPlace {
  u32* buffer = nullptr;
  u32 size = 0, oldest = 0, count = 0;  // words
};

class PulvoRing {
  PulvoRingPlace place_;  // first

 public:
  void start(u32* buffer, u32 words);
  bool is_on() const { return place_.size != 0; }

  // Of a ring that is on. Times are ticks since the previous switch; `previous` is when that was.
  void switched(u32 context_left, u64 time, u64 previous);
  void masked(bool masked, u64 time, u64 previous);
  void data(std::span<const u8> bytes, u64 time, u64 previous);

  u32 take(std::span<u32> words);  // the oldest ones; how many there were

  bool is_full() const { return place_.count == place_.size; }
  u32 count() const { return place_.count; }
  u32 operator[](u32 index) const {
    return place_.buffer[(place_.oldest + index) % place_.size];
  }  // 0: the oldest

  // After so many words somebody is to be told.
  u32 flush_threshold = 0;
  bool flush_pending = false;
  void (*wrapped)(const u32* buffer, u32 words) = nullptr;

 private:
  void append(u32 word);
  void append_rest(u64 value);                   // in as many continuation words as it takes
  void begin(u32 word, u64 rest, u64 previous);  // an entry, whose time goes on behind its first word
  void sync(u64 previous);
  void has_wrapped();

  u32 write_ = 0;
  bool needs_sync_ = true;  // a reader cannot know the time of what follows
};
