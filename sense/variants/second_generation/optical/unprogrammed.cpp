// Until there is an arbiter, nobody but the host programs the front end.
#include "sense/optical/arbiter.h"
#include "sense/optical/gain_control/generation.h"
#include "sense/optical/host/replay.h"

constinit const AgcGeneration kAgcGeneration{};

void hw_arbiter_reset(u32) {}
void hw_arbiter_clear_all() {}
u32 hw_arbiter_release(optical_alg_desc*) { return 0; }
bool hw_arbiter_pattern_update(optical_alg_desc*, u8) { return false; }
bool front_end_may_be_programmed() { return true; }
u32 hw_arbiter_slot_flag(u32, u32) { return 0; }
u32 hw_arbiter_slot_gain(u32, u32, u32) { return 0; }
IoStatus optical_replay(std::span<const u8>) { return IoStatus::error; }
