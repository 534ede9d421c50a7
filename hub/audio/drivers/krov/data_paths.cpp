#include "hub/audio/drivers/krov/data_paths.h"

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/failure.h"

namespace krov {
namespace {
enum ControlPortIndex : u8 { kHaptic, kHapticControl, kHapticDebug, kDetent, kAudio };

constinit DataControl controls[] = {
    {mca::processor_fifos[2].sender, dma_senders[2], control_ports[kHaptic], {{4, 0, 0, false}, 1}},
    {mca::processor_fifos[0].receiver, dma_receivers[0], control_ports[kHapticDebug], {{4, 0, 0, false}, 8}},
    {mca::processor_fifos[3].sender, dma_senders[3], control_ports[kDetent], {{2, 16, 0, false}, 2}},
    {mca::processor_fifos[1].sender, dma_senders[1], control_ports[kAudio], {{4, 0, 0, false}, 1}},
};
}  // namespace

DataControl& data_control(KrovPath path) { return controls[static_cast<u8>(path)]; }

// What did not go off last time is on, and is not counted twice.
static IoStatus enable_power_of(Component& component, bool on) {
  return component.isPowered() == on ? IoStatus::ok : component.powerEnable(on);
}

IoStatus DataControl::powerEnable(bool on) {
  const LockGuard guard(audio_drivers_lock);
  Component* const parts[] = {&fifo_, &dma_, &port_};
  return enable_each(std::size(parts), on, [&](u64 i, bool on) {
    return driver_failure(Failed::call, "powerEnable(inEnable)", enable_power_of(*parts[i], on));
  });
}

IoStatus DataControl::configure() {
  const LockGuard guard(audio_drivers_lock);
  const IoStatus status = fifo_.set_up(true, bytes_of(settings_.fifo));
  return status == IoStatus::ok ? dma_.set_up(true, bytes_of(settings_.words)) : status;
}

IoStatus DataControl::enable(bool on) {
  const LockGuard guard(audio_drivers_lock);
  Component* const parts[] = {&fifo_, &dma_, &port_};
  if (on) return enable_each(std::size(parts), on, [&](u64 i, bool on) { return parts[i]->enable(on); });
  IoStatus status = port_.isEnabled() ? port_.enable(false) : IoStatus::ok;
  status = first_failure(status, dma_.enable(false));
  status = first_failure(status, fifo_.enable(false));
  const IoStatus flushed = flush();
  if (flushed == IoStatus::ok && fifo_.isConfigSet()) status = first_failure(status, fifo_.clearConfig());
  if (dma_.isConfigSet()) status = first_failure(status, dma_.clearConfig());
  return first_failure(status, flushed);
}

IoStatus DataControl::flush() {
  const LockGuard guard(audio_drivers_lock);
  const IoStatus status = fifo_.reset();
  dma_.flush();
  return status;
}

// All of it or nothing. Off goes past what fails, so that at least the power is released.
template <typename Power, typename Enable>
static IoStatus enable_powered(bool on, Power power, Enable enable) {
  const LockGuard guard(audio_drivers_lock);
  IoStatus status = on ? power(true) : IoStatus::ok;
  if (status == IoStatus::ok) status = enable(on);
  return on && status == IoStatus::ok ? status : first_failure(status, power(false));
}
}  // namespace krov

IoStatus enable(KrovPath path, bool on) {
  krov::DataControl& control = krov::data_control(path);
  return krov::enable_powered(
      on, [&](bool on) { return control.powerEnable(on); },
      [&](bool on) {
        IoStatus status = !on || control.is_configured() ? control.enable(false) : IoStatus::ok;
        if (!on || status != IoStatus::ok) return status;
        status = control.configure();
        if (status == IoStatus::ok) status = control.enable(true);
        if (status != IoStatus::ok) ignore(control.enable(false));
        return status;
      });
}

bool has_run_dry(KrovPath path) { return krov::data_control(path).has_run_dry(); }

IoStatus enable_haptic_control(bool on) {
  krov::ControlPort& port = krov::control_ports[krov::kHapticControl];
  return krov::enable_powered(
      on, [&](bool on) { return krov::enable_power_of(port, on); }, [&](bool on) { return port.enable(on); });
}
