#include "hub/audio/drivers/component_table.h"

#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/krov/composite.h"
#include "hub/audio/drivers/krov/core.h"
#include "hub/audio/drivers/krov/dma_port.h"
#include "hub/audio/drivers/mca/fifo.h"
#include "hub/audio/drivers/mca/serial_unit.h"
#include "hub/audio/drivers/pdm_blocks.h"

namespace {
// Initializes components in turn until one fails.
class Start {
 public:
  template <typename... Components>
  void operator()(Components&... components) {
    (start(components), ...);
  }
  template <typename Components>
  void all(Components&& components) {
    for (auto& component : components) (*this)(component);
  }
  IoStatus status() const { return status_; }

 private:
  void start(auto& component) {
    if (status_ == IoStatus::ok) status_ = component.init();
  }

  IoStatus status_ = IoStatus::ok;
};
}  // namespace

IoStatus start_components(RunLoop& run_loop) {
  Start start;
  start(krov::composite);
  start.all(krov::control_ports);

  start.all(clock_blocks(ClockBlockId::xi0, ClockBlockId::mca1));
  for (mca::Port& port : mca::ports) start(port.clock_generator);
  for (mca::Port& port : mca::ports) start(port.frame_generator);
  for (mca::SerDesPair& unit : mca::serial_units) start(unit.receiver, unit.sender);
  for (mca::FifoPair& fifo : mca::port_fifos) start(fifo.receiver, fifo.sender);
  for (mca::Port& port : mca::ports) start(port.data, port.sync_clocks, port.master_clock);
  start(krov::core);
  start.all(krov::pdm_senders);
  start.all(krov::pdm_receivers);
  start.all(krov::serial_senders);
  start.all(krov::serial_receivers);
  for (mca::FifoPair& fifo : mca::processor_fifos) start(fifo.sender, fifo.receiver);
  start.all(krov::dma_senders);
  start.all(krov::dma_receivers);
  start.all(clock_blocks(ClockBlockId::sns2, ClockBlockId::low_power_decimator));
  start(pdm_interface, pdm_decimator, clock_block(ClockBlockId::pclk));
  krov::start_fifo_events(run_loop);
  return start.status();
}
