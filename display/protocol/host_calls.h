// What the host's display driver may call, as host_calls::swap_signal, and what this firmware calls at the host.
#pragma once
#include "display/protocol/call.h"
#include "display/protocol/status.h"
#include "display/protocol/surface.h"
#include "display/protocol/swap.h"

namespace host_calls {
#define HOST_CALL(selector, target, operation, ...) inline constexpr Call<selector, __VA_ARGS__> operation;
#define GATED_CALL HOST_CALL
#define FIXED_CALL(...)
#include "display/protocol/host_calls.inc"
#undef HOST_CALL
#undef GATED_CALL
#undef FIXED_CALL
static_assert(swap_submit_pyx.kInput == 2907 && swap_submit_pyx.kOutput == 5);
}  // namespace host_calls

namespace driver_calls {
inline constexpr Call<'D100', void()> services_known;
inline constexpr Call<'D117', bool()> may_start;
inline constexpr Call<'D589', void(const SwapDone& done)> swap_done;
inline constexpr Call<'D598', void()> connected;
}  // namespace driver_calls
