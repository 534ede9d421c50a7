#include "hub/audio/drivers/krov/data_paths.h"

#include "hub/audio/drivers/krov/dma_port.h"
#include "hub/audio/drivers/krov/processor.h"
#include "hub/audio/drivers/mca/fifo.h"
#include "hub/audio/drivers/use_count.h"
#include "hub/audio/drivers/windows.h"
#include "hub/audio/failure.h"

namespace {
using enum AudioWindow;

struct Path {
  u32 number;
  bool receives;
  mca::FifoConfiguration fifo;
  u32 words;  // that the DMA moves at once
  u32 port;
};
constexpr Path kPaths[] = {
    {.number = 2, .fifo = {.sample_bytes = 4}, .words = 1, .port = 99},
    {.number = 0, .receives = true, .fifo = {.sample_bytes = 4}, .words = 8, .port = 97},
    {.number = 3, .fifo = {.sample_bytes = 2, .shift = 16}, .words = 2, .port = 96},
    {.number = 1, .fifo = {.sample_bytes = 4}, .words = 1, .port = 100},
};
constexpr u32 kHapticControlPort = 98;

constexpr u32 port_register(u32 port) { return 0xF0'1000 + 8 * port; }

u32 fifo_of(const Path& path) { return mca::kPortFifos + path.number; }

// By a bit the firmware knows that it is wanted.
IoStatus tell_firmware(u32 port, bool on) {
  change_bits(krov_memory, port_register(port), 1, on);
  return IoStatus::ok;
}

IoStatus start(const Path& path) {
  IoStatus status = mca::configure(fifo_of(path), !path.receives, path.fifo);
  if (status == IoStatus::ok) status = mca::reset(fifo_of(path), !path.receives);
  if (status != IoStatus::ok) return status;
  krov::DmaPort& dma = krov::dma_port(path.number, path.receives);
  status = dma.setConfig(bytes_of(path.words));
  if (status == IoStatus::ok) status = dma.configure();
  if (status == IoStatus::ok) status = dma.enable(true);
  return status == IoStatus::ok ? tell_firmware(path.port, true) : status;
}

// Past what fails. The next start empties the FIFO again.
IoStatus stop(const Path& path) {
  krov::DmaPort& dma = krov::dma_port(path.number, path.receives);
  ignore(tell_firmware(path.port, false));
  const IoStatus status = dma.enable(false);
  dma.flush();
  ignore(dma.clearConfig());
  return first_failure(status, mca::reset(fifo_of(path), !path.receives));
}

constinit Use path_power[std::size(kPaths)], control_power;

template <typename Switch>
IoStatus enable_powered(Use& power, bool on, Switch switch_path) {
  if (on)
    if (const IoStatus status = power.enable(true, krov::enable_power); status != IoStatus::ok) return status;
  const IoStatus status = switch_path();
  if (on && status == IoStatus::ok) return status;
  return first_failure(status, power.enable(false, krov::enable_power));
}
}  // namespace

IoStatus enable(KrovPath which, bool on) {
  const Path& path = kPaths[static_cast<u8>(which)];
  return enable_powered(path_power[static_cast<u8>(which)], on,
                        [&] { return on ? start(path) : stop(path); });
}

bool has_run_dry(KrovPath which) {
  const Path& path = kPaths[static_cast<u8>(which)];
  return krov::dma_port(path.number, path.receives).hasRunDry();
}

IoStatus enable_haptic_control(bool on) {
  return enable_powered(control_power, on, [on] { return tell_firmware(kHapticControlPort, on); });
}
