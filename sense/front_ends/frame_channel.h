// The frames of a front-end chip. The sequencer fetches one whenever the chip has it, and the interrupt handler puts it
// into a queue for the chip's thread. If that is too slow, no more frames come until it has recovered.
#pragma once
#include "common/saturating.h"
#include "kernel/drivers/scm/sequencer.h"
#include "kernel/threads/queue.h"
#include "sense/platform/chip_channel.h"

constexpr u32 kFrameMark = 1u << 31;  // no time is that late

// As the sequencer leaves it. In each unit, two words go out and two come in.
template <u32 units>
struct ChipFrame {
  static constexpr u32 kUnits = units, kWords = 2 * units;
  u32 time[2];  // of the chip's counter, the higher half first
  u16 words[kWords];

  u64 ticks() const { return u64{time[0] & ~kFrameMark} << 32 | time[1]; }
  bool is_marked() const { return time[0] & kFrameMark; }
};

// What is written beside a frame that arrives would undo its end, so nothing else lies in its last cache line.
template <typename Frame>
struct alignas(64) FrameRing {
  u32 words[sizeof(Frame) / sizeof(u32)];
};

class FrameChannel {
 public:
  struct Settings {
    ChipChannel channel;
    const char* name;
    bool stops_when_full = true;  // otherwise frames are left out
    bool (*marks)() = nullptr;    // asked when a frame comes
  };

  // `ring` has room for one frame, `commands` fetch it.
  constexpr FrameChannel(Sequencer& sequencer, u32 channel, std::span<u16> commands, std::span<u32> ring,
                         Saturating& overflows, const Settings& settings)
      : sequencer_(sequencer),
        channel_(channel),
        commands_(commands),
        ring_(ring),
        overflows_(overflows),
        settings_(settings) {}

  bool start(u32 most_queued);
  bool enable(bool on) { return _ksq_scm_enable_channel(&sequencer_, channel_, on) == KSQ_ST_OK; }

  bool wait(_ksq_semaphore& request);  // for a frame, or something else to be done: then true
  bool take(void* frame) { return KSQ_queue_try_remove(&frames_, frame) == KSQ_ST_OK; }
  void await(void* frame) { ignore(KSQ_queue_remove(&frames_, frame)); }
  void drain();
  bool is_sound(std::span<const u16> frame) const;  // the chip has understood us, and we it
  bool has_overflown() const { return has_overflown_; }
  void recover();
  u32 most_queued() const { return most_queued_; }
  void forget_most_queued() { most_queued_ = 0; }

 private:
  static void done(Sequencer*, u32, void* self) { static_cast<FrameChannel*>(self)->fetched(); }
  void fetched();

  Sequencer& sequencer_;
  const u32 channel_;
  const std::span<u16> commands_;
  const std::span<u32> ring_;
  Saturating& overflows_;
  const Settings settings_;
  u16 checksum_ = 0;  // of the commands
  _ksq_queue frames_ = {};
  volatile bool has_overflown_ = false;
  volatile u32 most_queued_ = 0;
};
