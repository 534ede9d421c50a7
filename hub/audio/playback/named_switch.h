// Things that are switched on in an order, and off the other way round. The log says which one has failed.
#pragma once
#include <span>

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/failure.h"

struct NamedSwitch {
  const char *on, *off;  // as the log calls it
  IoStatus (*enable)(bool on);
};

inline IoStatus enable_all(std::span<const NamedSwitch> switches, bool on) {
  return enable_in_order(switches.size(), on, [&](u64 i, bool on) {
    return node_failure(Failed::call, on ? switches[i].on : switches[i].off, switches[i].enable(on));
  });
}
