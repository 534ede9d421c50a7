// A nub that also controls the power, the resets and the clock of its hardware. It is registered when the power manager
// is available, so the services that are attached to the nub can use them from the start.
//
//   "power-gates", "device-reset-id"   words: devices of the power manager; both lists have the same length
//   "clock-ids"                        only the first word is used
#pragma once
#include "display/nub/nub.h"
#include "display/power/pmgr_service.h"
#include "kit/services/watched_service.h"

class PYXAVRootNub : public PYXAVNub {
  KIT_CLASS(PYXAVRootNub, PYXAVNub);

 public:
  constexpr PYXAVRootNub() = default;

  bool start(ZLKService* provider) override;
  void willTerminate(ZLKService* provider) override;

  IoStatus setPowerState(u32 state, u32 gate);  // `state` is a PowerMode
  IoStatus getPowerState(u32* state, u32 gate);
  IoStatus pmgrResetDevice(u32 gate);
  IoStatus configVideoClock(u32* frequency, const u32* dry_run = nullptr);

 private:
  static constexpr u32 kMaxPowerGates = 3;

  std::span<const u32> read_devices(const char* key, std::span<u32> devices, const char* type_error,
                                    const char* count_error);
  template <typename Action>
  IoStatus run_with_power_gate(u32 gate, Action action) const;

  u32 gates_[kMaxPowerGates] = {}, resets_[kMaxPowerGates] = {}, gate_count_ = 0;
  u32 clock_ = 0;
  WatchedService<PMGRService> power_manager_;
};
