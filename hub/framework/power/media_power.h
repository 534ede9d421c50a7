// Counts the services that need power for the system's media blocks. At present, no service of this image requests it.
#pragma once
#include "hub/framework/devices.h"
#include "hub/framework/power/power_votes.h"

class PowerStateArbiter : public PowerVotes {
 public:
  struct Listener {  // is notified when the power has changed, possibly in interrupt context
    void (*function)(void* context) = nullptr;
    void* context = nullptr;
  };

  constexpr explicit PowerStateArbiter(IoStatus (*switch_power)(bool on, const Listener& listener))
      : PowerVotes("PSMA"), switch_power_(switch_power) {}

  // Requests power or releases the request. `listener` is ignored if another request already keeps the power on.
  IoStatus request(u8 client, bool on, const Listener& listener) {
    return vote(client, on, [&] {
      if (on) listener_ = listener;
      return switch_power_(on, listener_);
    });
  }

 private:
  IoStatus (*const switch_power_)(bool on, const Listener& listener);
  Listener listener_{};
};

extern PowerStateArbiter media_power_arbiter;
