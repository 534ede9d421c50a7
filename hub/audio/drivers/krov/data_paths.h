// The ways of samples between memory and the audio processor: each has a FIFO, a port of the processor's DMA with the same
// number, and a port by which its firmware knows that it is wanted.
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

// One way, or one there and one back, as one.
class DataControl {
 public:
  constexpr explicit DataControl(std::span<const DataWay> ways) : ways_(ways) {}

  IoStatus powerEnable(bool on);
  IoStatus configure();
  IoStatus enable(bool on);  // off past what fails, and without its configuration
  IoStatus flush();
  bool is_configured() const;

 private:
  template <typename Action>
  IoStatus for_ways(Action action) const;

  const std::span<const DataWay> ways_;
};
}  // namespace krov

enum class KrovPath : u8 { haptic, haptic_debug, detent, audio };

IoStatus enable(KrovPath path, bool on);
bool has_run_dry(KrovPath path);  // since it was enabled, or since the last time
IoStatus enable_haptic_control(bool on);
