#include "hub/audio/drivers/krov/data_control.h"

#include <algorithm>

#include "hub/audio/failure.h"

namespace krov {
namespace {
IoStatus enable_port(const DataWay& way, bool on) {
  return on == way.port->isEnabled() ? IoStatus::ok : way.port->enable(on);
}
IoStatus flush_way(const DataWay& way) {
  const IoStatus status = way.fifo->reset();
  way.dma->flush();
  return status;
}
IoStatus start(const DataWay& way) {
  const IoStatus status = way.fifo->enable(true);
  return status == IoStatus::ok ? way.dma->enable(true) : status;
}
// Stops a data path. The FIFO keeps its configuration until it is empty.
IoStatus stop(const DataWay& way) {
  IoStatus status = way.dma->enable(false);
  status = first_failure(status, way.fifo->enable(false));
  const IoStatus flushed = flush_way(way);
  if (flushed == IoStatus::ok) status = first_failure(status, way.fifo->set_up(false, {}));
  status = first_failure(status, way.dma->set_up(false, {}));
  return first_failure(status, flushed);
}
}  // namespace

// Calls the action for each data path, even if one fails. Returns the first failure.
template <typename Action>
IoStatus DataControl::for_ways(Action action) const {
  IoStatus status = IoStatus::ok;
  for (const DataWay& way : ways_) status = first_failure(status, action(way));
  return status;
}

IoStatus DataControl::powerEnable(bool on) {
  const LockGuard guard(audio_drivers_lock);
  IoStatus status = for_ways([on](const DataWay& way) { return enable_power_of(*way.fifo, on); });
  status =
      first_failure(status, for_ways([on](const DataWay& way) { return enable_power_of(*way.dma, on); }));
  status =
      first_failure(status, for_ways([on](const DataWay& way) { return enable_power_of(*way.port, on); }));
  return driver_failure(Failed::call, "_performPowerEnable(inEnable)", status);
}

IoStatus DataControl::configure() {
  const LockGuard guard(audio_drivers_lock);
  const IoStatus status = for_ways([](const DataWay& way) {
    const IoStatus status = way.fifo->set_up(true, bytes_of(way.fifo_configuration));
    return status == IoStatus::ok ? way.dma->set_up(true, bytes_of(way.words)) : status;
  });
  return driver_failure(Failed::call, "_performConfigure(inConfig)", status);
}

IoStatus DataControl::enable(bool on) {
  const LockGuard guard(audio_drivers_lock);
  const auto enable_ports = [&] {
    return for_ways([on](const DataWay& way) { return enable_port(way, on); });
  };
  IoStatus status = on ? for_ways(start) : enable_ports();
  if (!on)
    status = first_failure(status, for_ways(stop));
  else if (status == IoStatus::ok)
    status = enable_ports();
  return driver_failure(Failed::call, "_performEnable(inEnable)", status);
}

IoStatus DataControl::flush() {
  const LockGuard guard(audio_drivers_lock);
  return driver_failure(Failed::call, "_performFlush()", for_ways(flush_way));
}

bool DataControl::isPowered() const {
  return std::ranges::all_of(ways_, [](const DataWay& way) {
    return way.fifo->isPowered() && way.dma->isPowered() && way.port->isPowered();
  });
}

bool DataControl::is_configured() const {
  return std::ranges::any_of(ways_, [](const DataWay& way) { return way.fifo->isConfigSet(); });
}
}  // namespace krov
