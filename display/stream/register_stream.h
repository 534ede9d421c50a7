// Writes and reads the registers of the display pipe. Each register is a type (common/fields.h) that contains the
// register's offset in the pipe. If the pipe has several equal blocks, a displacement selects one of them.
//
//   stream.write(LayerControl{...}, index * 0x8000);
#pragma once
#include <span>

#include "kernel/devices/window.h"

// A register that consists of two 16-bit numbers.
template <u32 at>
union HalfwordPairRegister {
  static constexpr u32 offset = at;
  constexpr HalfwordPairRegister(u32 high, u32 low) : word(high << 16 | (low & 0xFFFF)) {}
  HalfwordPairRegister() = default;
  u32 word = 0;
  Field32<16, 31> high;
  Field32<0, 15> low;
};

struct RepeatableCommand;

// Receives register writes and collects them, so that they can be written together with the rest of a frame.
class RegisterSink {
 public:
  virtual void write(u32 offset, std::span<const u32> values) = 0;

  // Everything that is written between these two calls becomes part of `command`, which belongs to the caller. The
  // command's memory is allocated once, for the given number of values and packets, and used again when the command is
  // replaced.
  virtual bool pinned_buf_start(RepeatableCommand& command, u32 values, u32 packets) = 0;
  virtual RepeatableCommand* pinned_buf_complete() = 0;

 protected:
  ~RegisterSink() = default;
};

// Observes all words that are written, whether directly or through a sink. No image has an observer.
class RegWriteObserver {
 public:
  virtual void on_register_written(u32 address, u32 value) = 0;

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
  // Writes registers immediately instead of with the next frame.
  void writeDirect(u32 offset, std::span<const u32> values);
  template <typename Register>
  void writeDirect(Register value, u32 displacement = 0) {
    writeWordDirect(Register::offset + displacement, value.word);
  }
  void writeWordDirect(u32 offset, u32 value) { writeDirect(offset, {&value, 1}); }
  // Writes a register that makes the hardware read memory. Earlier writes to this memory are completed first (see
  // `write_release` in kernel/devices/window.h).
  template <typename Register>
  void write_release(Register value, u32 displacement = 0) {
    memory_barrier();
    writeDirect(value, displacement);
  }
  // Reads consecutive registers, one for each element. Registers are read at the place where write() stores them.
  void read(u32 offset, std::span<u32> values) const { load_words(base() + offset, values); }
  template <typename Register>
  Register read(u32 displacement = 0) const {
    return load<Register>(base() + displacement);
  }
  // Reads registers at the place where writeDirect() stores them.
  void readDirect(u32 offset, std::span<u32> values) const {
    load_words(kImmediateWriteOffset + offset, values);
  }
  template <typename Register>
  Register readDirect() const {
    return load<Register>(kImmediateWriteOffset);
  }

  // Reads a register at its own offset, wherever write() stores values.
  u32 readWordAt(u32 offset) const {
    u32 value;
    load_words(offset, {&value, 1});
    return value;
  }

  // If `sink` is null, all registers are written immediately.
  void attachBackEnd(RegisterSink* sink) { register_sink_ = sink; }
  RegisterSink* register_sink() const { return register_sink_; }

  // Whether the pipe has power. Without it, reads return zeros and writes are ignored.
  bool has_power = true;

  // Offset at which all registers are accessible a second time. Values that are written there take effect immediately
  // instead of with the next frame.
  static constexpr u32 kImmediateWriteOffset = 0x20'0000;
  u32 write_base = 0;
  bool writes_at_once = false;  // set while all writes must take effect immediately, because no frame follows
  RegWriteObserver* observer = nullptr;
  u32 written_registers = 0;  // total number of registers written
  const RegisterWindow& window() const { return window_; }

 private:
  // The interrupt registers are accessible even without power, because they wake this core.
  static constexpr u64 kInterruptStatus = 0x4'5828, kInterruptEnable = 0x4'582C;
  bool is_reachable(u64 offset) const {
    return has_power || offset % kImmediateWriteOffset == kInterruptStatus ||
           offset % kImmediateWriteOffset == kInterruptEnable;
  }

  u32 base() const { return writes_at_once ? kImmediateWriteOffset : write_base; }

  // Checks the range of a write, counts the registers and notifies the observer.
  void count_write(u64 start, std::span<const u32> values);
  [[gnu::cold]] void notify_observer(u64 start, std::span<const u32> values);
  void store_words(u64 start, std::span<const u32> values);
  void load_words(u64 start, std::span<u32> values) const;
  template <typename Register>
  Register load(u32 displacement) const {
    if (!is_reachable(Register::offset)) return {};
    return ::read<Register>(window_, displacement);
  }

  RegisterWindow window_;
  RegisterSink* register_sink_ = nullptr;
};
