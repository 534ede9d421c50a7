// The trace's ring of words, which overwrites the oldest ones.
#pragma once
#include <span>

#include "kernel/protocol/pulvo_words.h"

// Position of the ring in memory, also for tools that read the image's memory.
struct PulvoRingState {
  u32* buffer = nullptr;
  u32 size = 0, oldest = 0, count = 0;  // in words
};

class PulvoRing {
  PulvoRingState state_;  // must be the first member

 public:
  void start(u32* buffer, u32 words);
  bool is_on() const { return state_.size != 0; }

  // Adds a record of a switch from `context_left` to another context. The ring must be on. `previous` is the absolute
  // time of the previous switch, and `time` the number of ticks since then.
  void add_context_switch(u32 context_left, u64 time, u64 previous);
  void add_interrupt_mask_change(bool masked, u64 time, u64 previous);
  void add_data(std::span<const u8> bytes, u64 time, u64 previous);

  u32 remove(std::span<u32> words);  // removes the oldest words and returns their number

  bool is_full() const { return state_.count == state_.size; }
  u32 count() const { return state_.count; }
  u32 operator[](u32 index) const {
    return state_.buffer[(state_.oldest + index) % state_.size];
  }  // index 0 is the oldest word

  // Number of words after which the listener is notified.
  u32 flush_threshold = 0;
  bool flush_pending = false;
  void (*wrapped)(const u32* buffer, u32 words) = nullptr;

 private:
  void append(u32 word);
  void append_continuation_words(u64 value);  // adds as many continuation words as needed
  // Writes the first word of an entry, and the `rest` of its time in continuation words.
  void begin(u32 word, u64 rest, u64 previous);
  void append_sync_word(u64 previous);
  void handle_wrap();

  u32 write_ = 0;
  bool needs_sync_ = true;  // the next entry needs an absolute time for the reader
};
