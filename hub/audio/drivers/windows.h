// Register windows of the audio blocks, and accessors for a block's part of a window. Each image defines the addresses
// of the windows.
#pragma once
#include <span>

#include "common/io_status.h"
#include "kernel/devices/window.h"

enum class AudioRegisterWindow : u8 {
  power_manager,
  control,
  microphone,
  decimator,
  serial_audio,  // the ports to the amplifier
  serial_fifos,
  krov_memory,  // this and the following windows belong to the audio processor
  krov_wrapper,
  krov_fifos,
  krov_serial,
};
extern RegisterWindow audio_register_windows[10];
extern const u32 krov_line;  // interrupt line of the audio processor's DMA
inline const RegisterWindow& window_of(AudioRegisterWindow window) {
  return audio_register_windows[static_cast<u8>(window)];
}

IoStatus map_audio_register_windows();

u32 read_word(AudioRegisterWindow window, u32 offset);
void write_word(AudioRegisterWindow window, u32 offset, u32 word);
// Waits only for a short time, because the hardware is fast. A time-out is logged.
IoStatus wait_for_bits(AudioRegisterWindow window, u32 offset, u32 mask, u32 bits, const char* function,
                       int line);

class SoCBusHandler {
 public:
  constexpr explicit SoCBusHandler(AudioRegisterWindow window, u32 start = 0)
      : window_(window), start_(start) {}

  u32 readReg(u32 offset) const { return read_word(window_, start_ + offset); }
  void writeReg(u32 offset, u32 word) const { write_word(window_, start_ + offset, word); }
  void changeRegBits(u32 offset, u32 mask, u32 bits) const {
    writeReg(offset, (readReg(offset) & ~mask) | bits);
  }
  IoStatus pollForValue(u32 offset, u32 mask, u32 bits, const char* function = __builtin_FUNCTION(),
                        int line = __builtin_LINE()) const {
    return wait_for_bits(window_, start_ + offset, mask, bits, function, line);
  }

  // These functions access registers that are defined as unions with named fields.
  template <typename Register>
  Register read() const {
    return {readReg(Register::offset)};
  }
  template <typename Register>
  void write(const Register& value) const {
    writeReg(Register::offset, value.word);
  }
  template <typename Register, typename Change>
  void modify(Change change) const {
    Register value = read<Register>();
    change(value);
    write(value);
  }

  // Writes consecutive registers.
  void writeBuf(u32 offset, std::span<const u32> words) const {
    for (const u32 word : words) {
      writeReg(offset, word);
      offset += sizeof word;
    }
  }
  void zeroRegs(u32 offset, u32 count) const {
    for (u32 i = 0; i < count; ++i) writeReg(offset + 4 * i, 0);
  }
  // Empties a register that has a queue behind it, by reading it.
  void drainReg(u32 offset) const {
    constexpr int kDepth = 64;
    for (int i = 0; i < kDepth; ++i) readReg(offset);
  }

 private:
  AudioRegisterWindow window_;
  u32 start_;
};
