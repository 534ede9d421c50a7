// The ways of samples between memory and the audio processor: each has a FIFO, a port of the processor's DMA with the same
// number, and a port by which its firmware knows that it is wanted.
#pragma once
#include "hub/audio/drivers/krov/core.h"
#include "hub/audio/drivers/krov/dma_port.h"
#include "hub/audio/drivers/mca/fifo.h"

enum class KrovPath : u8 { haptic, haptic_debug, detent, audio };

namespace krov {
class DataControl {
 public:
  struct Settings {
    mca::FifoConfiguration fifo;
    u32 words;  // that the DMA moves at once
  };
  constexpr DataControl(mca::Fifo& fifo, DmaPort& dma, ControlPort& port, const Settings& settings)
      : fifo_(fifo), dma_(dma), port_(port), settings_(settings) {}

  IoStatus powerEnable(bool on);
  IoStatus configure();
  IoStatus enable(bool on);  // off past what fails, and without its configuration
  IoStatus flush();

  bool is_configured() const { return fifo_.isConfigSet(); }
  bool has_run_dry() { return dma_.hasRunDry(); }

 private:
  mca::Fifo& fifo_;
  DmaPort& dma_;
  ControlPort& port_;
  const Settings settings_;
};
DataControl& data_control(KrovPath path);
}  // namespace krov

IoStatus enable(KrovPath path, bool on);
bool has_run_dry(KrovPath path);  // since it was enabled, or since the last time
IoStatus enable_haptic_control(bool on);
