#include "hub/framework/board/wake_line.h"

#include "hub/framework/devices.h"
#include "hub/framework/log.h"
#include "kernel/scheduler/lock.h"

namespace {
constexpr u32 kWakeLinePin = 99;

_ksq_lock lock;
u32 requesters = 0;  // a bit for each requester; protected by `lock`

void assert_ok(KSQ_status status) {
  if (KSQ_ST_IS_ERROR(status)) HMX_assert_fail(status);
}
}  // namespace

void HMX_board_wake_line_init() { assert_ok(pins.configure(kWakeLinePin, KSQ_PIN_INPUT, nullptr)); }

void HMX_board_wake_line_request(u32 requester, bool on) {
  const LockGuard guard(lock);
  const u32 before = requesters;
  requesters = on ? requesters | 1u << requester : requesters & ~(1u << requester);
  if ((before != 0) == (requesters != 0)) return;
  assert_ok(pins.configure(kWakeLinePin, requesters ? KSQ_PIN_OUTPUT : KSQ_PIN_INPUT, nullptr));
  if (requesters) assert_ok(pins.set_level(kWakeLinePin, 1));
}

void HMX_board_wake_line_mask(u32* out) {
  const LockGuard guard(lock);
  *out = requesters;
}
