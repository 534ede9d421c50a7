// The calls of the host's display driver to this firmware, such as host_calls::swap_signal. To use the display, the
// host
//
// 1. loads the image with memory for its heap and with the name of the panel (display/platform/patches.h),
// 2. starts the display with kBootSetPower (boot_requests.h), usually in its boot loader,
// 3. opens the link for calls (link_message.h),
// 4. calls start_tarmac_gated. During this call and afterwards, the host must answer the firmware's calls
//    (driver_calls.inc, registry_calls.h, frame_info.h). If it stops doing so without having called quiesce, even the
//    automatic brightness stops until the host answers again. A simple driver can answer `may_start` with true,
//    `screen_space` with 2 and all other calls with zeros. The result of start_tarmac_gated is false if the display has
//    not been started, or if the host has answered `may_start` with false,
// 5. calls swap_start and swap_submit_pyx for each frame (swap.h),
// 6. switches the display off and on with set_power_state_gated. After `stop`, the display is off and disabled, so the
//    next driver must enable it and switch it on. The same applies if the previous driver has crashed,
// 7. calls quiesce before the host sleeps, and stops the packets of other endpoints (kit/endpoints/packet_types.h).
//
// The panel is dark until the host sets its brightness (display/ambient_light/commands.h). The host should show its
// first picture before that, because the panel's memory contains no picture until then. Brightness and statistics
// (kernel/protocol/ioreport_format.h) have endpoints of their own.
//
// If the panel does not answer when it gets power for the first time, it counts as missing until the coprocessor is
// reset. Frames are then reported as shown, although there is no picture. A panel that loses its power or resets itself
// while it is on stays dark until the host switches the display off and on again.
//
// If a supply of the panel cannot be switched on, swaps wait until the host switches the display off. The firmware
// tries the supply again when the host switches the display on.
#pragma once
#include "display/protocol/block_record.h"
#include "display/protocol/call.h"
#include "display/protocol/colour_record.h"
#include "display/protocol/host_records.h"
#include "display/protocol/status.h"
#include "display/protocol/surface.h"
#include "display/protocol/swap.h"

namespace host_calls {
#define HOST_CALL(selector, target, operation, ...) inline constexpr Call<selector, __VA_ARGS__> operation;
#define GATED_CALL HOST_CALL
#define GET_CALL HOST_CALL
#define SET_CALL HOST_CALL
#define OVERLOADED_CALL(selector, target, operation, signature, ...) \
  inline constexpr Call<selector, signature> operation;
#define ALIAS_CALL(...)
#define FIXED_RESULT_CALL(...)
#include "display/protocol/host_calls.inc"
#undef HOST_CALL
#undef GATED_CALL
#undef GET_CALL
#undef SET_CALL
#undef OVERLOADED_CALL
#undef ALIAS_CALL
#undef FIXED_RESULT_CALL
static_assert(swap_submit_pyx.kInputSize == 2907 && swap_submit_pyx.kOutputSize == 5);
}  // namespace host_calls
