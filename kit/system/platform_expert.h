// The service below which all others stand. It passes the coprocessor's power changes on to them, those between states
// that its properties choose:
//
//   "power_state_msg_mask"      the coprocessor's own states, see power_state_bit
//   "remote_power_msg_mask"     those of route 0's host; or a dictionary of masks by route
//   "register_local_power", "register_remote_power"   false: of none; the latter also an array of routes
//   "workloops"                 definitions of shared workloops
#pragma once
#include "kernel/host/endpoint.h"
#include "kernel/power/power.h"
#include "kit/services/service.h"

class ZLKPlatformExpert : public ZLKService {
  KIT_CLASS(ZLKPlatformExpert, ZLKService);

 public:
  constexpr ZLKPlatformExpert() = default;

  bool start(ZLKService* provider) override;
  virtual bool handleStart(ZLKService*) { return true; }  // what a subclass does before the others start

 private:
  template <ZLKPowerSource::Kind kind>
  static void power_changed(void* expert, const KSQ_power_change& change);
  void register_for_power();
  u32 mask(const ZLKPowerSource& source) const;

  u32 local_mask_ = 0;
  Ref<ZLKDictionary> remote_masks_;  // by route
  // What the services were told last; 0: nothing yet
  u32 known_local_state_ = 0, known_remote_states_[kMailboxRoutes] = {};
};

u32 power_state_bit(u32 state);  // in the masks
