// The one way to the display pipe's registers, which are addressed by their offset in the pipe. Each register is a type
// (common/fields.h); where blocks come in rows, a displacement leads to the others.
//
//   stream.write(LayerControl{...}, index * 0x8000);
#pragma once
#include <span>

#include "kernel/devices/window.h"

// A register of two figures.
template <u32 at>
union PairRegister {
  static constexpr u32 offset = at;
  constexpr PairRegister(u32 high, u32 low) : word(high << 16 | (low & 0xFFFF)) {}
  PairRegister() = default;
  u32 word = 0;
  Field32<16, 31> high;
  Field32<0, 15> low;
};

struct PinnedCommand;

// Takes what is written in the hardware's place, to write it together with the rest of a frame.
class RegisterSink {
 public:
  virtual void write(u32 offset, std::span<const u32> values) = 0;

  // What is written between the two becomes a command that its owner keeps. Its room is made once, for so many values in so
  // many packets, and used again by the next command.
  virtual bool pinned_buf_start(PinnedCommand& command, u32 values, u32 packets) = 0;
  virtual PinnedCommand* pinned_buf_complete() = 0;

 protected:
  ~RegisterSink() = default;
};

// Sees each word on its way to a register, whoever writes it in the end.
class RegWriteObserver {
 public:
  virtual void observe(u32 address, u32 value) = 0;

 protected:
  ~RegWriteObserver() = default;
};

class VelkoRegisterStream {
 public:
  void init(const RegisterWindow& window) { window_ = window; }

  void write(u32 offset, std::span<const u32> values);
  template <typename Register>
  void write(Register value, u32 displacement = 0) {
    writeWord(Register::offset + displacement, value.word);
  }
  void writeWord(u32 offset, u32 value) { write(offset, {&value, 1}); }
  // At once, and not with the next frame.
  void writeDirect(u32 offset, std::span<const u32> values);
  template <typename Register>
  void writeDirect(Register value, u32 displacement = 0) {
    writeWordDirect(Register::offset + displacement, value.word);
  }
  void writeWordDirect(u32 offset, u32 value) { writeDirect(offset, {&value, 1}); }
  // The same, and somebody reads memory from then on: see hand_over in kernel/devices/window.h.
  template <typename Register>
  void hand_over(Register value, u32 displacement = 0) {
    order_memory();
    writeDirect(value, displacement);
  }
  void read(u32 offset, std::span<u32> values) const;  // the same number of registers
  template <typename Register>
  Register read(u32 displacement = 0) const {
    if (!is_reachable(Register::offset)) return {};
    return ::read<Register>(window_, displacement);
  }

  void attachBackEnd(RegisterSink* sink) { back_end_ = sink; }  // null: everything is written at once
  RegisterSink* back_end() const { return back_end_; }

  // Whoever asks the pipe for something while it is off reads zeros, and what he writes is lost.
  bool has_power = true;

  // The same registers a second time; what is written there counts at once and not with the next frame.
  static constexpr u32 kImmediate = 0x20'0000;
  u32 write_base = 0;
  bool writes_at_once = false;  // all of it, as no frame follows
  RegWriteObserver* observer = nullptr;
  u32 written_registers = 0;  // so far
  const RegisterWindow& window() const { return window_; }

 private:
  // What wakes this core up always has power.
  static constexpr u64 kInterruptStatus = 0x4'5828, kInterruptEnable = 0x4'582C;
  bool is_reachable(u64 offset) const {
    return has_power || offset % kImmediate == kInterruptStatus || offset % kImmediate == kInterruptEnable;
  }

  void note(u64 start, std::span<const u32> values);
  [[gnu::cold]] void show(u64 start, std::span<const u32> values);  // to the observer
  void store(u64 start, std::span<const u32> values);

  RegisterWindow window_;
  RegisterSink* back_end_ = nullptr;
};
