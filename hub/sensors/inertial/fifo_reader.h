// The FIFO of an inertial chip. The chip says when as many entries wait as its watermark tells, and a frame of just so many
// arrives. A new watermark takes effect once the frames of the old one have been taken.
#pragma once
#include <array>

#include "hub/buses/periodic_interrupt.h"

class FifoReader {
 public:
  struct Layout {
    u32 number;        // of the register where it is read
    u32 entry_size;    // bytes
    u32 most_entries;  // in a frame
  };
  constexpr explicit FifoReader(const Layout& layout) : layout_(layout) {}

  // The buffers are the sequencer's.
  template <auto drain, typename Driver>
  void attach(Driver* driver, RunLoop& run_loop, HMXRegisterPort& port, std::span<std::byte> program,
              std::span<std::byte> results) {
    interrupt_.init<drain>(driver);
    interrupt_.attach(run_loop, port);
    port.setBuffers(HMXRegisterPort::kStream, program, results);
  }

  void arm();
  void disarm() { interrupt_.disarm(); }
  bool fetch(u64& time) { return interrupt_.fetch(std::span(frame_).first(frame_size()), time); }
  Bytes entry(u32 index) const {
    return std::span(frame_).subspan(index * layout_.entry_size, layout_.entry_size);
  }

  // At most what fits a frame. `takeWatermark`: whether there is a new one now.
  void requestWatermark(u32 entries);
  bool takeWatermark();
  u32 watermark() const { return watermark_; }

 private:
  u32 frame_size() const { return watermark_ * layout_.entry_size; }

  const Layout layout_;
  IOPeriodicIntr interrupt_;
  HMXSequenceItem sequence_[2]{};
  u32 watermark_ = 1;
  u32 pending_ = 0;  // 0: none
  std::array<std::byte, 640> frame_{};
};
