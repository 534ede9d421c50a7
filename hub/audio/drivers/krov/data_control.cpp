#include "hub/audio/drivers/krov/data_control.h"

#include <algorithm>

#include "hub/audio/failure.h"

namespace krov {
namespace {
IoStatus enable_port(const DataPath& path, bool on) {
  return on == path.port->isEnabled() ? IoStatus::ok : path.port->enable(on);
}
IoStatus flush_path(const DataPath& path) {
  const IoStatus status = path.fifo->reset();
  path.dma->flush();
  return status;
}
IoStatus start(const DataPath& path) {
  const IoStatus status = path.fifo->enable(true);
  return status == IoStatus::ok ? path.dma->enable(true) : status;
}
// Stops a data path. The FIFO keeps its configuration until it is empty.
IoStatus stop(const DataPath& path) {
  IoStatus status = path.dma->enable(false);
  status = first_failure(status, path.fifo->enable(false));
  const IoStatus flushed = flush_path(path);
  if (flushed == IoStatus::ok)
    status = first_failure(status, path.fifo->apply_or_clear_configuration(false, {}));
  status = first_failure(status, path.dma->apply_or_clear_configuration(false, {}));
  return first_failure(status, flushed);
}
}  // namespace

// Calls the action for each data path, even if one fails. Returns the first failure.
template <typename Action>
IoStatus DataPathControl::for_each_path(Action action) const {
  IoStatus status = IoStatus::ok;
  for (const DataPath& path : paths_) status = first_failure(status, action(path));
  return status;
}

IoStatus DataPathControl::powerEnable(bool on) {
  const LockGuard guard(audio_drivers_lock);
  IoStatus status =
      for_each_path([on](const DataPath& path) { return enable_component_power(*path.fifo, on); });
  status = first_failure(
      status, for_each_path([on](const DataPath& path) { return enable_component_power(*path.dma, on); }));
  status = first_failure(
      status, for_each_path([on](const DataPath& path) { return enable_component_power(*path.port, on); }));
  return log_driver_failure(FailureKind::call, "_performPowerEnable(inEnable)", status);
}

IoStatus DataPathControl::configure() {
  const LockGuard guard(audio_drivers_lock);
  const IoStatus status = for_each_path([](const DataPath& path) {
    const IoStatus status = path.fifo->apply_or_clear_configuration(true, bytes_of(path.fifo_configuration));
    return status == IoStatus::ok ? path.dma->apply_or_clear_configuration(true, bytes_of(path.words))
                                  : status;
  });
  return log_driver_failure(FailureKind::call, "_performConfigure(inConfig)", status);
}

IoStatus DataPathControl::enable(bool on) {
  const LockGuard guard(audio_drivers_lock);
  const auto enable_ports = [&] {
    return for_each_path([on](const DataPath& path) { return enable_port(path, on); });
  };
  IoStatus status = on ? for_each_path(start) : enable_ports();
  if (!on)
    status = first_failure(status, for_each_path(stop));
  else if (status == IoStatus::ok)
    status = enable_ports();
  return log_driver_failure(FailureKind::call, "_performEnable(inEnable)", status);
}

IoStatus DataPathControl::flush() {
  const LockGuard guard(audio_drivers_lock);
  return log_driver_failure(FailureKind::call, "_performFlush()", for_each_path(flush_path));
}

bool DataPathControl::isPowered() const {
  return std::ranges::all_of(paths_, [](const DataPath& path) {
    return path.fifo->isPowered() && path.dma->isPowered() && path.port->isPowered();
  });
}

bool DataPathControl::is_configured() const {
  return std::ranges::any_of(paths_, [](const DataPath& path) { return path.fifo->isConfigSet(); });
}
}  // namespace krov
