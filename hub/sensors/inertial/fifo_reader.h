// The FIFO of an inertial chip. The chip says when as many entries wait as its watermark tells, and a frame of just so many
// arrives. A new watermark takes effect once the frames of the old one have been taken.
//
// The chip has room for a few entries only. If everybody can wait longer, whole frames wait in memory while the core sleeps.
#pragma once
#include <algorithm>
#include <array>

#include "hub/buses/periodic_interrupt.h"
#include "hub/sensors/inertial/pending_call.h"

class FifoReader {
 public:
  static constexpr u32 kMostEntries = 32;  // in a frame of any chip
  struct Layout {
    u32 number;        // of the register where it is read
    u32 entry_size;    // bytes
    u32 most_entries;  // in a frame
    u32 frames;        // for which the sequencer's buffer has room
  };
  constexpr explicit FifoReader(const Layout& layout) : layout_(layout) {}

  // The buffers are the sequencer's.
  template <auto drain, auto restart, typename Driver>
  void attach(Driver* driver, RunLoop& run_loop, HMXRegisterPort& port, std::span<std::byte> program,
              std::span<std::byte> results) {
    interrupt_.init<drain, restart>(driver);
    interrupt_.attach(run_loop, port);
    port.setBuffers(HMXRegisterPort::kStream, program, results);
  }

  void arm();
  void disarm();
  bool fetch(u64& time) { return interrupt_.fetch(std::span(frame_).first(frame_size()), time); }
  bool has_woken_core() const { return interrupt_.has_woken_core(); }
  bool is_early() const { return interrupt_.is_early(); }
  Bytes entry(u32 index) const {
    return std::span(frame_).subspan(index * layout_.entry_size, layout_.entry_size);
  }

  // At most what fits a frame. `take_watermark`: whether there is a new one now.
  void request_watermark(u32 entries);
  bool take_watermark() { return HMX_pending_call_run(new_watermark_); }
  u32 watermark() const { return watermark_; }

  // The driver is called for so many entries at once, if they are more than a frame. Whether that changes anything.
  bool collect(u32 entries);
  void expect(u32 interval);  // an entry so often, microseconds
  u32 collected() const { return frames_at_once() * watermark_; }

 private:
  // At most half of what there is room for: the rest is for what comes while the core is busy.
  u32 frames_at_once() const { return std::clamp(wanted_ / watermark_, 1u, layout_.frames / 2); }
  void update();
  u32 frame_size() const { return watermark_ * layout_.entry_size; }

  const Layout layout_;
  IOPeriodicIntr interrupt_;
  HMXSequenceItem sequence_[2]{};
  u32 watermark_ = 1;
  u32 wanted_ = 0;  // entries at once
  u32 interval_ = 0;
  HMXPendingCall new_watermark_{
      [](void* reader, u32 entries) { static_cast<FifoReader*>(reader)->watermark_ = entries; }, this};
  std::array<std::byte, 640> frame_{};
};
