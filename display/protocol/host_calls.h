// The calls of the host's display driver to this firmware, such as host_calls::swap_signal.
#pragma once
#include "display/protocol/block_record.h"
#include "display/protocol/call.h"
#include "display/protocol/colour_record.h"
#include "display/protocol/host_figures.h"
#include "display/protocol/status.h"
#include "display/protocol/surface.h"
#include "display/protocol/swap.h"

namespace host_calls {
#define HOST_CALL(selector, target, operation, ...) inline constexpr Call<selector, __VA_ARGS__> operation;
#define GATED_CALL HOST_CALL
#define GET_CALL HOST_CALL
#define SET_CALL HOST_CALL
#define EITHER_CALL(selector, target, operation, signature, ...) \
  inline constexpr Call<selector, signature> operation;
#define SAME_CALL(...)
#define FIXED_CALL(...)
#include "display/protocol/host_calls.inc"
#undef HOST_CALL
#undef GATED_CALL
#undef GET_CALL
#undef SET_CALL
#undef EITHER_CALL
#undef SAME_CALL
#undef FIXED_CALL
static_assert(swap_submit_pyx.kInput == 2907 && swap_submit_pyx.kOutput == 5);
}  // namespace host_calls
