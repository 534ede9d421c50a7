// Reads the FIFO of an inertial sensor. The chip signals when the watermark is reached, and a frame with exactly that
// number of entries is read. A new watermark takes effect after all frames with the old watermark have been processed.
//
// The chip can hold only a few entries. If all clients accept a longer latency, several frames are stored in memory
// while the core sleeps.
#pragma once
#include <algorithm>
#include <array>

#include "hub/buses/periodic_interrupt.h"
#include "hub/sensors/inertial/pending_call.h"

class FifoReader {
 public:
  static constexpr u32 kMaxEntries = 32;  // maximum for any chip
  struct Layout {
    u32 number;       // register number of the FIFO
    u32 entry_size;   // in bytes
    u32 max_entries;  // maximum number of entries in a frame
    u32 frames;       // number of frames that fit into the sequencer's buffer
  };
  constexpr explicit FifoReader(const Layout& layout) : layout_(layout) {}

  // `program` and `results` are the sequencer's buffers.
  template <auto drain, auto restart, typename Driver>
  void attach(Driver* driver, RunLoop& run_loop, HMXRegisterPort& port, std::span<std::byte> program,
              std::span<std::byte> results) {
    interrupt_.init<drain, restart>(driver);
    interrupt_.attach(run_loop, port);
    port.setBuffers(HMXRegisterPort::kStreamChannel, program, results);
  }

  void arm();
  void disarm();
  bool pop_frame(u64& time);
  IoStatus read_registers(HMXRegisterPort& port, u32 number, std::span<std::byte> out) {
    return interrupt_.read_registers(port, number, out);
  }
  bool has_woken_core() const { return interrupt_.has_woken_core(); }
  Bytes entry(u32 index) const {
    return std::span(frame_).subspan(index * layout_.entry_size, layout_.entry_size);
  }

  // Requests a new watermark, which is limited to the size of a frame. apply_pending_watermark() returns whether a new
  // one has taken effect.
  void request_watermark(u32 entries);
  // Returns whether a frame has arrived since the new watermark was requested. The chip's FIFO is then empty, because
  // the driver is called after each frame while a new watermark is pending.
  bool has_frame_since_request() const { return last_frame_ >= requested_; }
  bool apply_pending_watermark() { return HMX_pending_call_run(new_watermark_); }
  u32 watermark() const { return watermark_; }

  // Sets how many entries are collected before the driver is called. Only whole frames are collected, and at least one.
  // Returns whether the number of whole frames in `entries` has changed since the last call.
  bool set_entries_per_wakeup(u32 entries);
  // Sets the interval between two entries in microseconds. Returns whether it has changed.
  bool set_entry_interval(u32 interval);
  u32 entries_per_wakeup() const { return frames_per_wakeup() * watermark_; }

 private:
  // Returns how many frames are collected. They use at most half of the buffer; the rest is for frames that arrive
  // while the core is busy.
  u32 frames_per_wakeup() const { return std::clamp(wanted_ / watermark_, 1u, layout_.frames / 2); }
  void update();
  u32 frame_size() const { return watermark_ * layout_.entry_size; }

  const Layout layout_;
  IOPeriodicIntr interrupt_;
  HMXSequenceItem sequence_[2]{};
  u32 watermark_ = 1;
  u32 wanted_ = 0;  // requested number of entries
  u32 interval_ = 0;
  u64 last_frame_ = 0, requested_ = 0;  // times of the last frame and of the request for a new watermark
  HMXPendingCall new_watermark_{
      [](void* reader, u32 entries) { static_cast<FifoReader*>(reader)->watermark_ = entries; }, this};
  std::array<std::byte, 640> frame_{};
};
