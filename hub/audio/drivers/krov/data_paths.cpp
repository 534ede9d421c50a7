#include "hub/audio/drivers/krov/data_paths.h"

#include "hub/audio/drivers/krov/data_control.h"
#include "hub/audio/failure.h"

namespace krov {
namespace {
enum ControlPortIndex : u8 { kHaptic, kHapticControl, kHapticDebug, kDetent, kAudio };

constinit const DataPath kDataPaths[] = {
    {&mca::processor_fifos[2].sender, &dma_senders[2], &control_ports[kHaptic], {4, 0, 0, false}, 1},
    {&mca::processor_fifos[0].receiver, &dma_receivers[0], &control_ports[kHapticDebug], {4, 0, 0, false}, 8},
    {&mca::processor_fifos[3].sender, &dma_senders[3], &control_ports[kDetent], {2, 16, 0, false}, 2},
    {&mca::processor_fifos[1].sender, &dma_senders[1], &control_ports[kAudio], {4, 0, 0, false}, 1},
};
const DataPath& data_path(KrovPath path) { return kDataPaths[static_cast<u8>(path)]; }

// Switches power and data path on, or neither. Switching off continues after a failure, so that at least the power is
// released, which stops everything.
template <typename Power, typename Enable>
IoStatus set_path_and_power_enabled(bool on, bool has_power, Power power, Enable enable) {
  const LockGuard guard(audio_drivers_lock);
  IoStatus status = on ? power(true) : IoStatus::ok;
  if (status == IoStatus::ok && (on || has_power)) status = enable(on);
  return on && status == IoStatus::ok ? status : first_failure(status, power(false));
}

// Starts a data path. If the path is still configured, because stopping it has failed, it is stopped first.
IoStatus start(DataPathControl& control) {
  IoStatus status = control.is_configured() ? control.enable(false) : IoStatus::ok;
  if (status != IoStatus::ok) return status;
  status = log_node_failure(FailureKind::call, "mKROVDataControl.configure(&mKROVDataControlConfig)",
                            control.configure());
  if (status == IoStatus::ok)
    status = log_node_failure(FailureKind::call, "mKROVDataControl.enable(true)", control.enable(true));
  if (status != IoStatus::ok) ignore(control.enable(false));
  return status;
}
}  // namespace
}  // namespace krov

IoStatus enable(KrovPath path, bool on) {
  krov::DataPathControl control({&krov::data_path(path), 1});
  return krov::set_path_and_power_enabled(
      on, control.isPowered(),
      [&](bool on) {
        return log_node_failure(
            FailureKind::call,
            on ? "mKROVDataControl.powerEnable(true)" : "mKROVDataControl.powerEnable(false)",
            control.powerEnable(on));
      },
      [&](bool on) {
        return on ? krov::start(control)
                  : log_node_failure(FailureKind::call, "mKROVDataControl.enable(false)",
                                     control.enable(false));
      });
}

bool had_underflow(KrovPath path) {
  // While the audio processor is off, its registers cannot be accessed.
  return krov::core.isEnabled() && krov::data_path(path).dma->had_underflow();
}

IoStatus enable_haptic_control(bool on) {
  krov::ControlPort& port = krov::control_ports[krov::kHapticControl];
  return krov::set_path_and_power_enabled(
      on, port.isPowered(),
      [&](bool on) {
        return log_node_failure(FailureKind::call, "mKROVControlPort.powerEnable(inEnable)",
                                krov::enable_component_power(port, on));
      },
      [&](bool on) {
        return log_node_failure(FailureKind::call, "mKROVControlPort.enable(inEnable)", port.enable(on));
      });
}
