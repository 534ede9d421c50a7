// Switches several parts one after another. If one fails, the previous parts are switched back.
#pragma once
#include "common/io_status.h"

template <typename Switch>
IoStatus switch_all_parts_or_none(u64 count, bool on, Switch enable) {
  for (u64 i = 0; i < count; ++i) {
    const IoStatus status = enable(i, on);
    if (status == IoStatus::ok) continue;
    while (i-- > 0) ignore(enable(i, !on));
    return status;
  }
  return IoStatus::ok;
}

// Switches parts on in the order of their numbers, and off in reverse order.
template <typename Switch>
IoStatus switch_parts_in_order(u64 count, bool on, Switch enable) {
  return switch_all_parts_or_none(count, on,
                                  [&](u64 i, bool now) { return enable(on ? i : count - 1 - i, now); });
}
