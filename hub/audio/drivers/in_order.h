// Several things that are switched on one after the other, and off the other way round. If one fails, those before it are
// taken back.
#pragma once
#include "common/io_status.h"

template <typename Switch>
IoStatus enable_in_order(u64 count, bool on, Switch enable) {
  const auto at = [&](u64 i) { return on ? i : count - 1 - i; };
  for (u64 i = 0; i < count; ++i) {
    const IoStatus status = enable(at(i), on);
    if (status == IoStatus::ok) continue;
    while (i-- > 0) ignore(enable(at(i), !on));
    return status;
  }
  return IoStatus::ok;
}
