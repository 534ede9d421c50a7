// Calls a function on the main run loop while the system's DRAM is available. There can be only one such call at a
// time; a further call is ignored, so a caller has to repeat a request that must not be lost.
#pragma once

using HMX_dram_function = void (*)(void* context);

// The DRAM stays powered until the function returns or, if `finishes_itself` is false, until HMX_dram_call_finish().
bool HMX_dram_call_once(HMX_dram_function function, void* context, bool finishes_itself);
inline bool HMX_dram_call(HMX_dram_function function, void* context) {
  return HMX_dram_call_once(function, context, true);
}
// Releases the DRAM after a call with `finishes_itself` = false. Cancels the call if it has not started yet.
void HMX_dram_call_finish();

void _hmx_dram_call_init();  // called during the start of the image
