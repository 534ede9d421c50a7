// Definitions that unit tests of sensors need in addition to those of the framework.
#include "hub/framework/patches.h"
#include "hub/framework/random.h"
#include "kernel/host/io_reporting.h"

constinit Patch<u8> hub_patch_calibrates{.value = 1};

KSQ_status _ksq_ioreport_add_state(const KSQ_ioreport_channel*, KSQ_ioreport_state_value, void*) {
  return KSQ_ST_OK;
}

u32 HMX_random_uniform(u32 bound) { return HMX_lcg_next() % bound; }
