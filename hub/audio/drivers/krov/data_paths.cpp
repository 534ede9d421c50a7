#include "hub/audio/drivers/krov/data_paths.h"

#include <algorithm>

#include "hub/audio/failure.h"

namespace krov {
namespace {
// What did not go off last time is on, and is not counted twice.
IoStatus enable_power_of(Component& component, bool on) {
  return component.isPowered() == on ? IoStatus::ok : component.powerEnable(on);
}

IoStatus enable_port(const DataWay& way, bool on) {
  return on == way.port->isEnabled() ? IoStatus::ok : way.port->enable(on);
}
IoStatus flush_way(const DataWay& way) {
  const IoStatus status = way.fifo->reset();
  way.dma->flush();
  return status;
}
// The FIFO keeps its configuration until it is empty.
IoStatus stop(const DataWay& way) {
  IoStatus status = way.dma->enable(false);
  status = first_failure(status, way.fifo->enable(false));
  const IoStatus flushed = flush_way(way);
  if (flushed == IoStatus::ok) status = first_failure(status, way.fifo->set_up(false, {}));
  status = first_failure(status, way.dma->set_up(false, {}));
  return first_failure(status, flushed);
}
}  // namespace

// Each of them, past what fails.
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
  return first_failure(status, for_ways([on](const DataWay& way) { return enable_power_of(*way.port, on); }));
}

IoStatus DataControl::configure() {
  const LockGuard guard(audio_drivers_lock);
  return for_ways([](const DataWay& way) {
    const IoStatus status = way.fifo->set_up(true, bytes_of(way.fifo_configuration));
    return status == IoStatus::ok ? way.dma->set_up(true, bytes_of(way.words)) : status;
  });
}

IoStatus DataControl::enable(bool on) {
  const LockGuard guard(audio_drivers_lock);
  const auto enable_ports = [&] {
    return for_ways([on](const DataWay& way) { return enable_port(way, on); });
  };
  if (!on) {
    const IoStatus status = enable_ports();
    return first_failure(status, for_ways(stop));
  }
  const IoStatus status = for_ways([](const DataWay& way) {
    const IoStatus status = way.fifo->enable(true);
    return status == IoStatus::ok ? way.dma->enable(true) : status;
  });
  return status == IoStatus::ok ? enable_ports() : status;
}

IoStatus DataControl::flush() {
  const LockGuard guard(audio_drivers_lock);
  return for_ways(flush_way);
}

bool DataControl::is_configured() const {
  return std::ranges::any_of(ways_, [](const DataWay& way) { return way.fifo->isConfigSet(); });
}

namespace {
enum ControlPortIndex : u8 { kHaptic, kHapticControl, kHapticDebug, kDetent, kAudio };

constinit const DataWay kWays[] = {
    {&mca::processor_fifos[2].sender, &dma_senders[2], &control_ports[kHaptic], {4, 0, 0, false}, 1},
    {&mca::processor_fifos[0].receiver, &dma_receivers[0], &control_ports[kHapticDebug], {4, 0, 0, false}, 8},
    {&mca::processor_fifos[3].sender, &dma_senders[3], &control_ports[kDetent], {2, 16, 0, false}, 2},
    {&mca::processor_fifos[1].sender, &dma_senders[1], &control_ports[kAudio], {4, 0, 0, false}, 1},
};
const DataWay& way_of(KrovPath path) { return kWays[static_cast<u8>(path)]; }

// All of it or nothing. Off goes past what fails, so that at least the power is released.
template <typename Power, typename Enable>
IoStatus enable_powered(bool on, Power power, Enable enable) {
  const LockGuard guard(audio_drivers_lock);
  IoStatus status = on ? power(true) : IoStatus::ok;
  if (status == IoStatus::ok) status = enable(on);
  return on && status == IoStatus::ok ? status : first_failure(status, power(false));
}

// What did not stop the last time does so first.
IoStatus start(DataControl& control) {
  IoStatus status = control.is_configured() ? control.enable(false) : IoStatus::ok;
  if (status != IoStatus::ok) return status;
  status = control.configure();
  if (status == IoStatus::ok) status = control.enable(true);
  if (status != IoStatus::ok) ignore(control.enable(false));
  return status;
}
}  // namespace
}  // namespace krov

IoStatus enable(KrovPath path, bool on) {
  krov::DataControl control({&krov::way_of(path), 1});
  return krov::enable_powered(
      on,
      [&](bool on) {
        return driver_failure(Failed::call, "_performPowerEnable(inEnable)", control.powerEnable(on));
      },
      [&](bool on) {
        return driver_failure(Failed::call, "_performEnable(inEnable)",
                              on ? krov::start(control) : control.enable(false));
      });
}

bool has_run_dry(KrovPath path) { return krov::way_of(path).dma->hasRunDry(); }

IoStatus enable_haptic_control(bool on) {
  krov::ControlPort& port = krov::control_ports[krov::kHapticControl];
  return krov::enable_powered(
      on, [&](bool on) { return krov::enable_power_of(port, on); }, [&](bool on) { return port.enable(on); });
}
