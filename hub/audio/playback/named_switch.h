// Operations that switch parts of the hardware. An array of them is executed from first to last to switch on, and in
// reverse order to switch off. The log shows which operation has failed.
#pragma once
#include <span>

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/drivers/use_count.h"
#include "hub/audio/failure.h"

struct NamedEnableFunction {
  const char *on, *off;  // texts for the log
  IoStatus (*enable)(bool on);
};

inline IoStatus enable(const NamedEnableFunction& it, bool on) {
  return log_node_failure(FailureKind::call, on ? it.on : it.off, it.enable(on));
}

inline IoStatus enable_all(std::span<const NamedEnableFunction> switches, bool on) {
  return switch_parts_in_order(switches.size(), on, [&](u64 i, bool on) { return enable(switches[i], on); });
}

// Switches all parts on or off. Switching off continues after a failure, and the next call repeats the operations that
// have failed.
template <u64 count>
IoStatus enable_all_switches(std::array<UseFlag, count>& uses, const NamedEnableFunction (&switches)[count],
                             bool on) {
  return switch_used_parts_in_order(uses, on, [&](u64 i, bool on) { return enable(switches[i], on); });
}
