// The service above all others. It tells them when the power state of the coprocessor or of the host changes. These
// properties select the changes:
//
//   "register_local_power"      false: no changes of the coprocessor's state
//   "register_remote_power"     false: no changes of the host's state; or an array of the routes to observe
//   "power_state_msg_mask"      states of the coprocessor, see `power_state_bit`
//   "remote_power_msg_mask"     states requested by the host of route 0, or a dictionary of masks by route
//
// The property "workloops" contains the definitions of shared workloops.
#pragma once
#include "kernel/host/endpoint.h"
#include "kernel/power/power.h"
#include "kit/services/service.h"

class ZLKPlatformExpert : public ZLKService {
  KIT_CLASS(ZLKPlatformExpert, ZLKService);

 public:
  constexpr ZLKPlatformExpert() = default;

  bool start(ZLKService* provider) override;
  virtual bool handleStart(ZLKService*) { return true; }  // starts the subclass before all other services

 private:
  template <ZLKPowerSource::Kind kind>
  static void on_power_changed(void* expert, const KSQ_power_change& change);
  void register_power_callbacks();
  u32 mask(const ZLKPowerSource& source) const;

  u32 local_mask_ = 0;
  Ref<ZLKDictionary> remote_masks_;  // by route: the host's power states that are reported to the services
  // The last states that were reported to the services; 0: none
  u32 reported_local_state_ = 0, reported_remote_states_[kMaxMailboxRoutes] = {};
};

// Returns the bit of a power state in "power_state_msg_mask" and "remote_power_msg_mask".
u32 power_state_bit(u32 state);
