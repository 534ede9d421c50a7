// Calls a function on the main run loop while the system's DRAM is available. There can be only one such call at a
// time; a further call is ignored, so a caller has to repeat a request that must not be lost.
#pragma once

using HMX_dram_function = void (*)(void* context);

bool HMX_dram_call_once(HMX_dram_function function, void* context, bool finishes_itself);
inline bool HMX_dram_call(HMX_dram_function function, void* context) {
  return HMX_dram_call_once(function, context, true);
}
// Ends a call that was requested with `finishes_itself` = false. The DRAM stays powered until then; for other calls,
// until the function returns.
void HMX_dram_call_finish();

void _hmx_dram_call_init();  // called during the start of the image
