// One or two data paths between memory and the audio processor, which are switched together. Each path consists of a
// FIFO, a port of the processor's DMA, and a control port. The control port sets a register bit that makes the
// processor's firmware use the path.
#pragma once
#include "hub/audio/drivers/krov/core.h"
#include "hub/audio/drivers/krov/dma_port.h"
#include "hub/audio/drivers/mca/fifo.h"

namespace krov {
struct DataPath {
  mca::Fifo* fifo;
  DmaPort* dma;
  ControlPort* port;
  mca::FifoConfiguration fifo_configuration;
  u32 words;  // number of words that the DMA transfers at a time
};

// Switches the component's power, unless it already has the requested state. It can still be on because an earlier
// attempt to switch it off has failed; powerEnable(true) would then count the same user twice.
inline IoStatus enable_component_power(Component& component, bool on) {
  return component.isPowered() == on ? IoStatus::ok : component.powerEnable(on);
}

class DataPathControl {
 public:
  constexpr explicit DataPathControl(std::span<const DataPath> paths) : paths_(paths) {}

  IoStatus powerEnable(bool on);
  IoStatus configure();
  // Switching off also clears the configuration. If a part cannot be switched off, the others are switched off
  // nevertheless.
  IoStatus enable(bool on);
  IoStatus flush();
  bool is_configured() const;
  bool isPowered() const;  // whether all components are powered

 private:
  template <typename Action>
  IoStatus for_each_path(Action action) const;

  const std::span<const DataPath> paths_;
};
}  // namespace krov
