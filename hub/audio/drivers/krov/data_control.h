// A way of samples between memory and the audio processor, or one there and one back, as one thing. Each has a FIFO, a
// port of the processor's DMA, and a port by which its firmware knows that it is wanted.
#pragma once
#include "hub/audio/drivers/krov/core.h"
#include "hub/audio/drivers/krov/dma_port.h"
#include "hub/audio/drivers/mca/fifo.h"

namespace krov {
struct DataWay {
  mca::Fifo* fifo;
  DmaPort* dma;
  ControlPort* port;
  mca::FifoConfiguration fifo_configuration;
  u32 words;  // that the DMA moves at once
};

// What did not go off last time is on, and is not counted twice.
inline IoStatus enable_power_of(Component& component, bool on) {
  return component.isPowered() == on ? IoStatus::ok : component.powerEnable(on);
}

class DataControl {
 public:
  constexpr explicit DataControl(std::span<const DataWay> ways) : ways_(ways) {}

  IoStatus powerEnable(bool on);
  IoStatus configure();
  IoStatus enable(bool on);  // off past what fails, and without its configuration
  IoStatus flush();
  bool is_configured() const;
  bool isPowered() const;  // all of it

 private:
  template <typename Action>
  IoStatus for_ways(Action action) const;

  const std::span<const DataWay> ways_;
};
}  // namespace krov
