#include "display/nub/root_nub.h"

#include <cstring>

#include "kit/log.h"

bool PYXAVRootNub::start(ZLKService* provider) {
  const auto gates = read_devices("power-gates", gates_, "power-gates has wrong type",
                                  "power-gates exceed kMaxPowerGatesDeviceCount");
  const auto resets = read_devices("device-reset-id", resets_, "device-reset-id has wrong type",
                                   "device-reset-id exceed kMaxPowerGatesDeviceCount");
  if (gates.size() != resets.size()) ZLKPanic("PMGR power device and reset device mismatch");
  gate_count_ = static_cast<u32>(gates.size());
  u32 clocks[kMaxPowerGates];
  if (const auto found = read_devices("clock-ids", clocks, "clock-ids has wrong type", "clock-ids");
      !found.empty())
    clock_ = found[0];
  if (!PYXAVNub::start(provider)) return false;
  power_manager_.watch([this] { registerService(); });
  return true;
}

std::span<const u32> PYXAVRootNub::read_devices(const char* key, std::span<u32> devices,
                                                const char* type_error, const char* count_error) {
  const auto value = getPropertyByName(key);
  if (!value) return {};
  const auto* const data = _ZLKDynamicCast<ZLKData>(value.get());
  if (!data) ZLKPanic(type_error);
  const std::size_t count = data->getLength() / sizeof(u32);
  if (count > devices.size()) ZLKPanic(count_error);
  std::memcpy(devices.data(), data->getBytesNoCopy(), count * sizeof(u32));
  return devices.first(count);
}

void PYXAVRootNub::willTerminate(ZLKService* provider) {
  power_manager_.end();
  PYXAVNub::willTerminate(provider);
}

template <typename Action>
IoStatus PYXAVRootNub::run_with_power_gate(u32 gate, Action action) const {
  const auto manager = power_manager_.get();
  if (!manager) return IoStatus::not_ready;
  return gate < gate_count_ ? action(*manager) : IoStatus::bad_argument;
}

IoStatus PYXAVRootNub::setPowerState(u32 state, u32 gate) {
  return run_with_power_gate(
      gate, [&](PMGRService& manager) { return manager.pmgrSetPowerState(gates_[gate], state); });
}

IoStatus PYXAVRootNub::getPowerState(u32* state, u32 gate) {
  return run_with_power_gate(gate, [&](PMGRService& manager) {
    u32 found = ~0u;
    const IoStatus status = manager.pmgrGetPowerState(gates_[gate], &found);
    if (state) *state = found;
    return status;
  });
}

IoStatus PYXAVRootNub::pmgrResetDevice(u32 gate) {
  return run_with_power_gate(gate, [&](PMGRService& manager) {
    zlk_log(kLogServiceTree, "%s devID = 0x%X", "pmgrResetDevice", resets_[gate]);
    return manager.pmgrResetDevice(resets_[gate]);
  });
}

IoStatus PYXAVRootNub::configVideoClock(u32* frequency, const u32* dry_run) {
  const auto manager = power_manager_.get();
  if (!manager) return IoStatus::not_ready;
  return manager->pmgrConfigVideoClock(static_cast<u16>(clock_), frequency, dry_run);
}
