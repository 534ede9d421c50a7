#include "hub/audio/drivers/krov/data_paths.h"

#include <array>

#include "hub/audio/drivers/krov/processor.h"
#include "hub/audio/drivers/switches.h"

namespace {
using enum AudioWindow;

struct Path {
  u32 number;
  bool receives;
  u32 sample_code, threshold;  // of the FIFO
  u32 words;                   // that the DMA moves at once
  u32 port;
};
constexpr Path kPaths[] = {
    {.number = 2, .sample_code = 2, .words = 1, .port = 99},
    {.number = 0, .receives = true, .sample_code = 2, .words = 8, .port = 97},
    {.number = 3, .sample_code = 1, .threshold = 16, .words = 2, .port = 96},
    {.number = 1, .sample_code = 2, .words = 1, .port = 100},
};
constexpr u32 kHapticControlPort = 98;

constexpr u32 port_register(u32 port) { return 0xF0'1000 + 8 * port; }
constexpr u32 status_register(const Path& path) { return 0x238 + 4 * path.number; }
constexpr u32 underflow(const Path& path) { return path.receives ? 1 << 2 : 1 << 3; }

// Behind the FIFO's settings it is emptied; then come the DMA's interrupt, the DMA, and the firmware's bit.
constexpr std::array<RegisterSwitch, 5> switches_of(const Path& path) {
  const u32 fifo = 0x4000 * path.number, shift = path.receives ? 8 : 0, dma_shift = path.receives ? 0 : 16;
  const u32 reset = path.receives ? 2 : 1, dma = (path.words - 1) | 1 << 6;
  return {{
      {krov_fifos, fifo, 0x8000'0000 | 0x7F << shift, (path.threshold | path.sample_code << 5) << shift, 0, 0,
       true},
      {krov_fifos, fifo + 4, reset, reset, reset, reset},
      {krov_wrapper, 0x26C + 4 * path.number, underflow(path), underflow(path)},
      {krov_wrapper, 0x348 + 4 * path.number, 0x7Fu << dma_shift, dma << dma_shift},
      {krov_memory, port_register(path.port), 1, 1},
  }};
}

constexpr auto kSwitches = [] {
  std::array<std::array<RegisterSwitch, 5>, std::size(kPaths)> all{};
  for (u32 i = 0; i < std::size(kPaths); ++i) all[i] = switches_of(kPaths[i]);
  return all;
}();

template <typename Switches>
IoStatus enable_powered(const Switches& switches, bool on) {
  if (on)
    if (const IoStatus status = krov::enable_power(true); status != IoStatus::ok) return status;
  const IoStatus status = enable(switches, on);
  const bool is_on = on == (status == IoStatus::ok);
  if (!is_on) ignore(krov::enable_power(false));
  return status;
}

// Written ones clear.
void clear_events(const Path& path) { change_bits(krov_wrapper, status_register(path), ~0u, ~0u); }

// What is left in the processor's own buffer.
void flush(const Path& path) {
  change_bits(krov_memory, 0xF0'0A00 + 8 * (path.number + (path.receives ? 12 : 0)), ~0u, 0);
}
}  // namespace

IoStatus enable(KrovPath which, bool on) {
  const Path& path = kPaths[static_cast<u8>(which)];
  const IoStatus status = enable_powered(kSwitches[static_cast<u8>(which)], on);
  if (status != IoStatus::ok) return status;
  if (on)
    clear_events(path);
  else
    flush(path);
  return IoStatus::ok;
}

bool has_run_dry(KrovPath which) {
  const Path& path = kPaths[static_cast<u8>(which)];
  const bool is_dry = read_word(krov_wrapper, status_register(path)) & underflow(path);
  if (is_dry) clear_events(path);
  return is_dry;
}

IoStatus enable_haptic_control(bool on) {
  constexpr RegisterSwitch kSwitch[] = {{krov_memory, port_register(kHapticControlPort), 1, 1}};
  return enable_powered(kSwitch, on);
}
