// The register windows of the audio blocks, which the image places.
#pragma once
#include "common/io_status.h"
#include "kernel/devices/window.h"

enum class AudioWindow : u8 {
  power_manager,
  control,
  microphone,
  decimator,
  serial_audio,  // the port to the amplifier
  krov_memory,   // of the audio processor, as all of these
  krov_wrapper,
  krov_fifos,
  krov_serial,
};
extern RegisterWindow audio_windows[9];
extern const u32 krov_line;  // the interrupt line of the audio processor's DMA
inline const RegisterWindow& window_of(AudioWindow which) { return audio_windows[static_cast<u8>(which)]; }

IoStatus map_audio_windows();

// For blocks that are rows of a table; registers with a life of their own have types.
u32 read_word(AudioWindow window, u32 offset);
void write_word(AudioWindow window, u32 offset, u32 word);
void change_bits(AudioWindow window, u32 offset, u32 mask, u32 bits);
// Briefly: the hardware is quick. Who waited in vain is logged.
IoStatus wait_for_bits(AudioWindow window, u32 offset, u32 mask, u32 bits,
                       const char* function = __builtin_FUNCTION(), int line = __builtin_LINE());
