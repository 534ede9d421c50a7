// Receives the frames of a front-end chip. The sequencer fetches each frame when the chip signals it, and the interrupt
// handler puts it into a queue for the chip's thread. If the thread is too slow, no frames are fetched until it has
// caught up.
#pragma once
#include "common/saturating.h"
#include "kernel/drivers/scm/sequencer.h"
#include "kernel/threads/queue.h"
#include "sense/platform/chip_channel.h"

constexpr u32 kTimeSyncLostFlag = 1u << 31;  // flag in a frame's time; times never reach it

// The format in which the sequencer stores a frame. It transfers the frame in `units` of two 16-bit words.
template <u32 units>
struct ChipFrame {
  static constexpr u32 kWordPairCount = units, kWordCount = 2 * units;
  u32 time[2];  // value of the chip's counter, the higher half first
  u16 words[kWordCount];

  u64 ticks() const { return u64{time[0] & ~kTimeSyncLostFlag} << 32 | time[1]; }
  bool has_lost_time_sync() const { return time[0] & kTimeSyncLostFlag; }
};

// The buffer into which the sequencer writes a frame. It shares no cache line with other data, because writing that
// data back would overwrite the arriving frame.
template <typename Frame>
struct alignas(64) FrontEndFrameBuffer {
  u32 words[sizeof(Frame) / sizeof(u32)];
};

class FrameChannel {
 public:
  struct Settings {
    ChipChannel channel;
    const char* name;
    bool stops_when_full = true;  // otherwise frames are dropped
    // Called when a frame arrives. If it returns true, the frame gets kTimeSyncLostFlag.
    bool (*is_time_sync_lost)() = nullptr;
  };

  // `ring` has space for one frame; `commands` fetch it.
  constexpr FrameChannel(Sequencer& sequencer, u32 channel, std::span<u16> commands, std::span<u32> ring,
                         SaturatingCounter& overflows, const Settings& settings)
      : sequencer_(sequencer),
        channel_(channel),
        commands_(commands),
        ring_(ring),
        overflows_(overflows),
        settings_(settings) {}

  bool start(u32 max_queued_frames);
  bool enable(bool on) { return _ksq_scm_enable_channel(&sequencer_, channel_, on) == KSQ_ST_OK; }

  bool fetch() {  // fetches a frame that the chip has signalled while the channel was disabled
    return _ksq_scm_run(&sequencer_, channel_) == KSQ_ST_OK;
  }
  bool wait(_ksq_semaphore& request);  // waits for a frame or a request; returns true for a request
  bool pop(void* frame) { return KSQ_queue_try_remove(&frames_, frame) == KSQ_ST_OK; }
  void drain();
  bool has_valid_checksums(
      std::span<const u16> frame) const;  // checks the checksums of the commands and of the frame
  bool has_overflowed() const { return has_overflowed_; }
  void recover();
  u32 max_queued_frames() const { return max_queued_frames_; }
  void reset_max_queued_frames() { max_queued_frames_ = 0; }

 private:
  static void on_transfer_done(Sequencer*, u32, void* self) {
    static_cast<FrameChannel*>(self)->on_frame_fetched();
  }
  void on_frame_fetched();

  Sequencer& sequencer_;
  const u32 channel_;
  const std::span<u16> commands_;
  const std::span<u32> ring_;
  SaturatingCounter& overflows_;
  const Settings settings_;
  u16 checksum_ = 0;  // checksum of the commands
  _ksq_queue frames_ = {};
  volatile bool has_overflowed_ = false;
  volatile u32 max_queued_frames_ = 0;
};
