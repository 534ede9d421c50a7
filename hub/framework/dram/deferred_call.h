// Calls a function on the main run loop while the system's DRAM can be used. There is one such call at a time: another one
// is ignored, so whoever needs his to happen asks again.
#pragma once

using HMX_dram_function = void (*)(void* context);

bool HMX_dram_call_once(HMX_dram_function function, void* context, bool finishes_itself);
inline bool HMX_dram_call(HMX_dram_function function, void* context) {
  return HMX_dram_call_once(function, context, true);
}
void HMX_dram_call_finish();  // of a call that does not finish itself: gives the DRAM up

void _hmx_dram_call_init();  // while the image starts
